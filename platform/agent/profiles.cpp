/*
 * Looks up credentials and protected values in one text file whose lines start with their key. All
 * lookups end in FindLine, which builds that start from owner, kind and key and returns the rest
 * of the first line that has it. Resolve stands on top and turns a marked logon into a lookup in
 * the system profile. Only the path is kept between calls, so an edit of the file counts from the
 * next question on.
 */
#include "profiles.h"

#include <fstream>
#include <optional>
#include <sstream>

#include "agent/access_management.h"
#include "core/common/dynamic_caster.h"
#include "secret_file.h"

namespace AccessManagement {
namespace {

using Common::Error;
using Common::Guid;
using Common::String;

constexpr uint32_t kNotFound = 1;
constexpr uint32_t kStorageCredentials = 5;

class Profiles final : public Core::Component,
                       public Common::DynamicCasterImpl,
                       public ProfileVault,
                       public ProfileView,
                       public CredentialsResolverManager {
public:
    explicit Profiles(const std::string& folder) : path_(folder + "/profiles") {
        RegisterInterface<ProfileVault>(*this);
        RegisterInterface<ProfileView>(*this);
        RegisterInterface<CredentialsResolverManager>(*this);
    }

    uint32_t GetVersion() override { return 1; }

    // A missing value throws, whereas Find reports it through `found`. The caller's identity has
    // no influence, and the uint8_t is left as it was.
    void ReadProtectedValue(const CallerIdentity&, uint32_t type, const String& name, uint8_t&,
                            std::string& value) override {
        const auto found = FindLine("protected", type, name);
        if (!found) throw Error(kNotFound, "There is no such protected value.");
        value = *found;
    }

    void Find(const CallerIdentity&, const Guid& profile, uint32_t kind, const String& key,
              bool& found, ProfileCredentials& credentials) override {
        // The system profile goes by its word alone; a line that has its GUID instead is not
        // found.
        const bool is_system = profile == kSystemProfileId;
        const auto line = FindLine(is_system ? "system" : profile.ToString(), kind, key);
        found = line.has_value();
        // The credentials stay untouched then. A file that can't be read throws instead of
        // counting as not found.
        if (!found) return;
        std::istringstream fields(*line);
        std::string user_name, password;
        // "ann", a tab and "pw" give user ann with password pw. Without a tab the password stays
        // empty; a further tab ends the password, and the rest is ignored.
        std::getline(std::getline(fields, user_name, '\t'), password, '\t');
        credentials = {Common::Utf16FromUtf8(user_name), Common::Utf16FromUtf8(password)};
    }
    // The secondary id is looked up just as a profile's own.
    void FindBySecondaryId(const CallerIdentity& caller, const Guid& id, uint32_t kind,
                           const String& key, bool& found,
                           ProfileCredentials& credentials) override {
        Find(caller, id, kind, key, found, credentials);
    }
    void FindOfSystem(const CallerIdentity& caller, uint32_t kind, const String& key, bool& found,
                      ProfileCredentials& credentials) override {
        Find(caller, kSystemProfileId, kind, key, found, credentials);
    }

    Error Resolve(const Logon& logon, Common::Credentials& credentials) override {
        // The character 2 followed by "disk" asks for the key "disk". The character alone has no
        // key, so it passes unchanged like an ordinary user name.
        if (logon.UserName.size() < 2 || logon.UserName[0] != u'\2') {
            credentials = {logon.UserName, logon.Password};
            return {};
        }
        // Results go back as a return value, where an empty Error means success; so errors thrown
        // by the lookup are caught and returned.
        try {
            bool found = false;
            ProfileCredentials kept;
            FindOfSystem({}, kStorageCredentials, logon.UserName.substr(1), found, kept);
            if (!found) return Error(kNotFound, "There are no such credentials.");
            credentials = {kept.UserName, kept.Password};
            return {};
        } catch (const Error& error) {
            return error;
        }
    }

private:
    // What follows the three fields in their line.
    std::optional<std::string> FindLine(const std::string& owner, uint32_t kind,
                                        const String& key) const {
        if (key.find(u'\t') != key.npos) return std::nullopt;  // would reach into the next field
        const Common::Descriptor file = OpenSecretFile(path_);
        if (!file) return std::nullopt;
        // The tab at the end makes the key match as a whole field: system, 5 and "disk" don't find
        // a line for "disk2".
        const std::string start =
            owner + '\t' + std::to_string(kind) + '\t' + Common::Utf8FromUtf16(key) + '\t';
        // Goes by the descriptor that was checked, not by path_ again, where another file may
        // stand by now.
        std::ifstream lines(PathOf(file));
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with(start)) return line.substr(start.size());
        // The loop also ends when the stream didn't open or a read failed. Only the end of the
        // file proves that no line matches.
        if (!lines.eof()) throw Error(kUnreadableFile, path_.c_str());
        return std::nullopt;
    }

    const std::string path_;
};

}  // namespace
}  // namespace AccessManagement

std::unique_ptr<Core::Component> OpenProfiles(const std::string& folder) {
    return std::make_unique<AccessManagement::Profiles>(folder);
}
