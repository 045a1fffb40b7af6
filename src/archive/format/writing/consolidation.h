#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>

namespace ArchiveApi {

// What a consolidation has copied so far. Items are known by their old ids, copies by the new ones.
struct Copies {
    // The copy that has the children of this item: its own, or that of a later version, which took
    // them over.
    std::optional<uint64_t> Find(uint64_t id) const {
        for (const auto* ids : {&new_ids, &heirs})
            if (const auto copy = ids->find(id); copy != ids->end()) return copy->second;
        return {};
    }

    std::unordered_map<uint64_t, uint64_t> new_ids, heirs;
};

}  // namespace ArchiveApi
