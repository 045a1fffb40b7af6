/*
 * Checks that a list may take about as many bytes as its database holds: 300'000 bytes fail
 * against an empty database and pass once a table of that size exists, while 50'000 pass even
 * against the empty one.
 */
#include "archive/storages/ranked/db/list_limit.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace Data {
namespace {

TEST(ListLimit, IsTheSizeOfTheDatabase) {
    const Database database = OpenReadWriteDatabase(u":memory:");
    const auto get_error = [&](uint64_t bytes) {
        return ThrownError([&] {
                   ListLimit limit(database);
                   for (int i = 0; i < 10; ++i) limit.Add(bytes / 10);
               })
            .GetCode();
    };
    EXPECT_EQ(get_error(50'000), 0u) << "it is not worth asking";
    EXPECT_EQ(get_error(300'000), 0x4000Du);
    database.ExecuteStatement("CREATE TABLE {0}.t AS SELECT zeroblob(300000)");
    EXPECT_EQ(get_error(300'000), 0u);
    EXPECT_EQ(get_error(400'000), 0x4000Du);
}

}  // namespace
}  // namespace Data
