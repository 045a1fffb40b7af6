/*
 * Pins the binary form in which batches of write operations go to a peer, and how the decoder
 * copes with damaged input. MakeBatch supplies the sample, Encode and Decode take it through a
 * flat record, and the tests compare bytes, defaults or errors. Encode writes for version 17
 * unless a test asks for an older one.
 */
#include "archive/sessions/remote/batch_encoding.h"

#include <gtest/gtest.h>

#include <random>

#include "support/hex.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes Encode(const WriteOperationsBatch& batch, uint8_t version = 17) {
    Serialization::FlatSerializer to(3, version, Serialization::Utf8Strings);
    WriteFields(to, batch);
    return to.TakeResult();
}

WriteOperationsBatch Decode(const Bytes& record) {
    Serialization::FlatDeserializer from(record, Serialization::Utf8Strings);
    WriteOperationsBatch batch;
    ReadFields(from, batch);
    return batch;
}

// Leaves out the first 6 bytes, which precede the fields.
std::string HexOf(const Bytes& record) { return Hex({record.begin() + 6, record.end()}); }

// One of every kind.
WriteOperationsBatch MakeBatch() {
    const std::shared_ptr<Buffer> data = ToBuffer("xy", 2);
    WriteOperationsBatch batch;
    batch.Add(CreateItemOperation{1, 2, 3, {u"a", 4, 5}, true});
    batch.Add(UpdateItemOperation{1, {{6, {{"P", true}}}}, {{u"b"}}, {u"c"}});
    batch.Add(CreateBlobOperation{7, 1, {8, 9}});
    batch.Add(AppendBlobOperation{7, data, 10, AppendBlobOperation::PWrite});
    batch.Add(CloseBlobOperation{7, true});
    batch.Add(AddBlobOperation{11, 1, {12, 13}, data});
    // The blob travels inside the same operation and carries the item's own handle, 14.
    batch.Add(AddItemOperation{14, 1, 15, {u"d"}, {}, AddBlobOperation{14, 14, {16, 17}, data}});
    batch.Add(CloseItemOperation{1, false});
    // Set after the Add calls, so it is 18 whatever they make of it.
    batch.DataSize = 18;
    return batch;
}

// The kinds stand in the order in which MakeBatch adds them, while the operations follow grouped
// by kind: CloseItem is the third group although it was added last. The list of kinds is thus what
// keeps the order across the groups. Numbers are written low byte first, so the size 18 appears as
// 12 followed by seven zero bytes.
TEST(BatchEncoding, WritesBatches) {
    EXPECT_EQ(HexOf(Encode(MakeBatch())),
              "01 A7 08 00 01 03 04 05 07 06 02"  // the kinds
              // CreateItem
              " 00 81 02 01 A3 01 00 81 02"
              " 01 83 01 00 00 00 00 00 00 00 02 83 02 00 00 00 00 00 00 00 03 82 03 00 00 00"
              " 00 81 04 01 AA 01 61 02 82 04 00 00 00 03 84 05 00 00 00 00 00 00 00 05 89 01"
              // UpdateItem: properties, references, removed children
              " 00 81 03 01 A3 01 00 81 02 01 83 01 00 00 00 00 00 00 00"
              " 00 81 02 01 A3 01 00 81 02 01 82 06 00 00 00 00 81 02 01 89 01 00 81 02"
              " 01 A3 01 00 81 02 01 AA 01 50 00 81 02 01 81 01 02 89 01"
              " 00 81 03 01 A3 01 00 81 02"
              " 01 AA 01 62 02 82 00 00 00 00 03 84 00 00 00 00 00 00 00 00"
              " 00 81 04 01 A3 01 02 AA 01 63"
              // CloseItem
              " 00 81 04 01 A3 01 00 81 02 01 83 01 00 00 00 00 00 00 00 02 89 00"
              // AddItem: no properties, a blob
              " 00 81 05 01 A3 01 00 81 02"
              " 01 83 0E 00 00 00 00 00 00 00 02 83 01 00 00 00 00 00 00 00 03 82 0F 00 00 00"
              " 00 81 04 01 AA 01 64 02 82 00 00 00 00 03 84 00 00 00 00 00 00 00 00"
              " 00 81 05 01 A3 00"
              " 00 81 06 01 89 01 00 81 02"
              " 01 83 0E 00 00 00 00 00 00 00 02 83 0E 00 00 00 00 00 00 00"
              " 00 81 03 01 81 10 02 82 11 00 00 00 00 81 04 01 A7 02 78 79"
              // CreateBlob, AppendBlob, CloseBlob, AddBlob
              " 00 81 06 01 A3 01 00 81 02"
              " 01 83 07 00 00 00 00 00 00 00 02 83 01 00 00 00 00 00 00 00"
              " 00 81 03 01 81 08 02 82 09 00 00 00"
              " 00 81 07 01 A3 01 00 81 02 01 83 07 00 00 00 00 00 00 00"
              " 00 81 02 01 A7 02 78 79 03 83 0A 00 00 00 00 00 00 00 04 82 01 00 00 00"
              " 00 81 08 01 A3 01 00 81 02 01 83 07 00 00 00 00 00 00 00 02 89 01"
              " 00 81 09 01 A3 01 00 81 02"
              " 01 83 0B 00 00 00 00 00 00 00 02 83 01 00 00 00 00 00 00 00"
              " 00 81 03 01 81 0C 02 82 0D 00 00 00 00 81 04 01 A7 02 78 79"
              // The size
              " 0A 83 12 00 00 00 00 00 00 00");
}

// A record for version 6 lacks these fields, and decoding leaves them at their defaults. MakeBatch
// sets other values, such as the size 18 or the removed child c, so a field written by mistake
// would show.
TEST(BatchEncoding, LeavesOutWhatOlderPeersDoNotKnow) {
    WriteOperationsBatch batch = Decode(Encode(MakeBatch(), 6));
    EXPECT_EQ(batch.DataSize, 0u);
    EXPECT_FALSE(batch.CreateItems.at(0).Referenced);
    EXPECT_TRUE(batch.UpdateItems.at(0).RemovedChildren.empty());
    EXPECT_EQ(batch.AppendBlobs.at(0).Offset, AppendBlobOperation::kCurrentPosition);
    EXPECT_EQ(batch.AppendBlobs.at(0).Mode, AppendBlobOperation::Write);
}

TEST(BatchEncoding, SurvivesDamage) {
    const Bytes good = Encode(MakeBatch());
    EXPECT_EQ(Encode(Decode(good)), good);

    const auto read = [](const Bytes& record) { return ThrownError([&] { Decode(record); }); };
    // Each shorter beginning, from 0 bytes to one less than the whole, must be refused.
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_TRUE(read({good.begin(), good.begin() + size})) << size;
    // The fixed seed gives the same damage in each run.
    std::minstd_rand random(7);
    for (int i = 0; i < 5000; ++i) {
        // Overwrites one to three bytes. The outcome is left open, as a changed number may still
        // decode: an Error is fine, a crash is not.
        Bytes bad = good;
        for (int flips = 1 + random() % 3; flips > 0; --flips)
            bad[random() % bad.size()] = random();
        read(bad);
    }

    // Missing data is refused while writing, before there is a record to send.
    WriteOperationsBatch without_data = MakeBatch();
    without_data.AddBlobs[0].Data = nullptr;
    EXPECT_EQ(ThrownError([&] { Encode(without_data); }).GetCode(), 0x15E00D0u);
}

}  // namespace
}  // namespace VizOdiziv
