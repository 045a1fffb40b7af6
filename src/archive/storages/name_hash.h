#pragma once

#include <cstdint>
#include <string_view>

namespace VizOdiziv {

// For searches in folders. Customers name files: with a hash that they know, they could give very
// many the same one, and each search would go through all of these. So it differs in each process.
uint32_t HashName(std::u16string_view name);

}  // namespace VizOdiziv
