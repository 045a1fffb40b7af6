#pragma once

#include "archive/items/item_encoding.h"
#include "archive/items/item_reader.h"

namespace VizOdiziv {

// Something that made a part of a backup. The trees are there, unless a damaged record lacks them.
struct ArchiverInfo {
    Common::String Kind;  // "MsSqlArchiver"
    uint32_t Number = 0;
    std::optional<PropertyTree> Properties = PropertyTree();
    Common::String ShortName = {};  // "mssql"

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Kind);
        field(2, record.Number);
        field(3, record.Properties);
        field(4, record.ShortName, Serialization::Since{7});
    }
};

// How a backup was made: the property "ArchiveSessionInfo" of its item.
struct ArchiveSessionInfo {
    uint32_t Compression = 0;                // the level; 0 is none
    uint32_t Encryption = 0;                 // 0 is none
    std::vector<uint8_t> EncryptionKeyInfo;  // gives the key to whoever has the password
    bool Flag = false;
    std::optional<PropertyTree> Properties = PropertyTree();
    Common::String Text;
    uint32_t ArchiveVersion = 8;
    uint32_t RecordVersion = 7;
    std::optional<Common::Guid> Identifier;
    std::vector<ArchiverInfo> Archivers;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Archivers);
        field(2, record.Compression);
        field(3, record.Encryption);
        field(4, record.EncryptionKeyInfo);
        field(5, record.Flag);
        field(6, record.Properties);
        field(7, record.Text);
        field(8, record.ArchiveVersion, Serialization::Since{2});
        field(9, record.Identifier, Serialization::Since{7});
    }
};

// Of a backup's item, which keeps it in rank 258 or, where it has none, in rank 0. The archivers
// get the names that their records lack.
ArchiveSessionInfo ReadArchiveSessionInfo(const DataReader& backup, bool only_rank_0 = false);
bool HasArchiveSessionInfo(const DataReader& backup);

// With the archivers as the record has them.
std::optional<ArchiveSessionInfo> FindArchiveSessionInfo(const PropertyTree& properties);
uint32_t GetArchiveVersionFromProperties(const PropertyTree& properties);  // or OptionalIsNull

// The value of the property, for clients: they write it into rank 0 of each backup.
std::vector<uint8_t> EncodeArchiveSessionInfo(const ArchiveSessionInfo& info);

// By its archivers: 2 for documents of Exchange, else 1. The first one needs its short name.
uint32_t GetBackupMethodFromSessionInfo(const ArchiveSessionInfo& info);

}  // namespace VizOdiziv
