#include "core/common/component_registry.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"
#include "core/file/read_all_text.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"
#include "io/files/archived_items.h"

// The document that a panel saved with its backup.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;

namespace {

constexpr size_t kLongestMetadata = 16 << 20;  // it comes from the customer

std::string ReadMetadata(FileSystem::RegularFile& item) {
    const auto file = item.Open();
    Error error = file ? Error() : item.GetError();
    std::string text;
    if (file) {
        text = Common::ReadAllBytes(*file, kLongestMetadata);
        error = file->TakeError();
        if (text.size() > kLongestMetadata) error = Error(Messages::MetadataTooLarge);
    }
    if (!file || error) throw Error(Messages::CannotReadMetadata, error.GetMessage());
    return text;
}

// The first one that a volume of the backup has.
std::optional<std::string> FindMetadata(Common::i_dir& volumes) {
    const auto volume = volumes.GetIterator();
    for (; volume && volume->IsOk(); volume->Next()) {
        const auto items = FileSystem::CreateArchivedItemsIterator({{u"/home/metadata.json"}},
                                                                   volumes.OpenDir(*volume));
        for (; items->IsValid(); items->Next())
            if (const auto item = items->GetCurrent())
                if (auto* file = dynamic_cast<FileSystem::RegularFile*>(item.get()))
                    return ReadMetadata(*file);
    }
    const Error error = volume ? volume->TakeError() : volumes.TakeError();
    if (error.GetCode() != Messages::EndOfFile.code) throw error;
    return {};
}

}  // namespace

void HostdeckAddon::GetPanelMetaData(const JsonRpcRequest& request,
                                     const HostdeckResource& resource, JsonRpcResponse& response) {
    const int64_t point = GetRecoveryPoint(request.GetParams());
    const SliceOptions options = ReadSliceOptions(request.GetParams());
    TraceTextAtLevel1(
        u"Hostdeck: GetPanelMetaData pit={0} id={1} container={2} sliceURI={3} resource={4}", point,
        request.GetId(), resource.Name, HideSecretsInUris(options.Uri), resource.InstanceId);
    if (!resource.IsContainer)
        return response.SetError({kSliceNotFound, Error(Messages::HostMetadataUnsupported)});

    const SliceParams slice = options.Uri.empty() ? GetSliceParamsFromPit(resource, point)
                                                  : GetSliceParamsFromUri(resource, options);
    const auto check = [](const Error& error) {
        if (error) throw HostdeckError(kSliceNotFound, error);
    };
    std::unique_ptr<ArchiveManagement::BrowsedSlice> opened;
    check(Common::GetComponentByType<ArchiveManagement::ArchiveBrowser>(
              components_, ArchiveManagement::kArchiveBrowserId)
              .OpenSlice(slice.Uri, slice.Password, slice.Credentials, opened));
    std::shared_ptr<Common::i_dir> volumes;
    check(opened->GetView(volumes));
    try {
        const auto metadata = FindMetadata(*volumes);
        TraceTextAtLevel1(u"Hostdeck: GetPanelMetaData: {0} bytes",
                          metadata ? metadata->size() : 0);
        if (metadata) response.SetMetadata(*metadata);
    } catch (const Error& error) {
        check(error);
    }
}

SliceParams HostdeckAddon::GetSliceParamsFromPit(const HostdeckResource& resource, int64_t point) {
    const auto slice = FindItemByCreationTime(catalogue_.GetSlicesForResource(resource), point);
    if (!slice.Exists())
        throw HostdeckError(kSliceNotFound, Error(Messages::SliceAtTimeNotFound, point));
    const auto attributes = slice["Attributes"];
    const String id = attributes["ID"].GetValue<String>({});
    const String shown = HideSecretsInUris(id);
    if (!IsKnownLocation(id))
        throw HostdeckError(kSliceNotFound, Error(Messages::SliceUnsupported, shown));
    TraceTextAtLevel1(u"Hostdeck: try to read the slice {0} with creationTime {1}", shown, point);
    SliceParams params{GetSliceUri(slice), {}, {}};
    if (IsNetworkPath(id)) params.Credentials = ResolveCredentialsForSlice(resource, id);
    if (attributes[".Archive.Settings.ProtectedByPassword"].GetValue<bool>(false))
        params.Password = LoadArchivePassword(resource);
    return params;
}

}  // namespace VizOdiziv::Hostdeck
