#include "backups.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "agent/archive_manager.h"
#include "archive_locks.h"
#include "backup/volume_names.h"
#include "core/common/dynamic_caster.h"
#include "core/common/exception.h"
#include "core/file/posix_dir.h"
#include "core/uri/uri.h"
#include "folder_location.h"
#include "io/paths/location_uri.h"
#include "json_file.h"

namespace ArchiveManagement {
namespace {

using AccessManagement::ProfileCredentials;
using Common::Error;
using Common::String;
using LocationManagement::LocationInfo;

constexpr uint32_t kWrongPassword = 0x029B1396, kAccessDenied = 0x00040014, kNotFound = 0x00040011;

enum LocationType : uint32_t { kFolder = 1, kShare = 2, kOtherAgent = 7, kOnlineStorage = 9 };

template <class Action>
Error ReturnError(Action action) {
    try {
        action();
        return {};
    } catch (...) {
        return Common::ConvertAnyExceptionToError();
    }
}

class FolderFiles final : public ExtraFiles {
public:
    explicit FolderFiles(const std::string& path) : folder_(path) {}

    Error OpenFile(const String& name, std::unique_ptr<Common::ri_file>& file) override {
        if (name.find(u'/') != name.npos) return Error(kAccessDenied, "Access is denied.");
        Common::ri_dir& folder = folder_;
        file = folder.OpenI(name, Common::kShared);
        return folder.TakeError();
    }

private:
    Common::posix_dir folder_;
};

class BackupFolder final : public BrowsedSlice, public BackupContents {
public:
    explicit BackupFolder(const std::string& path) : path_(path) {}

    Error GetView(std::shared_ptr<Common::i_dir>& view) override {
        view = std::make_shared<Common::posix_dir>(path_);
        return {};
    }
    Error GetBackup(std::shared_ptr<BackupContents>& backup) override {
        backup = std::make_shared<BackupFolder>(path_);
        return {};
    }
    Error GetVolumes(std::vector<VolumeRecord>& volumes) override {
        return ReturnError([&] {
            for (const auto& volume : std::filesystem::directory_iterator(path_)) {
                String name = volume.path().filename().u16string();
                if (name.ends_with(u':')) name.pop_back();  // that of "V1:/home" is V1
                volumes.push_back({name, {u"/"}});
            }
        });
    }

    Error GetExtraFiles(const std::string& application,
                        std::shared_ptr<ExtraFiles>& files) override {
        const std::string folder = GetApplicationsFolder(path_) + '/' + application;
        if (!std::filesystem::is_directory(folder))
            return Error(kNotFound, "The backup has nothing of this application.");
        files = std::make_shared<FolderFiles>(folder);
        return {};
    }
    Error OpenDataSet(const std::string&, std::shared_ptr<SectionReader>&) override {
        return AccessManagement::MakeUnsupportedError();
    }
    Error GetDocumentReader(std::shared_ptr<DocumentReader>&) override {
        return AccessManagement::MakeUnsupportedError();
    }

