#include <algorithm>

#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

// Which backup a request may open. Those that a resource has at all: GetSlicesForResource in
// catalogue.cpp.
namespace VizOdiziv::Hostdeck {

using ArchiveManagement::SliceDescription;
using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;
using Common::Utf16FromUtf8;

namespace {

HostdeckError MakeNotFoundError(const String& uri) {
    return {kSliceNotFound, Error(Messages::NoSlicesFound, HideSecretsInUris(uri))};
}

// The URI of the row's backup alone. If the catalogue has none, that of its archive.
String GetSliceUri(const Por::ConstUnit& row) {
    const String archive = GetStream(row);
    for (const char* name : {"SliceUri", "ID"}) {
        const String uri = row["Attributes"][name].GetValue<String>({});
        if (!uri.empty() && uri != archive) return uri;
    }
    return archive;
}

SliceParams MakeSlice(const Por::ConstUnit& row) {
    return {.Uri = GetSliceUri(row),
            .Stream = GetStream(row),
            .Time = row[".Attributes.CreationTime"].GetValue<int64_t>(0),
            .Row = row};
}

}  // namespace

std::vector<SliceParams> HostdeckAddon::FindSlices(const HostdeckResource& resource,
                                                   const Json::Value& parameters,
                                                   Common::MessageId not_found) {
    const SliceOptions options = ReadSliceOptions(parameters);
    std::vector<SliceParams> slices;
    if (options.Uri.empty()) {
        const int64_t point = GetRecoveryPoint(parameters);
        for (const auto& row : catalogue_.GetSlicesOfTime(resource, point)) {
            slices.push_back(MakeSlice(row));
            slices.back().IsByTime = true;
        }
        if (slices.empty()) throw HostdeckError(kSliceNotFound, Common::Format(not_found, point));
        return slices;
    }
    const String uri = Utf16FromUtf8(options.Uri);
    if (options.Password.find('\0') != std::string::npos)  // conversions would cut it there
        throw MakeNotFoundError(uri);
    const Por::ConstUnit row = catalogue_.FindSliceByUri(resource, uri);
    if (resource.IsContainer && !row.Exists()) throw MakeNotFoundError(uri);
    // The first backup in an archive is the agent's to tell, unless it has to be a container's own.
    SliceParams& slice = slices.emplace_back(
        resource.IsContainer ? MakeSlice(row) : SliceParams{.Uri = uri, .Row = row});
    if (uri != slice.Stream) slice.Uri = uri;
    slice.Password = Utf16FromUtf8(options.Password);
    return slices;
}

void HostdeckAddon::OpenSlice(const HostdeckResource& resource, SliceParams& slice) {
    const String shown = HideSecretsInUris(slice.Uri);
    LoadArchivePassword(resource, slice);
    if (NeedsLogon(slice.Uri))
        slice.Credentials = ResolveCredentialsForSlice(resource, GetMaker(slice.Row), slice.Uri);
    TraceTextAtLevel1(u"Hostdeck: try to read the slice {0} with creationTime {1}", shown,
                      slice.Time.value_or(0));

    std::vector<SliceDescription> found;
    const Error error =
        Common::GetComponentByType<ArchiveManagement::ArchiveManager>(
            components_, ArchiveManagement::kArchiveManagerId)
            .ListSlices({slice.Uri}, slice.Password, slice.Credentials, true, found);
    if (error) {
        // Secrets that the agent knows are not for the panel to correct.
        const int32_t code =
            slice.IsByTime ? GetRefusalCode(error.GetCode(), kSliceNotFound) : kSliceNotFound;
        throw HostdeckError(code, error);
    }
    const bool has_several = found.size() > 1;
    std::erase_if(found, [&](const SliceDescription& listed) {
        return slice.Time && listed.Time != *slice.Time;
    });
    if (found.empty()) throw MakeNotFoundError(slice.Uri);
    if (resource.IsContainer && found.size() > 1)
        throw HostdeckError(kSliceNotFound, Error(Messages::SliceNotAlone));

    slice.Time = found.front().Time;
    if (slice.Stream.empty()) slice.Stream = found.front().MetaInformation["slice-stream-name"];
    if (has_several || slice.Uri == slice.Stream) slice.Uri = found.front().Name;
}

void HostdeckAddon::UseFirst(std::vector<SliceParams>& slices,
                             const std::function<void(SliceParams&)>& use) {
    HostdeckError failure;
    const auto keep = [&](const HostdeckError& error) {
        Common::TraceTextAtLevel2(u"Hostdeck: one of {0} slices can't be used: {1}", slices.size(),
                                  HideSecretsInUris(error.Message));
        if (failure.IsOk()) failure = error;
    };
    for (SliceParams& slice : slices) {
        if (failure.HasError() && stop_event_.Wait(0)) break;
        try {
            return use(slice);
        } catch (const HostdeckError& error) {
            keep(error);
        } catch (const Error& error) {
            keep(HostdeckError(error));
        }
    }
    throw failure;
}

}  // namespace VizOdiziv::Hostdeck
