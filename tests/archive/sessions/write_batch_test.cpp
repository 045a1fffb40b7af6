/*
 * Checks how many bytes each operation adds to a batch. One batch takes all the cases in turn, so
 * a size is measured as the growth of DataSize over one Add, and the kind noted last must match
 * the operation's place in its variant.
 */
#include "archive/sessions/write_batch.h"

#include <gtest/gtest.h>

namespace VizOdiziv {
namespace {

TEST(WriteOperationsBatch, CountsWhatOperationsHold) {
    // The path takes 4 * 2 = 8 bytes, the lone 8 in the sizes below.
    const ItemUid uid{u"four"};
    const PropertySets sets{{0,
                             {{"1", uint64_t{5}},
                              {"2", Common::String(u"abc")},
                              {"3", true},
                              {"4", std::vector<uint8_t>(10)},
                              {"5", Common::Guid()},
                              {"6", std::string("abc")}}},
                            {1, {}}};
    // Two sets at 48 bytes each, six names of one letter, then the values in order: 8 for the
    // number, 6 for three UTF-16 characters, 1, 10, 16 and 3. That makes 146.
    const uint64_t sets_size = 2 * 48 + 6 + 8 + 6 + 1 + 10 + 16 + 3;
    const std::shared_ptr<Buffer> data = ToBuffer("12345", 5);
    const struct {
        WriteOperation operation;
        uint64_t size;
    } cases[] = {
        {CreateItemOperation{.Uid = uid}, 80 + 8},
        {UpdateItemOperation{0, sets, {uid}, {u"abc"}}, 104 + sets_size + 48 + 8 + 6},
        {CloseItemOperation(), 16},
        {CreateBlobOperation(), 24},
        {AppendBlobOperation{.Data = data}, 45},
        {CloseBlobOperation(), 16},
        {AddItemOperation{0, 0, 0, uid, sets, {}}, 168 + 48 + 8 + sets_size},
        {AddItemOperation{0, 0, 0, uid, {}, AddBlobOperation{0, 0, {}, data}}, 168 + 48 + 8 + 45},
        {AddBlobOperation{0, 0, {}, data}, 45},
    };
    WriteOperationsBatch batch;
    for (const auto& c : cases) {
        const uint64_t size_before = batch.DataSize;
        batch.Add(c.operation);
        EXPECT_EQ(batch.DataSize - size_before, c.size) << &c - cases;
        EXPECT_EQ(batch.Kinds.back(), WriteOperationKind(c.operation.index()));
    }
}

}  // namespace
}  // namespace VizOdiziv
