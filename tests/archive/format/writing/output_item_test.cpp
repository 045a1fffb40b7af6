/*
 * Writes items into an archive kept as two files in a temporary folder, commits, opens the files
 * again and reads the items back through the input side. A test adds children to root, lets go of
 * them and calls Commit, which finishes the output and builds streams, input and output anew over
 * the same files. Children are then found by ids that count from 1 in order of creation. Besides
 * contents, the tests look at how data was cut into parts, how far digests reach and how much the
 * data file grew.
 */
#include "archive/format/writing/output_item.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <fstream>

#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/reading/input_facades.h"
#include "archive/format/units/archive_file.h"
#include "archive/format/writing/output_archive.h"
#include "archive/format/writing/output_facades.h"
#include "core/file/posix_file.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

// Data under this id gets digests, which CheckDigests needs; the table in the first test shows
// that id 1 gets none.
constexpr uint32_t kContent = 2;

// A linear congruential generator modulo 2^32; the top byte is taken because the low bits repeat
// after a short period. Equal arguments give equal bytes, so expected content can be built again,
// and the result hardly compresses, so the growth of the data file tells whether content was
// stored twice.
std::string MakeContent(size_t size, uint32_t seed) {
    std::string content(size, '\0');
    for (char& byte : content) byte = char((seed = seed * 1664525 + 1013904223) >> 24);
    return content;
}

void Write(OutputItem& item, const std::string& content, uint32_t id = kContent) {
    item.WriteNonResidentAttribute(id, content.data(), content.size());
}

// Joins the attributes in the order the item lists them. One Read call has to deliver a whole
// attribute, so one longer than 20,000,000 bytes would come back cut.
std::string Read(InputItem& item) {
    std::string content;
    for (const NonresidentAttribute& attribute : item.GetNonresidentAttributes()) {
        const size_t old_size = content.size();
        content.resize(old_size + 20'000'000);
        const auto stream = item.GetNonresidentStream(attribute);
        content.resize(old_size + stream->Read(&content[old_size], 20'000'000));
    }
    return content;
}

// How much of the content has digests, all of which are right.
uint64_t CheckDigests(const std::shared_ptr<InputItem>& item, const std::string& content) {
    // Only the first attribute is checked. Check counts from offset 0 to the first place without a
    // usable digest, so a gap hides the digests behind it; without an attribute the result is 0.
    const auto attributes = InputItemImpl(item).EnumAttributes(ATTRIBUTE_NONRESIDENT);
    return attributes->Next() ? attributes->Check(0, content.data(), content.size()) : 0;
}

using Sizes = std::vector<uint32_t>;
Sizes GetPartSizes(OutputItem& item) {
    Sizes sizes;
    for (const NonresidentPart& part : item.GetNonresidentAttributes().back().parts)
        sizes.push_back(part.size);
    return sizes;
}

// An archive in a folder, which is opened again for each session.
class OutputItemTest : public testing::Test {
protected:
    OutputItemTest() {
        options->SetArchiveVersion(0x205);
        options->SetSchemaVersion(1);
        Reopen();
    }

    // Lets go of output before input, because output was built on *input. A changed
    // data_compression takes effect only here, when the new data stream gets its level.
    void Reopen() {
        output.reset();
        input.reset();
        metadata = Open("metadata");
        data = Open("data");
        data->SetCompressionLevel(data_compression);
        input.emplace(*metadata->GetIFile(), data->GetIFile(), options);
        output.emplace(metadata, data, *input, options, true);
        input->SetOutputInvalidateItemsSupp(&output->GetInvalidateSupp());
        root = output->GetOrCreateItem(ITEM_ID_ROOT, ITEM_ID_ROOT);
    }
    // root is released before Finish, and Reopen gets a new one from the new output.
    void Commit() {
        root.reset();
        output->Finish();
        Reopen();
    }
    // O_CREAT without O_TRUNC makes the file in the first session and keeps its content in later
    // ones.
    std::shared_ptr<Stream> Open(const std::string& name) {
        return OpenReadWriteStream(std::make_unique<Common::posix_file>(
            open((folder.Path() / name).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600), 0));
    }
    std::shared_ptr<InputItem> Find(uint64_t id) { return input->GetRoot()->FindSubitem(id); }
    uint64_t GetDataFileSize() { return file_size(folder.Path() / "data"); }

