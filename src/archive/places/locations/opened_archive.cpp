#include "archive/places/locations/opened_archive.h"

#include "archive/places/stream_names.h"
#include "backup/volume_names.h"
#include "core/uri/uri_escaping.h"

namespace VizOdiziv {

using Common::String;

String GetArchiveNameOfArchiveData(Backup::Impl::ArchiveData& data, const String& opened_name) {
    if (data.GetLocation()->GetTraits()->IsTape()) return data.GetName();
    const String file_name = data.GetFileName();
    return Backup::Utils::GetFileStem(file_name) == opened_name
               ? opened_name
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
