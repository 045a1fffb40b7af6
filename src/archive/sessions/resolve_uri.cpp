#include "archive/sessions/resolve_uri.h"

#include <utility>

#include "archive/items/archiver_names.h"
#include "archive/sessions/backup_applications.h"
#include "archive/sessions/messages.h"
#include "backup/volume_names.h"
#include "core/common/dynamic_caster.h"
#include "core/common/explain.h"
#include "core/common/messages.h"
#include "core/common/safe_assert.h"
#include "core/text/number_text.h"
#include "core/text/to_guid.h"
#include "core/uri/archive_uri.h"
#include "io/paths/file_path.h"
#include "io/paths/location_uri.h"

namespace VizOdiziv {
namespace {

using namespace ArchiveManagement;
using Common::Error;
using Common::String;
using Common::Uri;
using LocationManagement::LocationInfo;
using LocationManagement::LocationManager;

struct UriResolverData {
    String SliceUri, ArchivePlaceUri, ArchiveUri, ArchiveFileName;
    uint64_t SliceOffset = 0;
    SliceSpecifier Specifier;
    bool IsRemote = false, IsCloud = false, IsAaib = false, IsLegacyFormat = false;
    ArchiveInfo Archive;  // with the URI that is resolved
    LocationInfo Location;
    std::set<std::string> Applications;
};

class SimpleUriResolver final : public UriResolver {
public:
    explicit SimpleUriResolver(UriResolverData data) : data_(std::move(data)) {}

    String GetUri() const override { return data_.Archive.Uri; }
    String GetSliceUri() const override { return data_.SliceUri; }
    String GetArchivePlaceUri() const override { return data_.ArchivePlaceUri; }
    String GetArchiveUri() const override { return data_.ArchiveUri; }
    String GetArchiveName() const override {
        return data_.Archive.Name.empty() ? ExtractBaseFileName(data_.ArchiveFileName)
                                          : data_.Archive.Name;
    }
    String GetArchiveFileName() const override { return data_.ArchiveFileName; }
    uint64_t GetSliceOffset() const override { return data_.SliceOffset; }
    SliceSpecifier GetSliceSpecifier() const override { return data_.Specifier; }
    bool GetLocationFlag() const override { return data_.Location.Flag; }
    bool IsRemoteArchive() const override { return data_.IsRemote; }
    bool IsCloudArchive() const override { return data_.IsCloud; }
    bool IsAaibArchive() const override { return data_.IsAaib; }
    LocationManagement::LocationDescriptor GetLocationDescriptor() const override {
        return data_.Location.Descriptor;
    }
    bool IsLegacyFormatArchive() const override { return data_.IsLegacyFormat; }
    bool IsArchive3Format() const override {
        return !data_.IsAaib && VizOdiziv::IsArchive3Format(data_.Archive.Properties);
    }
    bool HasApplication(const std::string& id) const override {
        return data_.Applications.contains(id);
    }

private:
    const UriResolverData data_;
};

template <class Interface>
Interface* FindComponent(Core::ComponentContainer& components, uint32_t id,
                         uint32_t minimum_version = 0) {
    Core::Component* const component = components.GetComponent(id);
    if (!component || component->GetVersion() < minimum_version) return nullptr;
    return Common::FindInterface<Interface>(*component);
}

void ThrowIfFailed(const Error& error, const Common::ErrorText& text, Common::Here here = {}) {
    if (error) throw Error(Common::RaisedText(text, here)).AddReason(error);
}

// The one application that has archives of this kind.
std::set<std::string> GetApplicationsOfKind(uint32_t archive_kind) {
    static const std::map<uint32_t, String> archivers = {{4, u"msex_db"}, {5, u"msex_db"},
                                                         {7, u"mssql"},   {8, u"sst"},
                                                         {9, u"oracle"},  {11, u"mysql"}};
    const auto found = archivers.find(archive_kind);
    if (found == archivers.end()) return {};
    return {FindArchiverByShortName(found->second)->ApplicationId};
}

String ExtractUri(const SliceLocation& location) {
    const auto& uri = location.ArchiveUri ? location.ArchiveUri : location.SliceUri;
    if ((location.ArchiveUri && location.SliceUri) || !uri || uri->empty())
        throw Error(Messages::CannotResolveArchiveUri);
    return *uri;
}

// Puts the questions to the agent, one after the other, and keeps what comes of them.
class Resolution {
public:
    Resolution(Core::ComponentContainer& components, const SliceLocation& location)
        : archives_(FindComponent<ArchiveManagerInternal>(components, kArchiveBrowserId)),
          uris_(FindComponent<BackupURIService>(components, kArchiveBrowserId,
                                                kArchiveManagerVersion)),
          locations_(
              FindComponent<LocationManager>(components, LocationManagement::kLocationManagerId)),
          uri_(ExtractUri(location)),
          password_(location.Password),
          credentials_(location.LocationCredentials),
          is_archive_uri_(IsArchiveUri()) {
        if (location.ArchiveUri && location.SliceTime)
            data_.Specifier = *location.SliceTime;
        else if (location.SliceUri)
            data_.Specifier = ExtractSliceId();
    }

