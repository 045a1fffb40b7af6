/*
 * Writes slices with hand-made attribute bytes into a real archive in a temporary folder, then
 * reads them back through EnumSlices. Append makes one session with one item per attribute list,
 * and the enumerator returns the slices in the order they were written. The first test checks what
 * each attribute adds to a Slice and what stands there without it; the second checks that
 * attributes that are too short are refused.
 */
#include "archive/format/reading/slice_enumerator.h"

#include <gtest/gtest.h>

#include "archive/format/append_archive.h"
#include "archive/format/messages.h"
#include "archive/format/read_only_archive.h"
#include "support/folder_archive.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using namespace std::string_literals;

// Copies the memory of each value without padding in between, so it suits only plain values; a
// string would give its object instead of its text. Bare integers such as 44 take four bytes.
template <class... Values>
std::string Join(const Values&... values) {
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    return bytes;
}

std::string GetBytes(const Common::String& text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

using Attributes = std::vector<std::pair<uint32_t, std::string>>;

// The two paths are built from folder_, so folder_ has to be declared before them.
class Slices : public testing::Test {
protected:
    // Each call adds one session. The four bytes of non-resident data per item make the data sizes
    // of the sessions differ.
    void Append(const std::vector<Attributes>& slices) {
        AppendArchiveImpl archive(OpenArchiveFile(metadata_), OpenArchiveFile(data_), 0);
        for (const Attributes& attributes : slices) {
            const auto item = archive.CreateSubitem();
            for (const auto& [id, bytes] : attributes)
                item->WriteAttribute(id, ATTRIBUTE_RESIDENT, bytes.data(), bytes.size());
            item->WriteAttribute(2, ATTRIBUTE_NONRESIDENT, "data", 4);
        }
        archive.Save();
    }

    TemporaryFolder folder_;
    const std::filesystem::path metadata_ = folder_.Path() / "metadata",
                                data_ = folder_.Path() / "data";
};

TEST_F(Slices, TellWhatIsKnownOfABackup) {
    Common::Guid guid;
    guid.Generate();
    // The record has 16 + 8 + 1 = 25 bytes; what is joined to it below is its optional tail.
    const std::string record = Join(guid, uint64_t{7}, uint8_t{1});
    Append({{},
            {{0x11, "\3"},
             {0x21, Join(44, 10, 4, uint64_t{1}, uint64_t{2}, uint64_t{3}, uint64_t{5})},
             {0x20, std::string(32, '\1')},
             {0x50, Join(uint64_t{8})},
             {0x60, Join(-60)},
             {0x80, record + Join(2, uint16_t{4}) + GetBytes(u"name")},
             {0x90, GetBytes(u"text") + "x"}}});
    Append({{{0x11, "\4"}, {0x20, Join(3, 5, uint64_t{}, uint64_t{}, uint64_t{})}, {0x80, record}},
            {{0x11, "\2"}, {0x20, "cut"}, {0x80, record + Join(1, uint16_t{4})}}});

    InputArchiveImpl archive(OpenArchiveFile(metadata_), OpenArchiveFile(data_));
    const auto slices = archive.EnumSlices();
    ASSERT_TRUE(slices->Next());
    // This slice has no attributes of its own kind, so its values are the defaults: finished, no
    // time zone, no statistics.
    Slice slice = slices->Current();
    EXPECT_EQ(slice.item_id, 1u);
    EXPECT_EQ(slice.number, 1u);
    EXPECT_EQ(slice.state, SLICE_FINISHED);
    EXPECT_EQ(slice.kind, 1u);
    EXPECT_EQ(slice.time_zone, 0x7FFFFFFF);
    EXPECT_FALSE(IsGuidNotNull(slice.guid));
    EXPECT_FALSE(slice.statistics);

    ASSERT_TRUE(slices->Next());
    slice = slices->Current();
    EXPECT_EQ(slice.item_id, slices->CurrentItem()->GetId());
    EXPECT_EQ(slice.number, 2u);
    const uint64_t old_size = slice.data_sizes.total;
    // Sizes are those of a session, not of a slice: this is the second slice, yet its own size is
    // the whole total.
    EXPECT_EQ(slice.data_sizes.own, old_size);
    EXPECT_EQ(slice.state, SLICE_UNFINISHED);
    EXPECT_EQ(slice.kind, 3u);
    EXPECT_EQ(slice.guid, guid);
    EXPECT_EQ(slice.record_stamp, 7u);
    EXPECT_EQ(slice.stamp, 8u);
    EXPECT_EQ(slice.time_zone, -60);
    EXPECT_EQ(slice.name, u"name");
    // The attribute has 9 bytes; the odd one at the end makes no UTF-16 character and is dropped.
    EXPECT_EQ(slice.text, u"text");
    ASSERT_TRUE(slice.statistics);
    EXPECT_EQ(slice.statistics->GetFileCount(), 6u);
    EXPECT_EQ(slice.statistics->extended_value, 5u);

    ASSERT_TRUE(slices->Next());
    slice = slices->Current();
    EXPECT_EQ(slice.data_sizes.total, old_size + slice.data_sizes.own);
    EXPECT_EQ(slice.state, SLICE_UNKNOWN);
    // A state that the reader does not know is kept as it was stored, and does not count as
    // finished.
    EXPECT_EQ(slice.stored_state, 4u);
    EXPECT_FALSE(slice.IsFinished());
    EXPECT_EQ(slice.guid, guid);
    EXPECT_EQ(slice.name, u"");
    ASSERT_TRUE(slice.statistics);
    EXPECT_EQ(slice.statistics->GetFileCount(), ~uint64_t{1});
    // Only 0x20 is there, and the extended value stays at all bits set.
    EXPECT_EQ(slice.statistics->extended_value, ~uint64_t{0});

    ASSERT_TRUE(slices->Next());
    slice = slices->Current();
    EXPECT_EQ(slice.state, SLICE_PARTIALLY_BROKEN);
    EXPECT_TRUE(slice.IsFinished());
    EXPECT_EQ(slice.data_sizes.total, archive.GetNonresidentDataSize());
    // Raising to a lower version changes nothing.
    archive.RaiseArchiveVersion(0x204);
    EXPECT_EQ(archive.GetArchiveVersion(), 0x205u);
    // The tail starts with 1, not 2, so the length of 4 behind it is not followed and no error
    // arises. Statistics of three bytes are likewise left out.
    EXPECT_EQ(slice.name, u"");
    EXPECT_FALSE(slice.statistics);
    EXPECT_FALSE(slices->Next());
}

// Each attribute is one step too short: no byte of state, 7 of 8 bytes, 3 of 4, and a name of 3
// characters with 4 bytes instead of 6. Current throws, but Next still gets to the following
// slice.
TEST_F(Slices, WithAttributesThatAreCutAreRefused) {
    const std::vector<Attributes> cut = {{{0x11, ""}},
                                         {{0x50, "1234567"}},
                                         {{0x60, "123"}},
                                         {{0x80, std::string(25, '\0') + Join(2, uint16_t{3}, 0)}}};
    Append(cut);
    InputArchiveImpl archive(OpenArchiveFile(metadata_), OpenArchiveFile(data_));
    const auto slices = archive.EnumSlices();
    for (const Attributes& attributes : cut) {
        ASSERT_TRUE(slices->Next());
        EXPECT_EQ(ThrownError([&] { slices->Current(); }).GetCode(),
                  Messages::IncorrectItemEssence.code)
            << attributes[0].first;
    }
}

}  // namespace
}  // namespace ArchiveApi
