#pragma once

#include <span>
#include <unordered_map>

#include "archive/format/reading/input_archive.h"

namespace ArchiveApi {

// The links of kind LINK_VERSION: each item has at most one, to an item with a lower id.
class LinkTable {
public:
    LinkTable() = default;
    explicit LinkTable(std::vector<LinkRecord> links);

    const LinkRecord* Find(uint64_t from_id) const;  // null without a link
    // In the order of the items that have them.
    std::span<const LinkRecord* const> FindByTarget(uint64_t to_id) const;

private:
    std::vector<LinkRecord> links_;
    std::vector<const LinkRecord*> by_target_;
};

// The items that link to this one, each followed by those that link to it. Without invalidated
// ones, but what links to them is there. The archive outlives what these functions give.
std::shared_ptr<InputArchiveItemEnumerator> EnumNewerVersions(InputArchive& archive,
                                                              const LinkTable& links, uint64_t id,
                                                              uint64_t largest_id,
                                                              bool skip_invalidated);
// The item that this one links to, the one that that links to, and so on.
std::shared_ptr<InputArchiveItemEnumerator> EnumOlderVersions(InputArchive& archive,
                                                              const LinkTable& links, uint64_t id,
                                                              bool skip_invalidated);

class InputLinkHelper final : public LinkHelper {
public:
    explicit InputLinkHelper(InputArchive& archive) : archive_(archive) {}

    // The item must be open. Throws DataReadError for one that isn't.
    bool PrepareLinkedItem(uint64_t id) override;
    UnitPosition GetItemPosition(uint64_t id) override;

private:
    InputArchive& archive_;
    std::unordered_map<uint64_t, UnitPosition> positions_;
};

}  // namespace ArchiveApi
