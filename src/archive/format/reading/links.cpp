/*
 * Finds the versions of an item by links that lead from a newer item to an older one with a lower
 * id. LinkTable sorts the links by both ends, and the enumerators walk it step by step as they are
 * asked, so the table and the archive must outlive them. InputLinkHelper keeps record positions,
 * which have to be prepared before they are asked for.
 */
#include "archive/format/reading/links.h"

#include <algorithm>
#include <functional>

#include "archive/format/reading/files_input_archive.h"

namespace ArchiveApi {
namespace {

// Gives what the function gives, until that is ITEM_ID_MAX.
class ItemEnumeratorOverFunction final : public InputArchiveItemEnumerator {
public:
    ItemEnumeratorOverFunction(InputArchive& archive, std::function<uint64_t()> next)
        : archive_(archive), next_(std::move(next)) {}

    bool MoveNext() override {
        // The function is dropped at its end, so further calls give false without running it
        // again.
        if (next_ && (current_ = next_()) == ITEM_ID_MAX) next_ = nullptr;
        return current_ != ITEM_ID_MAX;
    }
    uint64_t GetCurrentId() override { return current_; }
    std::shared_ptr<InputItem> GetCurrentItem() override { return archive_.FindOpenItem(current_); }

private:
    InputArchive& archive_;
    std::function<uint64_t()> next_;
    uint64_t current_ = ITEM_ID_MAX;
};

bool IsInvalidated(InputArchive& archive, uint64_t id) {
    return archive.GetInvalidateItemsSupp().IsItemInvalidated(id);
}

}  // namespace

LinkTable::LinkTable(std::vector<LinkRecord> links) : links_(std::move(links)) {
    // What leads upwards is damage, and could lead in a circle.
    std::erase_if(links_, [](const LinkRecord& link) { return link.to_id >= link.from_id; });
    // Of several links from one item, the first in the given order stays.
    std::ranges::stable_sort(links_, {}, &LinkRecord::from_id);
    const auto copies = std::ranges::unique(links_, {}, &LinkRecord::from_id);
    links_.erase(copies.begin(), copies.end());

    // Built after the erasing, which would move the links that these pointers lead to. As the
    // links are sorted by source, the stable sort leaves those to one target in ascending order of
    // source.
    by_target_.reserve(links_.size());
    for (const LinkRecord& link : links_) by_target_.push_back(&link);
    std::ranges::stable_sort(by_target_, {}, &LinkRecord::to_id);
}

const LinkRecord* LinkTable::Find(uint64_t from_id) const {
    const auto link = std::ranges::lower_bound(links_, from_id, {}, &LinkRecord::from_id);
    return link != links_.end() && link->from_id == from_id ? &*link : nullptr;
}

std::span<const LinkRecord* const> LinkTable::FindByTarget(uint64_t to_id) const {
    return std::ranges::equal_range(by_target_, to_id, {}, &LinkRecord::to_id);
}

// Goes depth first, with the links still to follow at each level. For 5 to 2, 6 to 2 and 7 to 5,
// the versions newer than 2 come as 5, 7, 6.
std::shared_ptr<InputArchiveItemEnumerator> EnumNewerVersions(InputArchive& archive,
                                                              const LinkTable& links, uint64_t id,
                                                              uint64_t largest_id,
                                                              bool skip_invalidated) {
    std::vector path{links.FindByTarget(id)};
    return std::make_shared<ItemEnumeratorOverFunction>(archive, [=, &archive, &links]() mutable {
        while (!path.empty()) {
            // Sources ascend within a level, so once one is too large, the rest of the level is
            // too.
            if (path.back().empty() || path.back().front()->from_id > largest_id) {
                path.pop_back();
                continue;
            }
            const uint64_t from_id = path.back().front()->from_id;
            path.back() = path.back().subspan(1);
            // Pushed before the test for invalidated items, so that versions built on a skipped
            // one are still found.
            path.push_back(links.FindByTarget(from_id));
            if (!skip_invalidated || !IsInvalidated(archive, from_id)) return from_id;
        }
        return ITEM_ID_MAX;
    });
}

std::shared_ptr<InputArchiveItemEnumerator> EnumOlderVersions(InputArchive& archive,
                                                              const LinkTable& links, uint64_t id,
                                                              bool skip_invalidated) {
    return std::make_shared<ItemEnumeratorOverFunction>(archive, [=, &archive, &links]() mutable {
        // Ends because the table has no links to an equal or higher id, so the id falls with each
        // step.
        while (const LinkRecord* const link = links.Find(id)) {
            id = link->to_id;
            if (!skip_invalidated || !IsInvalidated(archive, id)) return id;
        }
        return ITEM_ID_MAX;
    });
}

bool InputLinkHelper::PrepareLinkedItem(uint64_t id) {
    if (archive_.GetLastItemId() < id) return false;
    positions_[id] = archive_.GetItem(id)->GetRawPosition();
    return true;
}

// An id that was not prepared gives an empty position.
UnitPosition InputLinkHelper::GetItemPosition(uint64_t id) {
    const auto position = positions_.find(id);
    return position != positions_.end() ? position->second : UnitPosition();
}

}  // namespace ArchiveApi
