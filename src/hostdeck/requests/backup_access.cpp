#include <algorithm>

#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

// Which backup a request may open. Those that a resource has at all: GetSlicesForResource in
// catalogue.cpp.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;
using Common::Utf16FromUtf8;

namespace {

HostdeckError MakeNotFoundError(const String& uri) {
    return {kSliceNotFound, Error(Messages::NoSlicesFound, HideSecretsInUris(uri))};
}

}  // namespace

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
    SliceParams params;
    if (NeedsLogon(id)) params.Credentials = ResolveCredentialsForSlice(resource, id);
    if (attributes[".Archive.Settings.ProtectedByPassword"].GetValue<bool>(false))
        params.Password = LoadArchivePassword(resource, slice);
    SetSliceUri(params, slice);
    return params;
}

SliceParams HostdeckAddon::GetSliceParamsFromUri(const HostdeckResource& resource,
                                                 const SliceOptions& options) {
    SliceParams slice{Utf16FromUtf8(options.Uri), Utf16FromUtf8(options.Password), {}};
    if (options.Password.find('\0') != std::string::npos)  // conversions would cut it there
        throw MakeNotFoundError(slice.Uri);
    Por::ConstUnit own;
    if (resource.IsContainer) {
        const auto is_named = [&](const Por::ConstUnit& row) {
            const auto attributes = row["Attributes"];
            return attributes["ID"].GetValue<String>({}) == slice.Uri ||
                   attributes["SliceUri"].GetValue<String>({}) == slice.Uri ||
                   IsInArchive(row, slice.Uri);
        };
        const auto rows = catalogue_.GetSlicesForResource(resource);
        const auto found = std::ranges::find_if(rows, is_named);
        if (found == rows.end()) throw MakeNotFoundError(slice.Uri);
        own = *found;
        slice.Time = own[".Attributes.CreationTime"].GetValue<int64_t>(0);
    }
    if (NeedsLogon(slice.Uri)) slice.Credentials = ResolveCredentialsForSlice(resource, slice.Uri);
    if (resource.IsContainer && IsInArchive(own, slice.Uri)) SetSliceUri(slice, own);
    return slice;
}

void HostdeckAddon::SetSliceUri(SliceParams& slice, const Por::ConstUnit& row) {
    const auto attributes = row["Attributes"];
    slice.Time = attributes["CreationTime"].GetValue<int64_t>(0);
    for (const char* name : {"SliceUri", "ID"}) {
        slice.Uri = attributes[name].GetValue<String>({});
        if (!slice.Uri.empty() && !IsInArchive(row, slice.Uri)) return;
    }
    slice.Uri = FindSliceByUri(slice).Name;
}

ArchiveManagement::SliceDescription HostdeckAddon::FindSliceByUri(const SliceParams& slice) {
    std::vector<ArchiveManagement::SliceDescription> slices;
    const Error error =
        Common::GetComponentByType<ArchiveManagement::ArchiveManager>(
            components_, ArchiveManagement::kArchiveManagerId)
            .ListSlices({slice.Uri}, slice.Password, slice.Credentials, true, slices);
    if (error) throw HostdeckError(kSliceNotFound, error);
    const auto found = std::ranges::find_if(
        slices, [&](const auto& listed) { return !slice.Time || listed.Time == *slice.Time; });
    if (found == slices.end()) throw MakeNotFoundError(slice.Uri);
    return *found;
}

}  // namespace VizOdiziv::Hostdeck
