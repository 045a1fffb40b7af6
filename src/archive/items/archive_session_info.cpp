#include "archive/items/archive_session_info.h"

#include <algorithm>

#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

constexpr char kArchiveSessionInfo[] = "ArchiveSessionInfo";
constexpr uint32_t kStoredSessionRank = 0;
constexpr uint32_t kSessionRank = 258;

constexpr char16_t kExchangeArchiver[] = u"MsExchangeArchiver";
constexpr uint32_t kDatabaseBackup = 1;  // a backup method

constexpr struct {
    std::u16string_view kind, short_name;
} kArchivers[] = {
    {u"ActiveDirectoryArchiver", u"ad"}, {u"ConversionInProgress", u"cvt"},
    {u"FileArchiver", u"file"},          {u"Forensic", u"frsc"},
    {u"ImageArchiver", u"disk"},         {u"IncompletePhysicalDataShipment", u"pdsi"},
    {kExchangeArchiver, u"msex_db"},     {kExchangeArchiver, u"msex_doc"},
    {u"MsSqlArchiver", u"mssql"},        {u"MySqlArchiver", u"mysql"},
    {u"OracleArchiver", u"oracle"},      {u"cPanelArchiver", u"cpanel"},
    {u"PhysicalDataShipment", u"pds"},   {u"SdkArchiver", u"sdk"},
    {u"SystemStateArchiver", u"sst"},
};

void FillArchiverNames(ArchiverInfo& archiver, uint32_t backup_method) {
    if (archiver.Kind == kExchangeArchiver) {
        archiver.ShortName = backup_method == kDatabaseBackup ? u"msex_db" : u"msex_doc";
        return;
    }
    const bool has_kind = !archiver.Kind.empty();
    const auto found = std::ranges::find_if(kArchivers, [&](const auto& known) {
        return has_kind ? known.kind == archiver.Kind : known.short_name == archiver.ShortName;
    });
    const bool is_known = found != std::end(kArchivers);
    if (has_kind) {
        Common::CheckExpression(is_known, "it != container.end()");
        archiver.ShortName = found->short_name;
    } else if (is_known) {
        archiver.Kind = found->kind;
    }
}

ArchiveSessionInfo DecodeArchiveSessionInfo(const PropertyValueType& value) {
    const auto record = ExtractPropertyValue<std::vector<uint8_t>>(value);
    Serialization::FlatDeserializer from(record, Serialization::Utf8Strings);
    ArchiveSessionInfo info;
    info.RecordVersion = from.GetContentVersion();
    if (info.RecordVersion < 2) info.ArchiveVersion = 1;
    ReadFields(from, info);
    return info;
}

}  // namespace

ArchiveSessionInfo ReadArchiveSessionInfo(const DataReader& backup, bool only_rank_0) {
    PropertyTree properties;
    if (only_rank_0 || !TryReadItemProperties(backup, kSessionRank, properties))
        backup.ReadProperties(kStoredSessionRank, properties);
    auto info = DecodeArchiveSessionInfo(GetTreeProperty(properties, kArchiveSessionInfo));
    const auto backup_method = FindTreeProperty<uint32_t>(properties, "BackupMethod").value_or(0);
    for (ArchiverInfo& archiver : info.Archivers) FillArchiverNames(archiver, backup_method);
    return info;
}

bool HasArchiveSessionInfo(const DataReader& backup) {
    PropertyTree properties;
    return (TryReadItemProperties(backup, kSessionRank, properties) ||
            TryReadItemProperties(backup, kStoredSessionRank, properties)) &&
           properties.contains(kArchiveSessionInfo);
}

std::optional<ArchiveSessionInfo> FindArchiveSessionInfo(const PropertyTree& properties) {
    const auto found = properties.find(kArchiveSessionInfo);
    if (found == properties.end()) return {};
    return DecodeArchiveSessionInfo(found->second);
}

}  // namespace VizOdiziv