    // Members are destroyed from last to first: root, output, input, the streams, and at the end
    // the folder with the files.
    const TemporaryFolder folder;
    const std::shared_ptr<ArchiveOptions> options = std::make_shared<ArchiveOptions>();
    std::shared_ptr<Stream> metadata, data;
    uint32_t data_compression = 1;
    std::optional<RiFilesInputArchive> input;
    std::optional<OutputArchive> output;
    std::shared_ptr<OutputItem> root;
};

TEST_F(OutputItemTest, CutsAttributesIntoParts) {
    // Full blocks have 65536 bytes. 200,000 is 3 * 65536 + 3392, and that end becomes a part of
    // its own, while the ends of 8192 and of 19,264 (in 5,000,000) stay in one part with the
    // blocks before them. The size of the pieces must not matter, so 200,000 bytes are also
    // written 777 at a time.
    struct {
        uint32_t id;
        size_t size, piece;
        Sizes parts;
    } cases[] = {
        {kContent, 200'000, 200'000, {3 * 65536, 3392}},  // a short end has no digest
        {kContent, 200'000, 777, {3 * 65536, 3392}},
        {kContent, 65536 + 8192, 100'000, {65536 + 8192}},
        {kContent, 5'000'000, 99'999, {5'000'000}},
        {kContent, 0, 1, {}},
        {1, 200'000, 70'000, {200'000}},  // has no digests
    };
    for (const auto& c : cases) {
        const std::string content = MakeContent(c.size, c.size);
        auto item = root->CreateSubitem();
        // The test for offset 0 lets the empty case write once, so that its attribute exists for
        // GetPartSizes.
        for (size_t offset = 0; offset == 0 || offset < c.size; offset += c.piece)
            Write(*item, content.substr(offset, c.piece), c.id);
        item->FlushNonresident();
        EXPECT_EQ(GetPartSizes(*item), c.parts) << c.size;
    }
    Commit();
    uint64_t id = 0;
    for (const auto& c : cases) {
        const std::string content = MakeContent(c.size, c.size);
        EXPECT_TRUE(Read(*Find(++id)) == content) << id;
        const bool has_digests = c.id == kContent && c.size != 0;
        EXPECT_EQ(CheckDigests(Find(id), content), has_digests ? c.parts[0] : 0) << id;
    }
}

TEST_F(OutputItemTest, StoresOnlyTheBlocksThatAVersionChanged) {
    std::string content = MakeContent(5'000'000, 1);
    Write(*root->CreateSubitem(), content);
    Commit();
    const uint64_t old_size = GetDataFileSize();

    // 1,000,000 / 65536 is 15.26, so the change falls into block 15. That leaves 15 known blocks,
    // the changed one, blocks 16 to 75 as a run of 60, and an end of 19,264 + 8 = 19,272 bytes.
    // Only 65,536 + 19,272 = 84,808 bytes are new, hence the limit of 100,000 below.
    content[1'000'000] ^= 1;
    content += "and more";
    {
        const auto base = Find(1);
        const auto item = root->CreateLinkedSubitem(1, LINK_VERSION);
        Write(*item, content);
        item->FlushNonresident();
        EXPECT_EQ(GetPartSizes(*item), (Sizes{15 * 65536, 65536, 60 * 65536, 19272}));
    }
    Commit();
    EXPECT_LT(GetDataFileSize(), old_size + 100'000);
    EXPECT_TRUE(Read(*Find(2)) == content);
    EXPECT_EQ(CheckDigests(Find(2), content), content.size());
}

TEST_F(OutputItemTest, DigestsBeforeDamageStayUsable) {
    data_compression = 0;  // nothing but the record notices the damage
    // The constructor has already opened the data stream with level 1, so level 0 needs a reopen.
    root.reset();
    Reopen();
    std::string content = MakeContent(1'000'000, 1);
    Write(*root->CreateSubitem(), content);
    Commit();
    content[5 * 65536] ^= 1;
    {
        const auto base = Find(1);
        Write(*root->CreateLinkedSubitem(1, LINK_VERSION), content);
    }
    Commit();
    EXPECT_EQ(CheckDigests(Find(2), content), content.size());

    // The part with the changed block: u8 kind | u32 count | u32 size | digest.
    std::fstream file(folder.Path() / "data", std::ios::in | std::ios::out | std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    const auto digest = ArchiveMd5(&content[5 * 65536], 65536);
    // 1 + 4 + 4 = 9 bytes lie before the digest, so this overwrites the kind byte. Without the
    // flush it could still wait in the stream's buffer while Reopen reads the file.
    file.seekp(bytes.find(std::string(digest.begin(), digest.end())) - 9).put('x').flush();
    root.reset();
    Reopen();
    EXPECT_EQ(CheckDigests(Find(2), content), 5 * 65536u);
}

TEST_F(OutputItemTest, RunsOfKnownBlocksAreOnePart) {
    options->SetDeduplication(true);
    const std::string content = MakeContent(10 * 65536, 2);
    // The halves are swapped: the blocks are all known, but the run breaks where block 9 is
    // followed by block 0, hence two parts of five blocks.
    const std::string mixed = content.substr(5 * 65536) + content.substr(0, 5 * 65536);
    for (int i = 0; i != 2; ++i) {
        Write(*root->CreateSubitem(), content);
        const auto item = root->CreateSubitem();
        Write(*item, mixed);
        item->FlushNonresident();
        EXPECT_EQ(GetPartSizes(*item), (Sizes{5 * 65536, 5 * 65536}));
        const_cast<std::shared_ptr<OutputItem>&>(item).reset();
        Commit();
    }
    // Odd ids hold content, even ones mixed. Both are compared with content, so mixed fails at its
    // first block and gives 0.
    for (const uint64_t id : {1, 2, 3, 4}) {
        EXPECT_TRUE(Read(*Find(id)) == (id % 2 ? content : mixed)) << id;
        EXPECT_EQ(CheckDigests(Find(id), content), id % 2 ? content.size() : 0) << id;
    }
}

// As disk images have, whose every block is one that is known.
TEST_F(OutputItemTest, StoresAnyNumberOfEqualBlocks) {
    options->SetDeduplication(true);
    options->SetHashBlockSize(4096);
    constexpr uint64_t kPieces = 205;
    {
        const auto item = root->CreateSubitem();
        const std::string zeros(1000 * 4096, '\0');
        for (uint64_t i = 0; i != kPieces; ++i) Write(*item, zeros, kContent + i % 2);
    }
    Commit();
    const auto item = Find(1);
    uint64_t count = 0, size = 0;
    for (const NonresidentAttribute& attribute : item->GetNonresidentAttributes())
        for (const NonresidentPart& part : attribute.parts) ++count, size += part.size;
    // One part per block would make 205 * 1000 = 205,000, so some neighbouring blocks must share a
    // part.
    EXPECT_LT(count, 201'000u);  // the record must fit a unit
    EXPECT_EQ(size, kPieces * 1000 * 4096);
}

TEST_F(OutputItemTest, GoesOnAfterAFlushOnlyWhenAsked) {
    const std::string content = MakeContent(400'000, 3);
    {
        const auto item = root->CreateSubitem();
        // 100,000 is 65536 + 34,464, both with digests. The 1000 bytes appended later have none,
        // so CheckDigests ends at 100,000 although more data follows.
        Write(*item, content.substr(0, 100'000));
        item->FlushNonresident();
        for (const uint32_t id : {kContent, kContent + 1})
            EXPECT_EQ(ThrownError([&] { Write(*item, "x", id); }).GetCode(),
                      Messages::InvalidApiUsage.code);
        item->AppendAttribute(kContent, ATTRIBUTE_NONRESIDENT);
        Write(*item, content.substr(100'000, 1000));  // without a digest
        item->FlushNonresident();
        item->AppendAttribute(kContent, ATTRIBUTE_NONRESIDENT);
        Write(*item, content.substr(101'000));

        const auto other = root->CreateSubitem();
        Write(*other, "forgotten", 3);
        Write(*other, "kept", 4);
        Write(*other, "forgotten", 5);
        // Drops what attributes 3 and 5 held. 5 is then begun anew and 4 goes on; in the text
        // expected below, 5 comes before 4 and nothing is left of 3.
        for (const uint32_t id : {3, 5}) other->ResetAttribute(id, ATTRIBUTE_NONRESIDENT);
        Write(*other, ", and new", 5);
        Write(*other, " again", 4);
    }
    Commit();
    EXPECT_TRUE(Read(*Find(1)) == content);
    EXPECT_EQ(CheckDigests(Find(1), content), 100'000u);
    EXPECT_EQ(Read(*Find(2)), ", and newkept again");
}

TEST_F(OutputItemTest, KeyPointsLeadIntoTheData) {
    const std::string content = MakeContent(6'000'000, 4);
    {
        const auto item = root->CreateSubitem();
        // Key points are offered every 100,000 bytes, but 256 KiB are 262,144 bytes, so 100,000
        // and 200,000 are too near to offset 0 and 300,000 is the next one kept.
        for (size_t offset = 0; offset != content.size(); offset += 100'000) {
            item->SetKeyPoint(offset);
            Write(*item, content.substr(offset, 100'000));
        }
        // Far from the beginning, few are enough: the record must fit a unit.
        const auto long_item = root->CreateSubitem();
        for (uint64_t offset = 0; offset != 3'000'000; offset += 300'000) {
            // These offsets are only claimed, as just 65536 bytes are written for each. Steps of
            // 300,000 are enough near the beginning, yet here one of ten is kept: the distance
            // required grows with the offset.
            long_item->SetKeyPoint((uint64_t{1} << 40) + offset);
            Write(*long_item, content.substr(offset, 65536));
        }
        EXPECT_EQ(long_item->GetNonresidentAttributes()[0].key_points.size(), 1u);
    }
    Commit();
    const auto item = Find(1);
    const auto stream = item->GetNonresidentStream(item->GetNonresidentAttributes()[0]);
    std::string piece(100, '\0');
    // 5,999,999 is the last byte, 2,100,000 = 7 * 300,000 can be a key point itself, and for
    // 100,000 only offset 0 is left.
    for (const uint64_t wanted : {5'999'999, 2'100'000, 100'000}) {
        const uint64_t offset = stream->SetStreamToKeyPoint(wanted);
        EXPECT_EQ(offset % 300'000, 0u);  // two are at least 256 KiB apart
        EXPECT_TRUE(offset <= wanted && offset + 2'500'000 > wanted) << offset;
        stream->Read(piece.data(), piece.size());
        EXPECT_EQ(piece, content.substr(offset, 100)) << offset;
    }
}

TEST_F(OutputItemTest, SharesDataWithItsSource) {
    const std::string content = MakeContent(300'000, 5);
    {
        const auto item = root->CreateSubitem();
        Write(*item, content);
        root->CreateSubitem()->DeriveNonresidentAttributes(item->GetId());
    }
    Commit();
    const uint64_t old_size = GetDataFileSize();
    {
        const auto source = Find(2);
        // Item 2 has only derived data itself. Storing the 300,000 bytes again would break the
        // limit of 10,000 below.
        root->CreateSubitem()->DeriveNonresidentAttributes(2);
    }
    Commit();
    EXPECT_LT(GetDataFileSize(), old_size + 10'000);
    for (const uint64_t id : {1, 2, 3}) EXPECT_TRUE(Read(*Find(id)) == content) << id;
}

TEST_F(OutputItemTest, RefusesWhatItCannotStore) {
    const auto item = root->CreateSubitem();
    Write(*item, "x");
    item->SetLink(1, LINK_VERSION);
    const std::string large(0xFFFF, 'x');
    item->WriteResidentAttribute(7, large.data(), large.size());
    // Refused are a second link of the same type, links to the root, a byte beyond the 0xFFFF of a
    // resident attribute, and data derived from the item itself or an unknown id. The checks after
    // the loop show that the refused calls changed nothing.
    const std::function<void()> calls[] = {
        [&] { item->SetLink(2, LINK_VERSION); },
        [&] { item->SetLink(ITEM_ID_ROOT, LINK_PROTOTYPE); },
        [&] { root->CreateLinkedSubitem(ITEM_ID_ROOT, LINK_VERSION); },
        [&] { item->WriteResidentAttribute(7, "x", 1); },
        [&] { item->DeriveNonresidentAttributes(item->GetId()); },
        [&] { root->CreateSubitem()->DeriveNonresidentAttributes(99); },
    };
    for (const auto& call : calls)
        EXPECT_EQ(ThrownError(call).GetCode(), Messages::InvalidApiUsage.code) << &call - calls;
    EXPECT_EQ(item->GetLinks(), (std::map<uint16_t, uint64_t>{{LINK_VERSION, 1}}));
    EXPECT_EQ(item->GetResidentAttributes()[0].data.size(), large.size());

    options->SetQuota(1000);
    const auto other = root->CreateSubitem();
    Write(*other, std::string(3'000'000, 'x'));  // there was nearly nothing before it
    EXPECT_EQ(ThrownError([&] { Write(*other, "x"); }).GetCode(), Messages::QuotaExceeded.code);
}

TEST_F(OutputItemTest, FacadeShowsResidentAttributesAndChildren) {
    constexpr uint32_t kShared = ATTRIBUTE_RESIDENT | DEDUBLICATED_RESIDENT;
    const std::string value(1000, 'v');
    // Takes the base class, so one check serves the item being written and the one read after
    // Commit. A failed ASSERT leaves only this lambda, not the test.
    const auto expect_values = [&](Item& item) {
        const auto attributes = item.EnumAttributes(kShared);
        for (const uint32_t id : {3, 4}) {
            ASSERT_TRUE(attributes->Next());
            std::string read(attributes->Size(), '\0');
            attributes->Read(read.data(), read.size());
            EXPECT_EQ(attributes->GetId(), id);
            EXPECT_EQ(read, value);
        }
        EXPECT_FALSE(attributes->Next());
    };
    {
        OutputItemImpl item(root->CreateSubitem(), root);
        item.WriteAttribute(3, kShared, value.data(), 500);
        item.WriteAttribute(4, ATTRIBUTE_RESIDENT, value.data(), value.size());
        // Appends to the 500 bytes written before, which makes the 1000 that expect_values wants.
        item.WriteAttribute(3, kShared, value.data(), 500);
        expect_values(item);
        EXPECT_EQ(ThrownError([&] { item.EnumAttributes(1); }).GetCode(),
                  Messages::InvalidApiUsage.code);

        const auto child = item.CreateSubitem();
        const auto children = item.EnumSubitems();
        ASSERT_TRUE(children->Next());
        EXPECT_EQ(children->GetItemId(), child->GetId());
        EXPECT_EQ(ThrownError([&] { children->GetItem()->CreateSubitem(); }).GetCode(),
                  Messages::InvalidApiUsage.code);
        EXPECT_EQ(children->GetItem()->GetLinkedItem(), nullptr);
        EXPECT_FALSE(children->Next());
    }
    Commit();
    InputItemImpl item(Find(1));
    expect_values(item);
    const auto version = OutputItemImpl(root, nullptr).CreateLinkedSubitem(1);
    EXPECT_EQ(version->GetLinkedItem()->GetId(), 1u);
}

TEST_F(OutputItemTest, FacadeKeepsTheItemsAboveItOpen) {
    options->SetFlushUnitCount(0);  // records are written whenever an item is closed
    std::shared_ptr<Item> item = std::make_shared<OutputItemImpl>(root->CreateSubitem(), root);
    for (int i = 0; i != 3; ++i) item = item->CreateSubitem();
    // This item closes at once, which with a flush count of 0 writes records while items 1 to 4
    // are held only through the facade of item 4. Data written to item 4 afterwards must still
    // arrive.
    root->CreateSubitem();
    item->WriteAttribute(kContent, ATTRIBUTE_NONRESIDENT, "x", 1);
    item.reset();
    Commit();
    std::shared_ptr<InputItem> read = input->GetRoot();
    for (const uint64_t id : {1, 2, 3, 4}) read = read->FindSubitem(id);
    EXPECT_EQ(Read(*read), "x");
}

TEST_F(OutputItemTest, CopiesTakeOverTheChildrenOfDeletedVersions) {
    {
        const auto slice = root->CreateSubitem();
        Write(*slice->CreateSubitem(), "old");
        Write(*slice->CreateSubitem(), "unchanged");
    }
    Commit();
    {
        // Item 1 has the children 2 and 3, and its version replaces only child 2. The new slice
        // knows child 3 merely through its link to item 1, which is invalidated next.
        const auto old_slice = Find(1);
        const auto old_item = old_slice->FindSubitem(2);
        const auto slice = root->CreateLinkedSubitem(1, LINK_VERSION);
        Write(*slice->CreateLinkedSubitem(2, LINK_VERSION), "new");
    }
    output->GetInvalidateSupp().InvalidateItem(1);
    Commit();
    {
        // Writes new metadata over the same data stream. The block ends before the rename, so this
        // archive is gone when its file replaces the old one.
        OutputArchive consolidated(Open("new"), data, *input, options, false);
        EXPECT_FALSE(consolidated.Consolidate({}));
    }
    rename(folder.Path() / "new", folder.Path() / "metadata");
    Reopen();

    std::string contents;
    // The surviving version now answers to id 1, which the deleted slice had before.
    const auto slice = Find(1);
    for (ChildCursor cursor; slice->MoveToNextChild(cursor);)
        contents += Read(*slice->GetChild(cursor)) + ";";
    EXPECT_EQ(contents, "new;unchanged;");
}

}  // namespace
}  // namespace ArchiveApi
