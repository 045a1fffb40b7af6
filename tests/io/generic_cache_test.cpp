/*
 * Checks which entry a cache of limited size gives up when Put brings a new key, once by latest
 * use and once by number of uses. KeysOf passes false to Find, so looking at the contents doesn't
 * count as a use and can't change what is dropped next.
 */
#include "io/generic_cache.h"

#include <gtest/gtest.h>

#include <string>

namespace VizOdiziv {
namespace {

template <class Policy>
using Cache = GenericCache<char, std::string, Policy>;

template <class Policy>
std::string KeysOf(Cache<Policy>& cache) {
    std::string keys;
    for (char key = 'a'; key <= 'z'; ++key)
        if (cache.Find(key, false)) keys += key;
    return keys;
}

TEST(GenericCache, DropsTheLeastRecentlyUsed) {
    Cache<LruPolicy> cache(3);
    for (const char key : {'a', 'b', 'c'}) cache.Put(key, "old");
    // This makes 'a' the latest used, while the lookup of 'b' with false leaves it the oldest. So
    // 'd' pushes out 'b', and Put returns the dropped value.
    EXPECT_EQ(*cache.Find('a'), "old");
    cache.Find('b', false);
    EXPECT_EQ(cache.Put('d', "new"), "old");
    EXPECT_EQ(KeysOf(cache), "acd");
    // Put on a present key returns its former value and counts as a use, so 'e' then pushes out
    // 'a' and not 'c'.
    EXPECT_EQ(cache.Put('c', "newer"), "old");
    cache.Put('e', "");
    EXPECT_EQ(KeysOf(cache), "cde");
    EXPECT_EQ(*cache.Find('c'), "newer");

    cache.Erase('d', 'y');
    EXPECT_EQ(KeysOf(cache), "c");
    cache.Clear();
    for (const char key : {'x', 'y', 'z'}) EXPECT_EQ(cache.Put(key, ""), std::nullopt);
    EXPECT_EQ(KeysOf(cache), "xyz");
}

TEST(GenericCache, DropsTheLeastFrequentlyUsed) {
    Cache<LfuPolicy> cache(3);
    cache.Put('a', "", 1);
    cache.Find('a');
    cache.Put('b', "", 1);
    cache.Put('c', "", 1);
    cache.Put('d', "", 3);
    EXPECT_EQ(KeysOf(cache), "acd") << "b and c were used as often, b longer ago";
    cache.Find('c');
    cache.Find('c');
    // By now 'a' has 2 uses, 'c' and 'd' have 3. The new 'e' has just 1 but isn't a candidate
    // itself, so 'a' goes.
    cache.Put('e', "", 1);
    EXPECT_EQ(KeysOf(cache), "cde");
}

TEST(GenericCache, HasNoLimitWithCapacity0) {
    Cache<LruPolicy> cache(0);
    for (char key = 'a'; key <= 'z'; ++key) cache.Put(key, "");
    EXPECT_EQ(KeysOf(cache).size(), 26u);
}

}  // namespace
}  // namespace VizOdiziv
