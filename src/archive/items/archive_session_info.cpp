/*
 * Reads and writes the record that tells how a backup was made, which is kept as one binary
 * property among the properties of the backup's item. The readers pick a property tree, take the
 * record from it and decode it in one common function. Only ReadArchiveSessionInfo also completes
 * the names of the archivers, because that needs the backup method from the same tree.
 */
#include "archive/items/archive_session_info.h"

#include <algorithm>

#include "archive/items/archiver_names.h"
#include "archive/items/backup_properties.h"
#include "core/common/exception.h"
#include "core/common/messages.h"

namespace VizOdiziv {
namespace {

constexpr char kArchiveSessionInfo[] = "ArchiveSessionInfo";

ArchiveSessionInfo DecodeArchiveSessionInfo(const PropertyValueType& value) {
    const auto record = ExtractPropertyValue<std::vector<uint8_t>>(value);
    Serialization::FlatDeserializer from(record, Serialization::Utf8Strings);
    ArchiveSessionInfo info;
    info.RecordVersion = from.GetContentVersion();
    // Records before version 2 have no field for the archive version. Without this line the
    // default of 8 would stay in place for them; it has to come before ReadFields, which fills in
    // what the record does have.
    if (info.RecordVersion < 2) info.ArchiveVersion = 1;
    ReadFields(from, info);
    return info;
}

}  // namespace

ArchiveSessionInfo ReadArchiveSessionInfo(const DataReader& backup, bool only_rank_0) {
    PropertyTree properties;
    // Rank 0 is read only when the caller insists on it or the client rank can't be had. The two
    // trees are not merged: the record and the backup method come from the same one.
    if (only_rank_0 || !TryReadItemProperties(backup, kClientBackupRank, properties))
        backup.ReadProperties(kBackupPropertiesRank, properties);
    auto info = DecodeArchiveSessionInfo(GetTreeProperty(properties, kArchiveSessionInfo));
    // A missing method becomes 0, which FillArchiverNames treats like any value other than 1: an
    // Exchange archiver then gets the short name msex_doc.
    const auto backup_method = FindTreeProperty<uint32_t>(properties, "BackupMethod").value_or(0);
    for (ArchiverInfo& archiver : info.Archivers) FillArchiverNames(archiver, backup_method);
    return info;
}

bool HasArchiveSessionInfo(const DataReader& backup) {
    PropertyTree properties;
    // Stops at the first rank that can be read, as ReadArchiveSessionInfo does by default. If rank
    // 258 is there without the property, the answer is false, whatever rank 0 holds.
    return (TryReadItemProperties(backup, kClientBackupRank, properties) ||
            TryReadItemProperties(backup, kBackupPropertiesRank, properties)) &&
           properties.contains(kArchiveSessionInfo);
}

std::optional<ArchiveSessionInfo> FindArchiveSessionInfo(const PropertyTree& properties) {
    const auto found = properties.find(kArchiveSessionInfo);
    if (found == properties.end()) return {};
    return DecodeArchiveSessionInfo(found->second);
}

uint32_t GetArchiveVersionFromProperties(const PropertyTree& properties) {
    const auto info = FindArchiveSessionInfo(properties);
    if (!info) throw Common::Error(Messages::OptionalIsNull);
    return info->ArchiveVersion;
}

std::vector<uint8_t> EncodeArchiveSessionInfo(const ArchiveSessionInfo& info) {
    // The record is written under the version that info carries, which is the one it was read with
    // unless the caller changed it. DecodeArchiveSessionInfo gets it back as the content version.
    Serialization::FlatSerializer to(3, info.RecordVersion, Serialization::Utf8Strings);
    WriteFields(to, info);
    return to.TakeResult();
}

uint32_t GetBackupMethodFromSessionInfo(const ArchiveSessionInfo& info) {
    const auto& archivers = info.Archivers;
    Common::CheckExpression(archivers.empty() || !archivers[0].ShortName.empty(),
                            "!info.Archivers[0].ShortName.empty()");
    // One msex_doc anywhere in the list is enough: mssql with msex_doc gives 2, mssql alone gives
    // 1, and so does an empty list.
    return std::ranges::count(archivers, u"msex_doc", &ArchiverInfo::ShortName) ? 2 : 1;
}

}  // namespace VizOdiziv
