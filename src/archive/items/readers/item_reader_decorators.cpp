/*
 * Builds readers that stand before another one and change a side of it: the backup time, the
 * properties, or which children show. Those that concern a whole tree use
 * ChildrenDecoratingItemReader, whose function wraps each child as it is asked for, so nothing is
 * walked in advance. The others change the properties of a single item. Decorators can be stacked,
 * and the outermost has the last word.
 */
#include "archive/items/readers/item_reader_decorators.h"

#include <algorithm>

#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

class BackupTimeItemReaderDecorator final : public ChildrenDecoratingItemReader {
public:
    BackupTimeItemReaderDecorator(std::shared_ptr<ItemReader> reader, int64_t backup_time)
        : ChildrenDecoratingItemReader(std::move(reader),
                                       [backup_time](std::shared_ptr<ItemReader> child) {
                                           // The child gets the same decorator, so the time
                                           // reaches all levels below.
                                           return CreateBackupTimeItemReaderDecorator(
                                               std::move(child), backup_time);
                                       }),
          backup_time_(backup_time) {}

    ItemUid GetUid() const override {
        ItemUid uid = reader_->GetUid();
        uid.BackupTime = backup_time_;
        return uid;
    }

private:
    const int64_t backup_time_;
};

class AttributesOverridingItemReader final : public ItemReaderDelegate {
public:
    AttributesOverridingItemReader(std::shared_ptr<ItemReader> reader, uint32_t rank,
                                   std::shared_ptr<const PropertyTree> overrides)
        : ItemReaderDelegate(std::move(reader)), rank_(rank), overrides_(std::move(overrides)) {}

    std::vector<uint32_t> GetPropertyRanks() const override {
        auto ranks = reader_->GetPropertyRanks();
        // The rank is listed even if the reader has nothing there, in line with HasProperties, but
        // not twice.
        if (std::find(ranks.begin(), ranks.end(), rank_) == ranks.end()) ranks.push_back(rank_);
        return ranks;
    }
    bool HasProperties(uint32_t rank) const override {
        return rank == rank_ || reader_->HasProperties(rank);
    }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        if (rank != rank_) return reader_->ReadProperties(rank, properties);
        // With A=1 and B=2 from the reader and overrides of B=3 and C=4, the result is A=1, B=3
        // and C=4. If the attempt fails, the overrides stand alone and replace whatever the tree
        // held.
        if (!TryReadItemProperties(*reader_, rank, properties)) {
            properties = *overrides_;
            return;
        }
        for (const auto& [name, value] : *overrides_) properties.insert_or_assign(name, value);
    }

private:
    const uint32_t rank_;
    const std::shared_ptr<const PropertyTree> overrides_;
};

class AttributeFilteringItemReader final : public ItemReaderDelegate {
public:
    AttributeFilteringItemReader(std::shared_ptr<ItemReader> reader, std::set<std::string> names)
        : ItemReaderDelegate(std::move(reader)), names_(std::move(names)) {}

    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(rank, properties);
        // The names go from every rank. A rank stays in the list even when nothing is left in it.
        for (const auto& name : names_) properties.erase(name);
    }

private:
    const std::set<std::string> names_;
};

std::shared_ptr<ItemReader> FilterByRanks(std::shared_ptr<ItemReader> reader,
                                          const std::shared_ptr<const std::set<uint32_t>>& ranks) {
    // An item of another rank hides all below it too, whatever the ranks there, since the walk
    // down leads through it.
    if (!ranks->contains(reader->GetRank())) return nullptr;
    return std::make_shared<ChildrenDecoratingItemReader>(
        std::move(reader), [ranks](std::shared_ptr<ItemReader> child) {
            return FilterByRanks(std::move(child), ranks);
        });
}

}  // namespace

std::shared_ptr<ItemReader> ChildrenDecoratingItemReader::GetChild(const ItemUid& name) const {
    auto child = reader_->GetChild(name);
    // The decorator never gets null; FilterByRanks, for one, dereferences the child at once.
    return child ? decorator_(std::move(child)) : nullptr;
}

std::unique_ptr<ItemReaderEnumerator> ChildrenDecoratingItemReader::GetChildren() const {
    // The decorator may give null, as FilterByRanks does for a child of another rank, so the
    // filter has to come after it.
    return MakeFilteringEnumerator(MakeTransformingEnumerator(reader_->GetChildren(), decorator_),
                                   [](const auto& child) { return child != nullptr; });
}

std::shared_ptr<ItemReader> CreateBackupTimeItemReaderDecorator(std::shared_ptr<ItemReader> reader,
                                                                int64_t backup_time) {
    return std::make_shared<BackupTimeItemReaderDecorator>(std::move(reader), backup_time);
}

std::shared_ptr<ItemReader> CreateUidBasedPropertiesItemReaderDecorator(
    std::shared_ptr<ItemReader> reader) {
    // Uid and rank are read before the reader is moved away below. The two properties go into the
    // item's own rank, where they win over stored ones of the same name.
    const ItemUid uid = reader->GetUid();
    const uint32_t rank = reader->GetRank();
    return CreateAttributesOverridingItemReader(
        std::make_shared<ChildrenDecoratingItemReader>(std::move(reader),
                                                       CreateUidBasedPropertiesItemReaderDecorator),
        rank,
        {{"ItemType", uint64_t{uid.ItemType}},
         {"BackupTime", static_cast<uint64_t>(uid.BackupTime)}});
}

std::shared_ptr<ItemReader> CreateAttributesOverridingItemReader(std::shared_ptr<ItemReader> reader,
                                                                 uint32_t rank,
                                                                 PropertyTree overrides) {
    return CreateAttributesOverridingItemReader(
        std::move(reader), rank, std::make_shared<const PropertyTree>(std::move(overrides)));
}

// Takes a shared tree, so that many readers can use one without a copy, as ItemWalk does for the
// items of a list.
std::shared_ptr<ItemReader> CreateAttributesOverridingItemReader(
    std::shared_ptr<ItemReader> reader, uint32_t rank,
    std::shared_ptr<const PropertyTree> overrides) {
    return std::make_shared<AttributesOverridingItemReader>(std::move(reader), rank,
                                                            std::move(overrides));
}

std::shared_ptr<ItemReader> CreateAttributeFilteringItemReader(std::shared_ptr<ItemReader> reader,
                                                               std::set<std::string> names) {
    return std::make_shared<AttributeFilteringItemReader>(std::move(reader), std::move(names));
}

void ApplyRankFilter(std::shared_ptr<ItemReader>& reader,
                     const std::optional<std::set<uint32_t>>& ranks) {
    // No set and an empty set both mean no filter. Otherwise the reader becomes null if its own
    // rank isn't in the set, so the caller has to check it afterwards.
    if (reader && ranks && !ranks->empty())
        reader = FilterByRanks(std::move(reader), std::make_shared<std::set<uint32_t>>(*ranks));
}

}  // namespace VizOdiziv
