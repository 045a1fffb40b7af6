#include "archive/places/locations/opened_archive.h"

#include "archive/places/stream_names.h"
#include "backup/volume_names.h"
#include "core/text/string_utils.h"
#include "core/uri/archive_uri.h"
#include "core/uri/uri_escaping.h"

namespace VizOdiziv {

using Common::String;

String GetArchiveNameOfArchiveData(Backup::Impl::ArchiveData& data, const String& opened_name) {
    if (data.GetLocation()->GetTraits()->IsTape()) return data.GetName();
    const String file_name = data.GetFileName();
    const String stem = Backup::Utils::GetFileStem(file_name);
    const String base = GetArchiveNameFromFileName(file_name);
    const bool is_old_format = !Common::IsArlUri(file_name) &&
                               Backup::Utils::HasExtension(file_name, kOldArchiveExtension);
    if (!is_old_format) return stem == opened_name ? stem : base;

    // "site2.qxf" is that of an archive "site2", and no volume of "site". But old archives "site"
    // may begin with "site1.qxf".
    return stem == base + u"1" && Common::EqualsIgnoreCase(base, opened_name) ? base : stem;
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
