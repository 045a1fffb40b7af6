#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

namespace ArchiveApi {

// The links of a session: for each policy, pairs of the linked item and the one that links to it.
using LinkCollector = std::map<uint16_t, std::vector<std::pair<uint64_t, uint64_t>>>;

}  // namespace ArchiveApi
