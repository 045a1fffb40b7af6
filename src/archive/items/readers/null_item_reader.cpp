/*
 * Provides an item reader with rank 0 and an empty uid that leaves everything else to ItemReader's
 * defaults.
 */
#include "archive/items/readers/null_item_reader.h"

namespace VizOdiziv {
namespace {

struct NullItemReader final : ItemReader {
    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return {}; }
};

}  // namespace

std::unique_ptr<ItemReader> CreateNullItemReader() { return std::make_unique<NullItemReader>(); }

}  // namespace VizOdiziv
