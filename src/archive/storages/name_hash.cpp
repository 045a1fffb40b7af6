#include "archive/storages/name_hash.h"

#include "core/common/random.h"

namespace VizOdiziv {

// A polynomial at a random point. Whatever the names, two of them meet at few points.
uint32_t HashName(std::u16string_view name) {
    constexpr uint64_t kPrime = 0xFFFFFFFB;
    static const uint32_t point = [] {
        uint32_t random = 0;
        Common::GetRandomBytes(&random, sizeof random, false);
        return random;
    }();
    uint64_t hash = 1;
    for (const char16_t unit : name) hash = (hash * point + unit) % kPrime;
    return static_cast<uint32_t>(hash);
}

}  // namespace VizOdiziv
