/*
 * Stores a set of archive options, applies it to another set, and checks that an empty and a
 * damaged record then leave the padding alone.
 */
#include "archive/format/archive_options.h"

#include <gtest/gtest.h>

namespace ArchiveApi {
namespace {

TEST(ArchiveOptions, AreStoredWithEachSession) {
    ArchiveOptions options;
    options.SetDataPadding(512);
    options.SetSchemaVersion(1);
    options.SetHashBlockSize(0x20000);
    const StoredArchiveOptions stored = StoreArchiveOptions(options);
    EXPECT_EQ(stored.flags, 3u);

    ArchiveOptions read;
    stored.ApplyTo(read);
    EXPECT_EQ(read.GetDataPadding(), 512u);
    EXPECT_EQ(read.GetSchemaVersion(), 1u);
    // The 0x20000 set above does not come back as it was, but as 0x10000.
    EXPECT_EQ(read.GetHashBlockSize(), 0x10000u);
    EXPECT_FALSE(read.IsCompressedHeader());

    StoredArchiveOptions{}.ApplyTo(read);  // says nothing but that the header is packed
    EXPECT_EQ(read.GetDataPadding(), 512u);
    EXPECT_EQ(read.GetSchemaVersion(), 1u);
    EXPECT_TRUE(read.GetSessionFlag());
    EXPECT_TRUE(read.IsCompressedHeader());

    StoredArchiveOptions damaged = stored;
    damaged.data_padding |= 0x80000000;
    // A padding with its top bit set is not taken over.
    damaged.ApplyTo(read);
    EXPECT_EQ(read.GetDataPadding(), 512u);
}

}  // namespace
}  // namespace ArchiveApi
