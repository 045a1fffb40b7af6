#include "io/buffer.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

TEST(Buffer, OverBlobIsACopy) {
    std::vector<uint8_t> blob = {1, 2, 3};
    const auto copy = CreateBufferOverBlob(blob);
    blob[0] = 9;
    ASSERT_EQ(copy->GetDataSize(), 3u);
    EXPECT_EQ(copy->GetData()[0], 1);

    blob.clear();  // the vector still has memory
    EXPECT_EQ(GetBlobData(blob), nullptr);
    for (const auto& empty : {CreateBufferOverBlob(blob), CreateEmptyBuffer()}) {
        EXPECT_EQ(empty->GetData(), nullptr);
        EXPECT_EQ(empty->GetDataSize(), 0u);
    }
    EXPECT_NE(CreateUninitializedBuffer(0)->GetData(), nullptr);
    EXPECT_THROW(CreateUninitializedBuffer(UINT64_MAX), std::bad_alloc);
}

TEST(Buffer, RegionShowsTheBytesOfItsSource) {
    const std::shared_ptr<Buffer> source = CreateUninitializedBuffer(10);
    const auto region = CreateBufferRegion(Borrow(*source), 4);
    EXPECT_EQ(source.use_count(), 1);
    EXPECT_EQ(region->GetDataSize(), 4u);
    region->GetData()[3] = 7;
    EXPECT_EQ(source->GetData()[3], 7);

    EXPECT_EQ(CreateBufferRegion(source, 10)->GetData(), source->GetData());
    EXPECT_EQ(CreateBufferRegion(source, 0)->GetData(), nullptr);
    const auto error = ThrownError([&] { CreateBufferRegion(source, 11); });
    EXPECT_EQ(error.GetCode(), 0x15D001Fu);
    EXPECT_EQ(source.use_count(), 1);
}

TEST(Buffer, ShrunkKeepsItsSource) {
    auto buffer = CreateBufferOverBlob({1, 2, 3});
    const auto* const original = buffer.get();
    buffer = ShrinkBuffer(std::move(buffer), 3);
    EXPECT_EQ(buffer.get(), original);
    buffer = ShrinkBuffer(std::move(buffer), 2);
    ASSERT_EQ(buffer->GetDataSize(), 2u);
    EXPECT_EQ(buffer->GetData()[1], 2);
}

}  // namespace
}  // namespace VizOdiziv
