#include "backups.h"

#include <filesystem>
#include <set>

#include "agent/archive_management.h"
#include "core/common/dynamic_caster.h"
#include "core/file/posix_dir.h"
#include "json_file.h"

namespace ArchiveManagement {
namespace {

using AccessManagement::ProfileCredentials;
using Common::Error;
using Common::String;

constexpr uint32_t kWrongPassword = 0x029B1396, kAccessDenied = 0x00040014, kNotFound = 0x00040011;

class BackupFolder final : public BrowsedSlice {
public:
    explicit BackupFolder(const std::string& path) : path_(path) {}

    Error GetView(std::shared_ptr<Common::i_dir>& view) override {
        view = std::make_shared<Common::posix_dir>(path_);
        return {};
    }
    Error GetBackup(std::shared_ptr<BackupContents>&) override {
        return AccessManagement::MakeUnsupportedError();
    }
    Error GetVolumes(std::vector<VolumeRecord>&) override {
        return AccessManagement::MakeUnsupportedError();
    }

private:
    const std::string path_;
};

class Backups final : public Core::Component,
                      public Common::DynamicCasterImpl,
                      public ArchiveManager,
                      public ArchiveBrowser {
public:
    explicit Backups(const std::string& folder) : folder_(folder + "/backups") {
        RegisterInterface<ArchiveManager>(*this);
        RegisterInterface<ArchiveBrowser>(*this);
    }

    uint32_t GetVersion() override { return 1; }

    Error ListSlices(const std::vector<String>& uris, const String& password,
                     const ProfileCredentials& credentials, bool,
                     std::vector<SliceDescription>& slices) override {
        for (const String& uri : uris) {
            const Error error = Visit(
                uri, password, credentials, [&](const std::string&, const Json::Value& slice) {
                    slices.push_back({GetText(slice, "uri"),
                                      slice["time"].asInt64(),
                                      {{"slice-stream-name", GetText(slice, "stream")}}});
                });
            if (error) return error;
        }
        return {};
    }

    Error OpenSlice(const String& uri, const String& password,
                    const ProfileCredentials& credentials,
                    std::unique_ptr<BrowsedSlice>& slice) override {
        const Error error =
            Visit(uri, password, credentials, [&](const std::string& path, const Json::Value&) {
                if (!slice) slice = std::make_unique<BackupFolder>(path);
            });
        return error || slice ? error : Error(kNotFound, "There is no such backup.");
    }

    Error OpenRealSlice(const String& uri, const String& password,
                        const ProfileCredentials& credentials,
                        std::unique_ptr<BrowsedSlice>& slice) override {
        return OpenSlice(uri, password, credentials, slice);
    }

private:
    static String GetText(const Json::Value& slice, const char* name) {
        return Common::Utf16FromUtf8(slice[name].asString());
    }

    // Hands over the folders and descriptions of the backups at the URI, in the order of their
    // names.
    template <class Visitor>
    Error Visit(const String& uri, const String& password, const ProfileCredentials& credentials,
                Visitor visitor) const {
        std::set<std::filesystem::path> files;
        std::error_code failure;
        for (const auto& entry : std::filesystem::directory_iterator(folder_, failure))
            if (entry.path().extension() == ".json") files.insert(entry.path());
        for (std::filesystem::path path : files) {
            const Json::Value slice = ReadJsonFile(path);
            if (uri != GetText(slice, "uri") && uri != GetText(slice, "stream")) continue;
            if (credentials.UserName != GetText(slice, "userName") ||
                credentials.Password != GetText(slice, "userPassword"))
                return Error(kAccessDenied, "Access is denied.");
            if (slice.isMember("password") && password != GetText(slice, "password"))
                return Error(kWrongPassword, "The password is wrong.");
            visitor(path.replace_extension(), slice);
        }
        return {};
    }

    const std::string folder_;
};

}  // namespace
}  // namespace ArchiveManagement

std::unique_ptr<Core::Component> OpenBackups(const std::string& folder) {
    return std::make_unique<ArchiveManagement::Backups>(folder);
}
