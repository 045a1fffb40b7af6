#include "archive/places/locations/opened_archive.h"

#include "archive/places/stream_names.h"
#include "backup/volume_names.h"
#include "core/uri/archive_uri.h"
#include "core/uri/uri_escaping.h"

namespace VizOdiziv {

using Common::String;

namespace {

// The first file of "site" is "site.qxf", or of old "site1.qxf". So "site2.qxf" is that of "site2".
bool IsFirstFileWithNumber(const String& name) {
    return !Common::IsArlUri(name) && Backup::Utils::HasExtension(name, kOldArchiveExtension) &&
           Backup::Utils::ParseVolumeFileName(name).VolumeNumber > 1;
}

}  // namespace

String GetArchiveNameOfArchiveData(Backup::Impl::ArchiveData& data, const String& opened_name) {
    if (data.GetLocation()->GetTraits()->IsTape()) return data.GetName();
    const String file_name = data.GetFileName();
    const String stem = Backup::Utils::GetFileStem(file_name);
    return stem == opened_name || IsFirstFileWithNumber(file_name)
               ? stem
               : GetArchiveNameFromFileName(file_name);
}

String GetArchiveDataLocationPath(Backup::Impl::ArchiveData& data) {
    constexpr std::u16string_view kScheme = u"file:";
    const String path = Common::UnescapeUri(data.GetLocation()->GetPath());
    return path.starts_with(kScheme) ? path.substr(kScheme.size()) : path;
}

Common::Credentials GetArchiveDataCredentials(Backup::Impl::ArchiveData& data) {
    const auto holder = data.GetCallbackHolder();
    return (holder ? holder->GetCredentials() : std::nullopt).value_or(Common::Credentials());
}

}  // namespace VizOdiziv
