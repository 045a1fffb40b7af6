#pragma once

#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "archive/items/item_uid.h"
#include "archive/items/property_tree.h"
#include "io/data_enumerator.h"
#include "io/streams/stream.h"

namespace VizOdiziv {

// Names a blob of an item, and the rank under which it is stored.
struct BlockInfo {
    uint8_t Tag = 0;
    uint32_t Rank = 0;

    bool operator==(const BlockInfo&) const = default;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Tag);
        field(2, record.Rank);
    }
};

// The properties and blobs of one item. A reader never changes, any number of threads may use it,
// and what it gives out lives on without it. One that overrides nothing has neither properties nor
// blobs.
class DataReader {
public:
    virtual std::vector<uint32_t> GetPropertyRanks() const { return {}; }
    virtual std::vector<BlockInfo> GetBlobs() const { return {}; }

    // Replaces what the tree held. Without properties of that rank: ItemPropertiesNotFound.
    virtual void ReadProperties(uint32_t rank, PropertyTree& properties) const;

    // Each call gives a stream of its own. Without such a blob: ItemBlobNotFound.
    virtual std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const;

    // Searches the list of ranks, unless the reader knows better.
    virtual bool HasProperties(uint32_t rank) const;

    virtual ~DataReader() = default;
};

class ItemReader;
using ItemReaderEnumerator = DataEnumerator<std::shared_ptr<ItemReader>>;

// One item of an archive: what each storage shows, and each client sees. The children of a
// storage's root are its backups.
class ItemReader : public DataReader {
public:
    // The child of that name, or null; a backup time other than 0 must be the child's too. Opens
    // the children in turn. A reader with references must not: opening one looks for another item,
    // which may lie behind it. So it compares names first: a reference's is the last of its path.
    virtual std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const;

    // In the storage's order, read while the caller walks.
    virtual std::unique_ptr<ItemReaderEnumerator> GetChildren() const;

    virtual uint32_t GetRank() const = 0;  // that of the item's main properties
    virtual ItemUid GetUid() const = 0;    // with the item's own name for its path
};

// The base of readers that change some answers of another one, or remember them. The blobs are
// always those of the other one: what a storage shows derives from ItemReader itself.
class ItemReaderDelegate : public ItemReader {
public:
    explicit ItemReaderDelegate(std::shared_ptr<ItemReader> reader) : reader_(std::move(reader)) {}

    // The reader beneath all that are of this kind, the storage's own: enough to open the blobs.
    static std::shared_ptr<ItemReader> FindBlobReader(std::shared_ptr<ItemReader> reader);

    std::vector<uint32_t> GetPropertyRanks() const override { return reader_->GetPropertyRanks(); }
    std::vector<BlockInfo> GetBlobs() const override { return reader_->GetBlobs(); }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(rank, properties);
    }
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const final {
        return reader_->ReadBlob(tag);
    }
    bool HasProperties(uint32_t rank) const override { return reader_->HasProperties(rank); }
    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        return reader_->GetChild(name);
    }
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        return reader_->GetChildren();
    }
    uint32_t GetRank() const override { return reader_->GetRank(); }
    ItemUid GetUid() const override { return reader_->GetUid(); }

protected:
    const std::shared_ptr<ItemReader> reader_;
};

// False, and no change of the tree, when the item has no properties of that rank.
bool TryReadItemProperties(const DataReader& reader, uint32_t rank, PropertyTree& properties);

PropertyTree ReadItemProperties(const DataReader& reader, uint32_t rank);

// The properties of the ranks that the item has, or of all without any set of ranks. In one tree
// the rank that is read first wins: the lowest, or the first in the reader's own list.
PropertyTree GatherItemProperties(const DataReader& item,
                                  const std::optional<std::set<uint32_t>>& ranks);
PropertySets GatherItemPropertiesByRank(const DataReader& item,
                                        const std::optional<std::set<uint32_t>>& ranks);

}  // namespace VizOdiziv