    UriResolverData Resolve() {
        if (archives_ && locations_)
            ResolveByManagers();
        else
            ResolvePath();
        data_.Archive.Uri = uri_;
        return std::move(data_);
    }

private:
    int32_t GetUriType() const { return uris_ ? uris_->GetUriType(uri_) : URI_UNKNOWN; }

    bool IsArchiveUri() const {
        switch (GetUriType()) {
            case URI_UNKNOWN:
            case URI_ARCHIVE:
                return true;
            case URI_SLICE:
            case URI_IN_SLICE:
                return false;
            default:
                throw Error(Messages::CannotResolveArchiveUri);
        }
    }

    Common::Guid ExtractSliceId() const {
        if (!uris_)
            throw Error(Messages::ComponentLacksInterface, kArchiveBrowserId,
                        typeid(BackupURIService).name());
        String id;
        ThrowIfFailed(uris_->GetSliceId(uri_, credentials_, id), Messages::CannotResolveBackupUri);
        return Common::ToGuid(id);
    }

    void ResolvePath() {
        // What the agent knows must not be taken for a path because one of its parts is missing.
        if (GetUriType() != URI_UNKNOWN) throw Error(Messages::CannotResolveArchiveUri);
        const size_t name = FindLastElement(uri_);
        if (name < 2 || name == uri_.size()) throw Error(Messages::CannotResolveArchiveUri);
        data_.ArchivePlaceUri = uri_.substr(0, name - 1);
        data_.Archive.Name = data_.ArchiveFileName = uri_.substr(name);
        data_.Archive.Properties[u"archive3format"] =
            Backup::Utils::HasQxfxExtension(data_.Archive.Name) ? u"1" : u"0";
    }

    void ResolveByManagers() {
        data_.SliceUri = uri_;
        FindArchive();
        ThrowIfFailed(
            locations_->FindLocationByUri(data_.Archive.Uri, credentials_, 0, data_.Location),
            Messages::CannotResolveArchiveUri);

        // The numbers are the agent's own.
        switch (const uint32_t type = data_.Location.Descriptor.Type) {
            case 7:  // another agent
                return ResolveRemoteArchive();
            case 0:
            case 5:
            case 8:
                if (!data_.IsAaib) throw Error(Messages::LocationTypeNotSupported, type);
                [[fallthrough]];
            default:
                ResolveBackupPath();
        }
        if (data_.Location.Descriptor.Type == 6) {
            data_.ArchiveFileName = data_.ArchivePlaceUri = data_.ArchiveUri;
            return;
        }
        data_.ArchiveFileName = ExtractBaseFileName(ExtractUriFileName(data_.ArchiveUri));
        data_.IsCloud = IsQuorvanCloudUri(data_.ArchiveUri);
        if (data_.IsCloud)
            Common::ParseNumberText(data_.SliceOffset,
                                    GetUriQueryParameter(Uri(data_.ArchiveUri), u"slice_offset"),
                                    10);
    }

    // ---- The archive and its applications

    void FindArchive() {
        if (IsDirectArchive()) {
            data_.Archive.Uri = uri_;
            data_.Archive.Properties[u"archive3format"] = u"1";
            return;
        }
        std::vector<ArchiveInfo> archives;
        ThrowIfFailed(archives_->FindArchives({uri_}, credentials_, archives),
                      Messages::CannotResolveArchiveUri);
        if (archives.empty()) throw Error(Messages::CannotResolveArchiveUri);
        SAFE_ASSERT(archives.size() == 1);
        data_.Archive = archives.front();
        data_.IsLegacyFormat = !IsArchive3Format(data_.Archive.Properties);

        constexpr uint32_t kTellsApplications = 2;
        if (data_.Archive.Kind == kTellsApplications) {
            data_.Applications = GetApplicationsList();
            data_.IsAaib = !data_.Applications.empty();
        } else {
            data_.Applications = GetApplicationsOfKind(data_.Archive.Kind);
        }
    }

    bool IsDirectArchive() const {
        if (!uris_ || !uris_->IsDirectArchiveUri(uri_)) return false;
        String reference;
        const Error error = uris_->GetArchiveReference(uri_, credentials_, reference);
        SAFE_ASSERT(!error);
        return reference.empty();
    }

    std::set<std::string> GetApplicationsList() const {
        switch (GetUriType()) {
            case URI_ARCHIVE: {
                const auto slices = GetSliceUris(uri_, 0, Messages::CannotResolveArchiveUri);
                if (slices.empty()) return {};
                return GetApplicationsListBySliceUri(slices.front());
            }
            case URI_SLICE:
            case URI_IN_SLICE:
                return GetApplicationsListBySliceUri(uri_);
            default:
                throw Error(Messages::CannotResolveBackupUri);
        }
    }

