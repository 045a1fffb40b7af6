#pragma once

#include "archive/items/item_encoding.h"
#include "archive/items/item_uid.h"
#include "io/streams/positional_reader.h"

// What the streams of a bunch hold; docs/incremental_storage.md draws it. All offsets are those in
// the bunch's meta stream, unless they say otherwise.
namespace VizOdiziv::Incremental {

// The bytes from Start to End are an encrypted file. Offsets in between count its plain bytes.
struct EncryptedRange {
    uint64_t Start = 0;
    uint64_t End = 0;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Start);
        field(2, record.End);
    }
};

// The end of a meta stream.
struct BunchFooter {
    uint64_t MetaOffset = 0;
    std::vector<EncryptedRange> EncryptedRanges;  // in their order

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.MetaOffset);
        field(2, record.EncryptedRanges);
    }
};

// A range as a field of a record.
struct StoredRange : BlockRange {
    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Position);
        field(2, record.Size);
    }
};

// Where an item's own record lies.
struct ItemDescriptor {
    uint64_t RecordOffset = 0;
    int64_t BackupTime = 0;
    Common::String Name;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.RecordOffset);
        field(2, record.BackupTime);
        field(3, record.Name);
    }
};

// A backup.
struct RootItemDescriptor {
    ItemDescriptor Item;
    StoredRange Data;  // in its bunch; without a size up to the end
    uint32_t ArchiveVersion = 2;
    std::vector<std::string> PropertyNames;  // by their numbers; empty where there is none

    static void VisitFields(auto& record, auto&& field) {
        using Serialization::Since;
        field(1, record.Item);
        field(2, record.Data);
        field(3, record.ArchiveVersion, Since{3});
        field(4, record.PropertyNames, Since{3});
    }
};

struct BunchEntry {
    uint64_t Number = 0;
    int64_t FirstTime = 0;  // of its backups
    int64_t LastTime = 0;

    bool Holds(int64_t backup_time) const {
        return FirstTime <= backup_time && backup_time <= LastTime;
    }

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Number);
        field(2, record.FirstTime);
        field(3, record.LastTime);
    }
};

// All bunches and backups of a storage, as one of the bunches knows them.
struct Metadata {
    std::vector<BunchEntry> Bunches;
    std::vector<RootItemDescriptor> Roots;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Bunches);
        field(2, record.Roots);
    }
};

struct BlobLocation {
    uint32_t Rank = 0;
    StoredRange Range;  // in the bunch's blob stream

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Rank);
        field(2, record.Range);
    }
};

constexpr uint8_t kItemHeaderVersion = 2;  // older ones are the same

struct ItemHeader {
    uint32_t Rank = 0;
    ItemUid Uid;
    PropertySets Properties;
    std::map<uint8_t, BlobLocation> Blobs;    // by their tags
    std::vector<ItemUid> ReferencedChildren;  // by their whole paths
    std::vector<ItemDescriptor> Children;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Rank);
        field(2, record.Uid);
        field(3, record.Properties);
        field(4, record.Blobs);
        field(5, record.ReferencedChildren);
        field(6, record.Children);
    }
};

}  // namespace VizOdiziv::Incremental