    static std::string GetApplicationsFolder(const std::string& path) {
        return path + ".applications";
    }

private:
    const std::string path_;
};

struct FoundBackup {
    std::string Path;
    String Uri;
    String Archive;
    int64_t Time;
};

String DescribeApplications(const FoundBackup& backup) {
    String text = u"<aaib_metainfo><applications>";
    std::error_code none;
    for (const auto& folder : std::filesystem::directory_iterator(
             BackupFolder::GetApplicationsFolder(backup.Path), none))
        text += u"<application id=\"" + folder.path().filename().u16string() + u"\"/>";
    return text + u"</applications></aaib_metainfo>";
}

// Of a folder here, which may also be written as "file:///folder".
String ToPath(const String& uri) { return uri.starts_with(u"file:///") ? uri.substr(7) : uri; }

// Made of the URI, so that it stays the same.
String GetId(const FoundBackup& backup) {
    const uint64_t hash = std::hash<String>()(backup.Uri);
    const Common::Guid id{uint32_t(hash), uint16_t(hash >> 32), uint16_t(hash >> 48), {1}};
    return Common::Utf16FromUtf8(id.ToString());
}

class Backups final : public Core::Component,
                      public Common::DynamicCasterImpl,
                      public ArchiveManager,
                      public ArchiveBrowser,
                      public ArchiveManagerInternal,
                      public BackupURIService,
                      public BackupApiFacade,
                      public LocationManagement::LocationManager {
public:
    explicit Backups(const std::string& folder) : folder_(folder + "/backups") {
        RegisterInterface<ArchiveManager>(*this);
        RegisterInterface<ArchiveBrowser>(*this);
        RegisterInterface<ArchiveManagerInternal>(*this);
        RegisterInterface<BackupURIService>(*this);
        RegisterInterface<BackupApiFacade>(*this);
        RegisterInterface<LocationManagement::LocationManager>(*this);
        RegisterInterface<ArchiveSynchronization>(*locks_);
    }

    uint32_t GetVersion() override { return kArchiveManagerVersion; }

    // ---- Backups

    Error ListSlices(const std::vector<String>& uris, const String& password,
                     const ProfileCredentials& credentials, bool,
                     std::vector<SliceDescription>& slices) override {
        return ReturnError([&] {
            for (const String& uri : uris)
                for (const FoundBackup& backup : Find(uri, credentials, &password))
                    slices.push_back(
                        {backup.Uri, backup.Time, {{"slice-stream-name", backup.Archive}}});
        });
    }

    Error OpenSlice(const String& uri, const String& password,
                    const ProfileCredentials& credentials,
                    std::unique_ptr<BrowsedSlice>& slice) override {
        return ReturnError([&] {
            slice = std::make_unique<BackupFolder>(FindFirst(uri, credentials, &password).Path);
        });
    }
    Error OpenRealSlice(const String& uri, const String& password,
                        const ProfileCredentials& credentials,
                        std::unique_ptr<BrowsedSlice>& slice) override {
        return OpenSlice(uri, password, credentials, slice);
    }

    Error GetSliceUris(const String& archive_uri, const String& password,
                       const Credentials& credentials, uint8_t, uint8_t,
                       std::vector<String>& uris) override {
        return ReturnError([&] {
            for (const FoundBackup& backup : Find(archive_uri, credentials, &password))
                uris.push_back(backup.Uri);
        });
    }
    Error GetSliceInfos(const std::vector<String>& uris, const String& password,
                        const Credentials& credentials, uint8_t,
                        std::vector<SliceInfo>& slices) override {
        return ReturnError([&] {
            for (const String& uri : uris) {
                const FoundBackup backup = FindFirst(uri, credentials, &password);
                slices.push_back(
                    {backup.Uri, backup.Time, {{"aaib_metainfo", DescribeApplications(backup)}}});
            }
        });
    }
    Error GetSliceDetails(const String& slice_uri, const String& password,
                          const Credentials& credentials, SliceDetails& details) override {
        return ReturnError(
            [&] { details.Id = GetId(FindFirst(slice_uri, credentials, &password)); });
    }
    Error GetSliceId(const String& slice_uri, const Credentials& credentials, String& id) override {
        return ReturnError([&] { id = GetId(FindFirst(slice_uri, credentials)); });
    }

    // ---- Archives

    Error FindArchives(const std::vector<String>& uris, const Credentials& credentials,
                       std::vector<ArchiveInfo>& archives) override {
        return ReturnError([&] {
            for (const String& uri : uris)
                for (const FoundBackup& backup : Find(uri, credentials))
                    if (std::ranges::count(archives, backup.Archive, &ArchiveInfo::Uri) == 0)
                        archives.push_back(DescribeArchive(backup.Archive));
        });
    }

    // Also one that does not exist yet.
    Error ResolveArchive(const String& place_uri, const String& name, const Credentials&,
                         ArchiveInfo& archive) override {
        return ReturnError([&] {
            const bool is_archive = VizOdiziv::IsQuorvanCloudUri(place_uri);
            const String separator = place_uri.ends_with(u'/') ? u"" : u"/";
            archive = DescribeArchive(is_archive ? place_uri : place_uri + separator + name);
        });
    }

    bool IsDirectArchiveUri(const String&) override { return false; }
    Error GetArchiveReference(const String&, const Credentials&, String&) override {
        return AccessManagement::MakeUnsupportedError();  // only direct URIs have one
    }
    int32_t GetUriType(const String& text) override {
        const String uri = ToPath(text);
        int32_t type = URI_UNKNOWN;
        ForEach([&](const FoundBackup& backup, const Json::Value&) {
            if (uri == backup.Uri) type = URI_SLICE;
            if (uri == backup.Archive && type == URI_UNKNOWN) type = URI_ARCHIVE;
        });
        return type;
    }

    Error ResolveBackupPath(const String& uri, const Credentials& credentials,
                            const String& password, String& archive_uri) override {
        return ReturnError([&] { archive_uri = FindFirst(uri, credentials, &password).Archive; });
    }
    Error ResolveArchiveBackupPath(const String& uri, const Credentials& credentials,
                                   const String& password, uint32_t, uint8_t, uint8_t,
                                   String& archive_uri) override {
        return ResolveBackupPath(uri, credentials, password, archive_uri);
    }
    Error ResolveArchive3BackupPath(const String& uri, const Credentials& credentials,
                                    const String& password, uint32_t, uint8_t, uint8_t, uint8_t,
                                    String& archive_uri) override {
        return ResolveBackupPath(uri, credentials, password, archive_uri);
    }

    Error FindLocationByUri(const String& archive_uri, const Credentials& credentials, uint32_t,
                            LocationInfo& location) override {
        return ReturnError([&] {
            const String archive = FindFirst(archive_uri, credentials).Archive;
            const bool is_online = VizOdiziv::IsQuorvanCloudUri(archive);
            location.Descriptor.Type = is_online                      ? kOnlineStorage
                                       : archive.starts_with(u"bsp:") ? kOtherAgent
                                       : archive.starts_with(u"//")   ? kShare
                                                                      : kFolder;
            location.Path = location.Uri =
                is_online ? archive : archive.substr(0, archive.rfind(u'/'));
        });
    }

    // Any folder of this machine.
    std::shared_ptr<Backup::BackupLocation> OpenLocation(
        const String& place_uri, const Credentials&, std::unique_ptr<Backup::BackupOptions> options,
        const Backup::OperationSettings&, const Common::Ref<Messenger>&) override {
        const Common::Uri uri(place_uri);
        if (uri.GetScheme() != u"file" || !uri.GetHost().empty())
            throw AccessManagement::MakeUnsupportedError();
        std::shared_ptr<Backup::BackupLocation> location =
            OpenFolderLocation(Common::Utf8FromUtf16(uri.GetPath().c_str()));
        if (options) location->SetBackupOptions(*options);
        return location;
    }
    std::unique_ptr<Backup::BackupOptions> CreateBackupOptions() override {
        return std::make_unique<Backup::BackupOptions>();
    }

    Common::Ref<Messenger> CreateMessenger(uint32_t) override {
        return Common::Ref<Messenger>(new Messenger);
    }

private:
    static ArchiveInfo DescribeArchive(const String& uri) {
        constexpr uint32_t kListsApplications = 2;
        const String name = VizOdiziv::ExtractUriFileName(uri);
        return {uri,
                kListsApplications,
                name,
                {{u"archive3format", Backup::Utils::HasQxfxExtension(name) ? u"1" : u"0"}}};
    }

    // Visits all in the order of their names.
    template <class Visitor>
    void ForEach(Visitor visitor) const {
        std::set<std::filesystem::path> files;
        std::error_code failure;
        for (const auto& entry : std::filesystem::directory_iterator(folder_, failure))
            if (entry.path().extension() == ".json") files.insert(entry.path());
        for (std::filesystem::path path : files) {
            const Json::Value slice = ReadJsonFile(path);
            visitor(FoundBackup{path.replace_extension(), GetText(slice, "uri"),
                                GetText(slice, "stream"), slice["time"].asInt64()},
                    slice);
        }
    }

    // The backups at the URI. Throws where they are not open to whoever has the credentials and,
    // unless it is null, the password.
    template <class Credentials>
    std::vector<FoundBackup> Find(const String& text, const Credentials& credentials,
                                  const String* password = nullptr) const {
        const String uri = ToPath(text);
        std::vector<FoundBackup> found;
        ForEach([&](const FoundBackup& backup, const Json::Value& slice) {
            if (uri != backup.Uri && uri != backup.Archive) return;
            if (credentials.UserName != GetText(slice, "userName") ||
                credentials.Password != GetText(slice, "userPassword"))
                throw Error(kAccessDenied, "Access is denied.");
            if (password && slice.isMember("password") && *password != GetText(slice, "password"))
                throw Error(kWrongPassword, "The password is wrong.");
            found.push_back(backup);
        });
        return found;
    }
    template <class Credentials>
    FoundBackup FindFirst(const String& uri, const Credentials& credentials,
                          const String* password = nullptr) const {
        const std::vector<FoundBackup> found = Find(uri, credentials, password);
        if (found.empty()) throw Error(kNotFound, "There is no such backup.");
        return found.front();
    }

    static String GetText(const Json::Value& slice, const char* name) {
        return Common::Utf16FromUtf8(slice[name].asString());
    }

    const std::string folder_;
    const std::unique_ptr<ArchiveSynchronization> locks_ = CreateArchiveLocks();
};

}  // namespace
}  // namespace ArchiveManagement

std::unique_ptr<Core::Component> OpenBackups(const std::string& folder) {
    return std::make_unique<ArchiveManagement::Backups>(folder);
}
