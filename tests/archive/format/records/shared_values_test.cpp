/*
 * Checks a store of byte values that are found by their MD5 digest. Put queues a value unless the
 * store knows it, Serialize writes the queue and empties it, and Deserialize makes written values
 * known again. Find has to work in one thread while another one calls Put.
 */
#include "archive/format/records/shared_values.h"

#include <gtest/gtest.h>

#include <thread>

#include "archive/format/units/output_streams.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using Value = SharedValues::Value;

struct Output final : SimpleOutputStream {
    size_t Write(const void* data, size_t size) override {
        bytes.append(static_cast<const char*>(data), size);
        return size;
    }
    std::string bytes;
};

struct Input final : SimpleInputStream {
    explicit Input(std::string data) : left(std::move(data)) {}
    size_t Read(void* buffer, size_t size) override {
        const size_t count = left.copy(static_cast<char*>(buffer), size);
        left.erase(0, count);
        return count;
    }
    uint64_t Skip(uint64_t) override { return 0; }
    Common::Error GetError() override { return {}; }
    std::string left;
};

TEST(SharedValues, WritesEachNewValueOnce) {
    SharedValues storage;
    storage.Put(Value{});
    EXPECT_EQ(storage.Size(), 2u);  // it is new, too
    const Md5Digest key = storage.Put(Value{'a', 'b'});
    EXPECT_EQ(storage.Put(Value{'a', 'b'}), key);
    storage.Put(Value{'x', 'y', 'z'});
    EXPECT_EQ(storage.Size(), 11u);
    // A length is written in two bytes, which can't express 0x10000. The refused value leaves the
    // queue as it was.
    EXPECT_EQ(ThrownError([&] { storage.Put(Value(0x10000)); }).GetCode(),
              Messages::InvalidApiUsage.code);

    Output output;
    storage.Serialize(output);
    // Each value has its length in front, low byte first: 2 + 4 + 5 = 11 bytes. The size is passed
    // because the literal contains zeros.
    EXPECT_EQ(output.bytes, std::string("\0\0\2\0ab\3\0xyz", 11));
    // Writing empties the queue but not the memory of what was written, so this adds nothing.
    storage.Put(Value{'a', 'b'});
    EXPECT_EQ(storage.Size(), 0u);
    storage.Serialize(output);
    EXPECT_EQ(output.bytes.size(), 11u);

    // The last value is cut.
    SharedValues loaded;
    Input input(output.bytes.substr(0, 10));
    loaded.Deserialize(input);
    ASSERT_TRUE(loaded.Find(key));
    EXPECT_EQ(*loaded.Find(key), (Value{'a', 'b'}));
    EXPECT_FALSE(loaded.Find(ArchiveMd5("xyz", 3)));
    loaded.Put(Value{});
    EXPECT_EQ(loaded.GetSerializedSize(), 8u);
    loaded.Serialize(output);
    EXPECT_EQ(output.bytes.size(), 11u);
}

TEST(SharedValues, FindsValuesWhileOthersAreAdded) {
    SharedValues storage;
    const Md5Digest key = storage.Put(Value{'a'});
    // Declared after the storage, the thread is joined before the storage goes away.
    std::jthread writer([&] {
        // The two bytes of i differ for all 50,000 rounds, so each Put adds a new value and the
        // store keeps growing under the reader.
        for (int i = 0; i < 50'000; ++i) storage.Put(Value{'b', uint8_t(i), uint8_t(i >> 8)});
    });
    int missing = 0;
    for (int i = 0; i < 100'000; ++i) missing += !storage.Find(key);
    EXPECT_EQ(missing, 0);
}

}  // namespace
}  // namespace ArchiveApi
