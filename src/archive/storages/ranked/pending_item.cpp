/*
 * Gathers the properties, blobs and references of an item in memory, and turns them into rows when
 * it is closed. Close spreads the rows over the databases by rank, then enters the new id in the
 * list that the item shares with its parent. The parent's Close makes the links from that list, so
 * children have to be closed first.
 */
#include "archive/storages/ranked/pending_item.h"

#include "archive/storages/ranked/messages.h"
#include "archive/storages/ranked/schema.h"

namespace VizOdiziv {
namespace {

template <class Value>
std::set<uint32_t> GetRanks(const std::map<uint32_t, Value>& by_rank) {
    std::set<uint32_t> ranks;
    for (const auto& [rank, value] : by_rank) ranks.insert(ranks.end(), rank);
    return ranks;
}

}  // namespace

void ItemHeader::AddProperties(uint32_t rank, const PropertyTree& properties) {
    PropertyTree merged = properties;
    PropertyTree& present = properties_[rank];
    // Insertion skips names that are there already, so the new values win: {a=1, b=2} with {a=5}
    // added becomes {a=5, b=2}.
    merged.insert(boost::container::ordered_unique_range, present.begin(), present.end());
    present = std::move(merged);
}

void ItemHeader::AddBlob(const BlockInfo& blob, const BlockRange& range) {
    blobs_[blob.Tag] = {blob.Rank, range};
}

std::shared_ptr<ItemHeader> ItemHeader::CreateChild(uint32_t rank, ItemUid uid) const {
    auto child = std::make_shared<ItemHeader>(rank, std::move(uid), databases_);
    child->written_siblings_ = written_children_;
    return child;
}

void ItemHeader::Close() {
    if (is_written_) return;
    if (uid_.FullPath.empty()) throw Common::Error(Messages::ItemUidInvalid);

    const bool is_backup = !written_siblings_;
    ItemLocation item = {.DatabaseRank = is_backup ? 0 : RegularItemRankMapping(rank_)};
    ItemWritingDatabase& database = databases_->Get(item.DatabaseRank);
    item.ItemId = database.InsertItem(rank_, uid_);
    database.InsertBlobs(item.ItemId, blobs_);
    database.InsertChildReferences(item.ItemId, child_references_);

    // The mappings differ for rank 0 alone: a backup's properties of rank 0 go to database 0,
    // those of an item below it to database 1. Rank 5 leads to database 3 in both.
    const auto map_rank = is_backup ? SessionItemRankMapping : RegularItemRankMapping;
    for (const auto& [rank, properties] : properties_)
        databases_->Get(map_rank(rank))
            .InsertAttributes(item, rank, properties, databases_->GetEncoder());
    database.InsertAttributeRanks(item.ItemId, GetRanks(properties_));

    // A link stands in the child's database, so each group of children goes to its own.
    for (const auto& [rank, children] : *written_children_)
        databases_->Get(rank).InsertChildren(item, children);
    database.InsertChildRanks(item.ItemId, GetRanks(*written_children_));

    if (!is_backup) (*written_siblings_)[item.DatabaseRank].push_back(item.ItemId);
    is_written_ = true;
}

}  // namespace VizOdiziv