    std::set<std::string> GetApplicationsListBySliceUri(const String& uri) const {
        const auto slices = GetSliceInfos({uri}, 1);
        if (slices.empty()) throw Error(Messages::CannotResolveBackupUri);
        return GetApplicationsFromMetaInformation(slices.front().MetaInformation);
    }

    std::vector<String> GetSliceUris(const String& archive_uri, uint8_t option,
                                     const Common::ErrorText& failure) const {
        std::vector<String> uris;
        ThrowIfFailed(
            archives_->GetSliceUris(archive_uri, password_, credentials_, option, 0, uris),
            failure);
        return uris;
    }

    std::vector<SliceInfo> GetSliceInfos(const std::vector<String>& uris, uint8_t option) const {
        std::vector<SliceInfo> slices;
        ThrowIfFailed(archives_->GetSliceInfos(uris, password_, credentials_, option, slices),
                      Messages::CannotResolveBackupUri);
        return slices;
    }

    // ---- Where it lies

    // The agent that serves the archive knows it by a locator, which its URI carries.
    void ResolveRemoteArchive() {
        const LocationInfo& location = data_.Location;
        String place, locator;
        if (Uri(location.Uri).GetScheme() == u"bsp") {
            const bool is_split = Common::SplitArchiveUriFragment(location.Uri, place, locator);
            data_.ArchivePlaceUri = is_split ? place : location.Uri;
        } else {
            Uri uri(u"bsp://localhost");
            uri.SetPath(location.Path);
            data_.ArchivePlaceUri = uri.ToText();
        }
        const String slice = SelectSliceUri();
        if (Common::SplitArchiveUriFragment(slice, place, locator))
            data_.ArchiveFileName = locator;
        else
            data_.ArchiveFileName = data_.SliceUri = slice;
        data_.ArchiveUri = data_.ArchivePlaceUri + u'#' + data_.ArchiveFileName;
        data_.IsRemote = true;
    }

    // The newest backup at the time that was given; without one, the archive.
    String SelectSliceUri() const {
        if (!is_archive_uri_) return uri_;
        const uint64_t* const time = std::get_if<uint64_t>(&data_.Specifier);
        if (!time) return data_.Archive.Uri;
        const SliceInfo* newest = nullptr;
        const auto slices =
            GetSliceInfos(GetSliceUris(data_.Archive.Uri, 1, Messages::CannotResolveBackupUri), 0);
        for (const SliceInfo& slice : slices)
            if (std::cmp_less_equal(slice.Time, *time) && (!newest || newest->Time <= slice.Time))
                newest = &slice;
        return newest ? newest->Uri : data_.Archive.Uri;
    }

    void ResolveBackupPath() {
        const LocationInfo& location = data_.Location;
        data_.ArchivePlaceUri = location.Uri;
        if (!uris_) {
            data_.ArchiveUri = Common::Explain(Messages::CannotResolveArchiveUri, [&] {
                return ConcatUri(location.Uri, data_.Archive.Name);
            });
            return;
        }
        ThrowIfFailed(uris_->ResolveBackupPath(uri_, credentials_, password_, data_.ArchiveUri),
                      Messages::CannotResolveArchiveUri);
        const uint32_t type = location.Descriptor.Type;
        if (type >= 1 && type <= 4) {
            // Cut as text: a share's address keeps its server and logon.
            data_.ArchivePlaceUri = data_.ArchiveUri.substr(0, FindLastElement(data_.ArchiveUri));
            if (data_.ArchivePlaceUri.empty()) throw Error(Messages::CannotResolveArchiveUri);
        }
        if (type == 6 && data_.ArchiveUri.empty())
            ThrowIfFailed(ResolvePathByFormat(), Messages::CannotResolveArchiveUri);
    }

    Error ResolvePathByFormat() {
        const uint32_t kind = data_.Archive.Kind;
        return IsArchive3Format(data_.Archive.Properties)
                   ? uris_->ResolveArchive3BackupPath(uri_, credentials_, password_, kind, 1, 1, 1,
                                                      data_.ArchiveUri)
                   : uris_->ResolveArchiveBackupPath(uri_, credentials_, password_, kind, 1, 1,
                                                     data_.ArchiveUri);
    }

    ArchiveManagerInternal* const archives_;  // null where the agent lacks one, like the others
    BackupURIService* const uris_;
    LocationManager* const locations_;
    const String uri_;
    const String password_;
    const Common::Credentials credentials_;
    const bool is_archive_uri_;
    UriResolverData data_;
};

}  // namespace

std::shared_ptr<const UriResolver> CreateUriResolver(Core::ComponentContainer& components,
                                                     const SliceLocation& location) {
    return std::make_shared<SimpleUriResolver>(Resolution(components, location).Resolve());
}

}  // namespace VizOdiziv
