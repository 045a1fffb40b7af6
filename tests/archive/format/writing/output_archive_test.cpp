/*
 * Writes small archives into temporary folders and checks what can be read back. An archive is the
 * two files metadata and data. Fill writes a tree of Node and Describe turns it into text; Reader
 * makes the same text from the stored items, so many checks just compare strings. Session joins a
 * Reader with an OutputArchive over the same streams, and Append, Delete and Consolidate are
 * complete steps built on these. Tests address items by ids, which count up in the order of
 * creation, so a change to a tree changes the numbers. Items must be released before a session can
 * finish.
 */
#include "archive/format/writing/output_archive.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <map>

#include "archive/format/maintenance.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/reading/input_facades.h"
#include "archive/format/units/archive_file.h"
#include "core/common/exception.h"
#include "core/file/posix_file.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using std::filesystem::path;

// ---- Items

struct Node {
    // Empty content means that the item gets no data attribute at all, while the name is written
    // even when it is empty.
    std::string name, content;
    std::vector<Node> children;
};
using Nodes = std::vector<Node>;

// The same seed gives the same bytes, which the tests of equal blocks need. The bytes hardly
// compress, so the size of the data file tells how many contents it holds.
std::string MakeContent(size_t size, uint32_t seed) {
    std::string content(size, '\0');
    for (char& byte : content) byte = char((seed = seed * 1664525 + 1013904223) >> 24);
    return content;
}

// An item "first" with one empty child "c" becomes " first( c )". Content appears as a hash below
// 100,000, which keeps the text of a failed check short.
std::string DescribeItem(const std::string& name, const std::string& content,
                         const std::string& children) {
    const std::string hash = std::to_string(std::hash<std::string>()(content) % 100'000);
    return " " + name + (content.empty() ? "" : "=" + hash) +
           (children.empty() ? "" : "(" + children + " )");
}

// Items are simply strung together, so the text of two lists, one after the other, equals that of
// the joined list. The tests add up sessions this way.
std::string Describe(const Nodes& nodes) {
    std::string text;
    for (const Node& node : nodes)
        text += DescribeItem(node.name, node.content, Describe(node.children));
    return text;
}

// Reader::Describe does not look at these kinds. It takes the last resident attribute as the name
// and the last nonresident one as the content.
constexpr uint32_t kName = 7, kContent = 2;

// Ids follow this order: an item first, then each child with all that is below it. A child is
// released before the next one is created, whereas the item itself is returned open and the caller
// has to let go of it.
std::shared_ptr<OutputItem> Fill(std::shared_ptr<OutputItem> item, const Node& node) {
    item->WriteResidentAttribute(kName, node.name.data(), node.name.size());
    if (!node.content.empty())
        item->WriteNonResidentAttribute(kContent, node.content.data(), node.content.size());
    for (const Node& child : node.children) Fill(item->CreateSubitem(), child);
    return item;
}

// ---- Archives: two files in a folder

std::shared_ptr<ArchiveOptions> MakeOptions() {
    auto options = std::make_shared<ArchiveOptions>();
    options->SetArchiveVersion(0x205);
    options->SetSchemaVersion(1);
    return options;
}

// Decides whether OpenStream encrypts a file that is not encrypted yet. The fixture sets it for
// each of its tests; a test without the fixture has to set it too, or the value of an earlier test
// would stay.
bool is_encrypted;

// Creates the file if there is none. A file that is encrypted already is unlocked with the
// password, whatever is_encrypted says, so the same call serves for the first and for later
// openings.
std::shared_ptr<Stream> OpenStream(const path& file) {
    auto stream = OpenReadWriteStream(std::make_unique<Common::posix_file>(
        open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600), 0));
    Crypto::EncryptionParameters parameters;
    parameters.algorithm = 3;
    parameters.pbkdf2Exponent = 4;
    parameters.protectors.push_back({{}, Crypto::SecretText(u"password")});
    if (stream->IsEncrypted()) {
        Crypto::KeyInformation information;
        Crypto::KeyBlob key;
        Common::ThrowIfError(stream->GetKeyInformation(information));
        Common::ThrowIfError(RecoverEncryptionSettings(parameters, information, key));
        Common::ThrowIfError(stream->SetRecoveredKey(key));
    } else if (is_encrypted) {
        Common::ThrowIfError(stream->CreateEncryption(parameters));
    }
    return stream;
}

struct Reader {
    explicit Reader(const path& folder, std::shared_ptr<ArchiveOptions> options = MakeOptions())
        : metadata(OpenStream(folder / "metadata")),
          data(OpenStream(folder / "data")),
          input(*metadata->GetIFile(), data->GetIFile(), std::move(options)) {}

    std::string Describe(InputItem& item) {
        // Sorts the children by id, since the order in which the cursor meets them is not that of
        // creation for certain. Being a multimap, it would show a child that comes twice.
        std::multimap<uint64_t, std::string> texts;
        for (ChildCursor cursor; item.MoveToNextChild(cursor);) {
            if (item.IsChildInvalidated(cursor)) continue;
            const std::shared_ptr<InputItem> child = item.GetChild(cursor);
            // The question mark stays if the item has no resident attribute, which tells a lost
            // name from an empty one.
            std::string name = "?", content;
            for (const ResidentAttribute& attribute : child->GetResidentAttributes())
                name.assign(attribute.data.begin(), attribute.data.end());
            for (const NonresidentAttribute& attribute : child->GetNonresidentAttributes()) {
                // One read into 8 MiB has to take the whole content, then the string shrinks to
                // what was read. The largest content here has 3 MiB; one above 8 MiB would be cut.
                content.resize(1 << 23);
                const auto stream = child->GetNonresidentStream(attribute);
                content.resize(stream->Read(content.data(), content.size()));
            }
            texts.emplace(child->GetId(), DescribeItem(name, content, Describe(*child)));
        }
        std::string text;
        for (const auto& [id, child] : texts) text += child;
        // An item without children of its own has those of the version before.
        const auto version = text.empty() ? item.GetLinkedItem(LINK_VERSION) : nullptr;
        return version ? Describe(*version) : text;
    }
    std::string Describe() { return Describe(*input.GetItem(ITEM_ID_ROOT, ITEM_ID_MAX, {})); }

    // The streams stand before input because it is constructed from their files, and members are
    // destroyed in reverse order.
    std::shared_ptr<Stream> metadata, data;
    RiFilesInputArchive input;
};

std::string Read(const path& folder) { return Reader(folder).Describe(); }

// Reads the archive as it was and writes behind it. The reader part is constructed first and
// destroyed last, as output refers to its streams and to input. The options are shared, so
// changing them during the session reaches both.
struct Session : Reader {
    explicit Session(const path& folder, std::shared_ptr<ArchiveOptions> options = MakeOptions())
        : Reader(folder, options), output(metadata, data, input, options, true) {
        input.SetOutputInvalidateItemsSupp(&output.GetInvalidateSupp());
        input.CheckLastSession(true);
        root = output.GetOrCreateItem(ITEM_ID_ROOT, ITEM_ID_ROOT);
    }
    // This body runs before output is destroyed, while input lives on as a member of the base.
    // Without it, input would hold a pointer to a part of output that is gone.
    ~Session() { input.SetOutputInvalidateItemsSupp(nullptr); }

    // The item is released when this returns, so its record can be written. Use CreateSubitem and
    // Fill where it has to stay open for more children.
    uint64_t Add(const Node& node) { return Fill(root->CreateSubitem(), node)->GetId(); }
    // A new version of the item to which these ids lead from the root.
    std::shared_ptr<OutputItem> AddVersion(OutputItem& parent, const std::vector<uint64_t>& path,
                                           const Node& node) {
        // The path {1, 2} opens item 1 below the root and item 2 in it, and the new item is linked
        // to 2. The vector holds them open until the link is made. The path must not be empty and
        // must lead to items that exist.
        std::vector items{input.GetRoot()};  // which must be open
        for (const uint64_t id : path) items.push_back(items.back()->FindSubitem(id));
        return Fill(parent.CreateLinkedSubitem(path.back(), LINK_VERSION), node);
    }
    void Finish() {
        // The root is an open item too, and Finish throws InvalidApiUsage while items are open.
        // Those that a test holds itself must be released before this call.
        root.reset();
        output.Finish();
    }

    OutputArchive output;
    std::shared_ptr<OutputItem> root;
};

void Append(const path& folder, const Nodes& slices) {
    Session session(folder);
    for (const Node& slice : slices) session.Add(slice);
    session.Finish();
}

// ---- Tests, over plain and over encrypted files

class OutputArchiveTest : public testing::TestWithParam<bool> {
protected:
    OutputArchiveTest() { is_encrypted = GetParam(); }
    const TemporaryFolder folder;
};
INSTANTIATE_TEST_SUITE_P(PlainAndEncrypted, OutputArchiveTest, testing::Bool());

// As the first session of an archive this gets the ids 1 for first, 2 for folder, 3 for a, 4 for b
// and 5 for c. Later sessions start at 6.
const Nodes kFirst{{"first",
                    "",
                    {{"folder", "", {{"a", MakeContent(1000, 1), {}}, {"b", "x", {}}}},
                     {"c", MakeContent(300'000, 2), {}}}}};
const Nodes kLast{{"last", "", {{"d", MakeContent(400'000, 3), {}}, {"e", "", {}}}}};

TEST_P(OutputArchiveTest, AppendsSessionsThatReadBack) {
    Append(folder.Path(), kFirst);
    EXPECT_EQ(Read(folder.Path()), Describe(kFirst));

    // The records are written in several pieces.
    Nodes many{{"second", "", {}}};
    // Every thousandth item has data, 30 of them with 1 to 29,001 bytes; the others have just a
    // name.
    for (int i = 0; i != 30'000; ++i)
        many[0].children.push_back(
            {"item " + std::to_string(i), i % 1000 ? "" : MakeContent(i + 1, i), {}});
    Append(folder.Path(), many);
    EXPECT_EQ(Read(folder.Path()), Describe(kFirst) + Describe(many));

    Reader reader(folder.Path());
    EXPECT_EQ(reader.input.GetPreloadSessionResult(), SF_FINISHED);
    // Five items of kFirst, then "second" and its 30,000 children.
    EXPECT_EQ(reader.input.GetLastItemId(), 5 + 30'001u);
}

TEST(OutputArchive, TellsTheTimeZoneOfASession) {
    // This test does not use the fixture, and it reads the metadata at a fixed place.
    is_encrypted = false;
    const TemporaryFolder folder;
    const char* const zone = std::getenv("TZ");
    // A copy, because setenv may invalidate what getenv returned. The pointer is still good for
    // telling an unset variable from an empty one.
    const std::string previous = zone ? zone : "";
    setenv("TZ", "ABC-1", 1);  // an hour ahead of UTC
    tzset();
    Append(folder.Path(), kFirst);
    // Restored before the checks, so that a failure here leaves the zone of the process as it was
    // for other tests.
    zone ? setenv("TZ", previous.c_str(), 1) : unsetenv("TZ");
    tzset();

    constexpr uint32_t kOffset = 4 + 22 + 12;  // behind a word, the record 66 and half of another
    const Reader reader(folder.Path());
    InputStreamManager units(*reader.metadata->GetIFile(), true, 1 << 20);
    int16_t bias = 0;
    units.ReadAt({0, kOffset}, &bias, sizeof bias);
    // The sign is that of UTC minus local time: an hour ahead of UTC gives -60 minutes.
    EXPECT_EQ(bias, -60);
}

// Each piece of records is written as soon as an item has data.
std::shared_ptr<ArchiveOptions> MakeHastyOptions() {
    auto options = MakeOptions();
    options->SetFlushUnitCount(1);
    return options;
}

TEST_P(OutputArchiveTest, GoesOnBehindASessionThatWasCutAnywhere) {
    const TemporaryFolder copy;
    Append(folder.Path(), kFirst);
    const uint64_t first_size = file_size(folder.Path() / "metadata");
    const Nodes second{{"second",
                        "",
                        {{"f", MakeContent(300'000, 4), {}},
                         {"g", "", {{"h", MakeContent(300'000, 5), {}}, {"i", "y", {}}}}}}};
    {
        // With these options the second session writes its metadata in several pieces, so that
        // cuts fall between and within them.
        Session session(folder.Path(), MakeHastyOptions());
        session.Add(second[0]);
        session.Finish();
    }
    const uint64_t size = file_size(folder.Path() / "metadata");

    const auto append_to_copy = [&](uint64_t cut, bool is_zeroed) {
        constexpr auto kReplace = std::filesystem::copy_options::overwrite_existing;
        // Each round starts from the whole files again, because the session appended below changes
        // the copies.
        for (const char* file : {"metadata", "data"})
            copy_file(folder.Path() / file, copy.Path() / file, kReplace);
        resize_file(copy.Path() / "metadata", cut);
        // Growing the file again fills it with zeros up to its old size, as if space had been
        // allocated but not written. In an encrypted file the zeros stand in place of encrypted
        // bytes.
        if (is_zeroed) resize_file(copy.Path() / "metadata", size);
        Append(copy.Path(), kLast);
        return Read(copy.Path());
    };
    // The step is odd, so the cuts fall on changing alignments. The data file stays whole.
    for (uint64_t cut = first_size; cut < size; cut += 173) {
        for (const bool is_zeroed : {false, true}) {
            const std::string text = append_to_copy(cut, is_zeroed);
            // How much of the second session survives depends on the cut, so only both ends of the
            // text are checked. With nothing cut, the check behind the loop expects all three.
            EXPECT_TRUE(text.starts_with(Describe(kFirst))) << cut << text;
            EXPECT_TRUE(text.ends_with(Describe(kLast))) << cut << text;
        }
    }
    EXPECT_EQ(append_to_copy(size, false), Describe(kFirst) + Describe(second) + Describe(kLast));
}

TEST_P(OutputArchiveTest, KeepsWhatASessionWithoutAnEndHasWritten) {
    Append(folder.Path(), kFirst);
    for (int i = 0; i != 2; ++i) {  // the second one ends the first
        Session session(folder.Path(), MakeHastyOptions());
        // This must have no effect, as neither session finishes: kFirst is still expected in the
        // end.
        session.output.GetInvalidateSupp().InvalidateItem(1);
        const auto slice = Fill(session.root->CreateSubitem(), {"second", "", {}});
        const auto parent = Fill(slice->CreateSubitem(), {"folder", "", {}});
        // The data of a later file causes the records of the earlier ones to be written. So x and
        // y survive, and the last one, which nothing follows, does not. The first letter of the
        // name is the seed, which the expected tree below repeats.
        for (const char* name : {"x", "y", "not written yet"})
            Fill(parent->CreateSubitem(), {name, MakeContent(300'000, *name), {}});
        // Finish refuses because slice and parent are still open here. That leaves the session
        // without an end.
        EXPECT_EQ(ThrownError([&] { session.Finish(); }).GetCode(), Messages::InvalidApiUsage.code);
    }
    Append(folder.Path(), kLast);
    const Node second{
        "second",
        "",
        {{"folder",
          "",
          {{"x", MakeContent(300'000, 'x'), {}}, {"y", MakeContent(300'000, 'y'), {}}}}}};
    EXPECT_EQ(Read(folder.Path()), Describe(kFirst) + Describe({second, second}) + Describe(kLast));
}

TEST_P(OutputArchiveTest, OpenFoldersTakeLittleSpace) {
    constexpr int kFolders = 3000;
    const auto options = MakeOptions();
    const uint32_t usual_count = options->GetFlushUnitCount();
    // First each folder lies in the one before, 3000 levels deep; then all of them lie side by
    // side in one slice, with names of 1000 characters. Both rounds go to the same archive.
    for (const bool is_deep : {true, false}) {
        const std::string name(is_deep ? 0 : 1000, '-');  // together they are large
        // In the first round the file does not exist yet, and file_size would throw.
        const uint64_t old_size = is_deep ? 0 : file_size(folder.Path() / "metadata");
        {
            Session session(folder.Path(), options);
            // Holds all folders open in the order of creation. Taking them from the back at the
            // end releases each one before the folder it lies in.
            std::vector folders{session.root->CreateSubitem()};
            for (int i = 0; i < kFolders; ++i) {
                // The reference may dangle once push_back has moved the elements. It is used just
                // for the argument, which is evaluated before that; the next line asks for back()
                // again.
                auto& parent = is_deep ? folders.back() : folders.front();
                folders.push_back(Fill(parent->CreateSubitem(), {name, {}, {}}));
                Fill(folders.back()->CreateSubitem(), {"f", {}, {}});
            }
            // The session shares these options, so the lower count applies to the check that
            // follows. The usual count returns before the folders are released.
            options->SetFlushUnitCount(0);
            session.output.CheckIntermediateFlush();  // while all folders are open
            options->SetFlushUnitCount(usual_count);
            while (!folders.empty()) folders.pop_back();
            session.Finish();
        }
        // No other name contains an f: the folders have empty names or hyphens, and the slice
        // without a name shows as a question mark. The second round counts the files of the first
        // one again.
        EXPECT_EQ(std::ranges::count(Read(folder.Path()), 'f'), kFolders * (is_deep ? 1 : 2));
        // For the folders side by side this leaves about 66 bytes each, although their names alone
        // have 1000.
        EXPECT_LT(file_size(folder.Path() / "metadata") - old_size,
                  is_deep ? 2'000'000u : 200'000u);
    }
}

TEST_P(OutputArchiveTest, TakesNothingFromItemsThatHaveLostTheirData) {
    Append(folder.Path(), {{"first", "", {}}});
    {
        Session session(folder.Path(), MakeHastyOptions());
        // This is item 2, its folder 3 and x 4, which are the ids looked up below. The session
        // gets no Finish.
        const auto slice = Fill(session.root->CreateSubitem(), {"second", "", {}});
        const auto parent = Fill(slice->CreateSubitem(), {"folder", "", {}});
        for (const char* name : {"x", "not written yet"})
            Fill(parent->CreateSubitem(), {name, MakeContent(300'000, *name), {}});
    }
    // The record of x is in the metadata, but of its 300,000 bytes at most the first 100,000 are
    // left. Taking over such an attribute would make a new item that cannot be read.
    resize_file(folder.Path() / "data", 100'000);
    Session session(folder.Path());
    session.output.StartMetadata();
    const auto item = session.root->CreateSubitem();
    const auto lost = session.input.GetRoot()->FindSubitem(2)->FindSubitem(3)->FindSubitem(4);
    EXPECT_EQ(ThrownError([&] { item->DeriveNonresidentAttributes(lost->GetId()); }).GetCode(),
              Messages::InvalidApiUsage.code);
}

TEST_P(OutputArchiveTest, KeepsBlocksOfASessionWithoutAnEndThatItUsesAgain) {
    const auto options = MakeHastyOptions();
    options->SetDeduplication(true);
    options->SetOperationValue(kFreeUnusedData);
    const Node slice{
        "slice", "", {{"x", MakeContent(1 << 20, 1), {}}, {"y", MakeContent(1 << 20, 2), {}}}};
    {
        // Declared before the session, so it is destroyed after it.
        std::shared_ptr<OutputItem> open_slice;  // until the end: it gets no record
        Session session(folder.Path(), options);
        open_slice = session.root->CreateSubitem();
        for (const Node& item : slice.children) Fill(open_slice->CreateSubitem(), item);
    }
    const uint64_t old_size = file_size(folder.Path() / "data");
    Session session(folder.Path(), options);
    session.Add(slice);
    session.Finish();
    // The slice has 2 MiB of data and the file may grow by less than 1.5 MiB, so at least one of
    // the two contents must come from the session without an end. Freeing unused data must then
    // leave those blocks alone, which the reading below confirms.
    EXPECT_LT(file_size(folder.Path() / "data"), old_size + (3 << 19));  // one was finished
    EXPECT_EQ(Read(folder.Path()), Describe({slice}));
}

TEST_P(OutputArchiveTest, DeclaresItemsInvalid) {
    Append(folder.Path(), kFirst);
    constexpr uint64_t kMany = 500'000;  // more than one record takes
    {
        Session session(folder.Path());
        session.Add(kLast[0]);
        // The ids start far above those in use, so kLast, with ids from 6 on, is not hit. Item 1
        // follows after the larger ones, so the ids do not arrive in ascending order.
        for (uint64_t id = 1000; id != kMany; ++id)
            session.output.GetInvalidateSupp().InvalidateItem(id);
        session.output.GetInvalidateSupp().InvalidateItem(1);
        session.Finish();
    }
    Reader reader(folder.Path());
    EXPECT_EQ(reader.Describe(), Describe(kLast));
    InvalidateItemsSupp& invalidation = reader.input.GetInvalidateItemsSupp();
    // The first, a middle and the last id show that no part of the long list was lost, and kMany
    // itself that it does not reach too far.
    for (const uint64_t id : {uint64_t{1000}, kMany / 2, kMany - 1})
        EXPECT_TRUE(invalidation.IsItemInvalidated(id)) << id;
    EXPECT_FALSE(invalidation.IsItemInvalidated(kMany));
}

TEST_P(OutputArchiveTest, LinksItemsOfThisSessionAndOfEarlierOnes) {
    Append(folder.Path(), kFirst);
    uint64_t old_version = 0, twin = 0;
    {
        Session session(folder.Path());
        const auto slice = session.root->CreateSubitem();
        const auto original = Fill(slice->CreateSubitem(), {"original", "", {}});
        session.output.MemorizeItem(original->GetId());
        // Held open for the link in the next line, just as AddVersion holds the items on its path.
        const auto earlier = session.input.GetItem(ITEM_ID_ROOT, ITEM_ID_MAX, {})->FindSubitem(1);
        old_version = Fill(slice->CreateLinkedSubitem(1, LINK_VERSION), {"new", "", {}})->GetId();
        twin = Fill(slice->CreateLinkedSubitem(original->GetId(), LINK_PROTOTYPE), {"twin", "", {}})
                   ->GetId();
        // The item is still open and has no record yet, hence no position. A link to it within the
        // same session has to work all the same.
        EXPECT_FALSE(session.output.GetMemorizedItemPosition(original->GetId()).IsValid());
        const_cast<std::shared_ptr<OutputItem>&>(original).reset();
        const_cast<std::shared_ptr<OutputItem>&>(slice).reset();
        session.Finish();
    }
    Reader reader(folder.Path());
    const auto get_linked_name = [&](uint64_t id, uint16_t kind) {
        // The slice of the last session is the last child of the root, and both linked items were
        // created in it.
        const auto slice = reader.input.GetItem(ITEM_ID_ROOT, ITEM_ID_MAX, {})->GetLastChild();
        const auto linked = slice->FindSubitem(id)->GetLinkedItem(kind);
        const auto& name = linked->GetResidentAttributes().at(0).data;
        return std::string(name.begin(), name.end());
    };
    EXPECT_EQ(get_linked_name(old_version, LINK_VERSION), "first");
    EXPECT_EQ(get_linked_name(twin, LINK_PROTOTYPE), "original");
}

TEST_P(OutputArchiveTest, StoresEqualBlocksOnce) {
    const auto options = MakeOptions();
    options->SetDeduplication(true);
    // Returns by how much the data file has grown, which shows whether the content was stored
    // again. Each session adds one item, so the slices "1" and "2" have the ids 1 and 2.
    const auto append = [&](const Node& slice, uint64_t deleted_slice) {
        const uint64_t old_size = file_size(folder.Path() / "data");
        Session session(folder.Path(), options);
        if (deleted_slice) session.output.GetInvalidateSupp().InvalidateItem(deleted_slice);
        session.Add(slice);
        session.Finish();
        return file_size(folder.Path() / "data") - old_size;
    };
    const std::string content = MakeContent(1 << 20, 7);
    // Just creates the file, because the first call of append asks for its size.
    OpenStream(folder.Path() / "data");
    EXPECT_GT(append({"1", content, {}}, 0), 1u << 20);
    EXPECT_LT(append({"2", content, {}}, 0), 1u << 16);
    EXPECT_LT(append({"3", "", {}}, 1), 1u << 16);
    // From here on both slices with the content are deleted. After the step before, slice 2 still
    // had it.
    EXPECT_LT(append({"4", "", {}}, 2), 1u << 16);
    // Their data may be gone.
    EXPECT_GT(append({"5", content, {}}, 0), 1u << 20);
    EXPECT_EQ(Read(folder.Path()), Describe({{"3", "", {}}, {"4", "", {}}, {"5", content, {}}}));
}

// Counts the space that is allocated, in units of 512 bytes. Space freed inside a file lowers
// this, while file_size may stay the same.
uint64_t GetUsedSpace(const path& file) {
    struct stat status {};
    stat(file.c_str(), &status);
    return status.st_blocks * 512;
}

// The new metadata does not take the place of the old one yet.
void PrepareConsolidation(const path& folder, uint32_t operation_value) {
    // Stays empty unless data is freed, and Consolidate is told so. The two streams opened for
    // freeing are closed at the end of that statement, before the reader opens the files.
    std::optional<uint64_t> used_size;
    if (operation_value == kFreeUnusedData)
        used_size = FreeUnusedData(*OpenStream(folder / "metadata"), *OpenStream(folder / "data"));
    const auto options = MakeOptions();
    Reader reader(folder, options);
    // The new metadata goes to a file of its own, while the data file is shared with the reader
    // and stays in place.
    OutputArchive output(OpenStream(folder / "new"), reader.data, reader.input, options, false);
    Common::ThrowIfError(output.Consolidate(used_size));
}

void Consolidate(const path& folder, uint32_t operation_value) {
    // All streams are closed when this returns. The rename then puts the new metadata in place of
    // the old in one step.
    PrepareConsolidation(folder, operation_value);
    rename(folder / "new", folder / "metadata");
}

void Delete(const path& folder, const std::vector<uint64_t>& ids, uint32_t operation_value = 0) {
    const auto options = MakeOptions();
    options->SetOperationValue(operation_value);
    // The session adds no items; it is there to record what is deleted.
    Session session(folder, options);
    for (const uint64_t id : ids) session.output.GetInvalidateSupp().InvalidateItem(id);
    session.Finish();
}

TEST_P(OutputArchiveTest, ConsolidatesWhatIsLeftAndFreesTheRest) {
    Nodes slices;
    for (int i = 0; i != 5; ++i)
        slices.push_back({"slice " + std::to_string(i),
                          "",
                          {{"x", MakeContent(1 << 20, i), {}}, {"y", "z", {}}}});
    Append(folder.Path(), slices);
    const uint64_t old_space = GetUsedSpace(folder.Path() / "data");
    // Each slice takes three ids, so they begin at 1, 4, 7, 10 and 13. These two are "slice 1" and
    // "slice 3".
    Delete(folder.Path(), {4, 10});  // with all that is below
    // The higher index goes first, as erasing moves those behind it.
    slices.erase(slices.begin() + 3);
    slices.erase(slices.begin() + 1);

    Consolidate(folder.Path(), kFreeUnusedData);
    // Two contents of 1 MiB are gone. At least 1.5 MiB must come free, which leaves some room for
    // blocks that are only partly unused.
    EXPECT_LT(GetUsedSpace(folder.Path() / "data"), old_space - (3 << 19));
    EXPECT_EQ(Read(folder.Path()), Describe(slices));
    // Three slices of three items are left and are numbered anew; before, the ids went up to 15.
    EXPECT_EQ(Reader(folder.Path()).input.GetLastItemId(), 9u);

    Append(folder.Path(), kLast);
    EXPECT_EQ(Read(folder.Path()), Describe(slices) + Describe(kLast));
}

// A session writes only values that are new, and an empty one can be the only one.
TEST_P(OutputArchiveTest, KeepsValuesThatItemsShare) {
    std::string all;
    // The third and the fourth session repeat values that earlier ones have stored. If a value got
    // lost, the reader would show a question mark instead of the name.
    for (const std::string name : {"", "x", "", "x"}) {
        Session session(folder.Path());
        session.root->CreateSubitem()->WriteResidentAttribute(kName | DEDUBLICATED_RESIDENT,
                                                              name.data(), name.size());
        session.Finish();
        all += " " + name;
    }
    EXPECT_EQ(Read(folder.Path()), all);
    Consolidate(folder.Path(), 0);
    EXPECT_EQ(Read(folder.Path()), all);
}

TEST_P(OutputArchiveTest, ConsolidationKeepsWhatLaterVersionsTakeFromDeletedSlices) {
    Append(folder.Path(),
           {{"one", "", {{"a", "1", {}}, {"b", "2", {}}, {"c", "", {{"d", "4", {}}}}}}});
    {
        Session session(folder.Path());
        auto slice = session.AddVersion(*session.root, {1}, {"two", "", {}});
        // The ids of the first slice are 2 for a, 3 for b, 4 for c and 5 for d. So a gets one new
        // version and c gets two, while b gets none.
        session.AddVersion(*slice, {1, 2}, {"a2", "3", {}});
        for (const char* name : {"c2", "c3"}) session.AddVersion(*slice, {1, 4}, {name, "", {}});
        slice.reset();
        session.Finish();
    }
    Delete(folder.Path(), {1});
    Consolidate(folder.Path(), 0);
    // The item b comes into the later slice although that has children of its own, and both
    // versions of c have d. The reader sorts by id, so b stands last because its id is no longer
    // the low one it had.
    EXPECT_EQ(Read(folder.Path()), Describe({{"two",
                                              "",
                                              {{"a2", "3", {}},
                                               {"c2", "", {{"d", "4", {}}}},
                                               {"c3", "", {{"d", "4", {}}}},
                                               {"b", "2", {}}}}}));
}

TEST_P(OutputArchiveTest, ConsolidationKeepsTheChildrenOfFolders) {
    // What later slices have: versions of items of the first one, whose children stay there.
    using Versions = std::vector<std::vector<uint64_t>>;
    // In the archive below, item 1 is the slice, 2 is "outer" and 3 is "inner" with the file in
    // it.
    const std::vector<uint64_t> outer{1, 2}, inner{1, 2, 3};
    const std::vector<Versions> cases[] = {
        {{outer}, {}, {outer, inner}},
        {{}, {outer}, {inner}},  // the next slice does without them
        {{inner, outer}, {}, {inner}},
        std::vector<Versions>(30, {outer}),  // too many for copies of all
    };
    for (const auto& slices : cases) {
        SCOPED_TRACE(&slices - cases);
        const TemporaryFolder archive;
        Nodes children{{"inner", "", {{"file", "content", {}}}}};
        // The first child stays and 199 empty ones join it, so that copying the children of
        // "outer" has a noticeable cost.
        children.resize(200, {"empty", "", {}});
        Append(archive.Path(), {{"first", "", {{"outer", "", children}}}});
        for (const Versions& versions : slices) {
            Session session(archive.Path());
            auto slice = Fill(session.root->CreateSubitem(), {"slice", "", {{"own", "", {}}}});
            // The versions get no children of their own. What they show comes from the first
            // slice, which is the first to be deleted below.
            for (const auto& path : versions) session.AddVersion(*slice, path, {"version", "", {}});
            slice.reset();
            session.Finish();
        }
        for (int i = 0; i != 3; ++i) {
            // The id is asked for in each round, since a consolidation can number the items anew.
            // The text taken after the deletion is what the consolidation must preserve.
            Delete(archive.Path(), {Reader(archive.Path()).input.GetNextSliceId(0)});
            const std::string before = Read(archive.Path());
            Consolidate(archive.Path(), kFreeUnusedData);
            EXPECT_EQ(Read(archive.Path()), before) << i;
        }
    }
}

// Its space is free before the new metadata takes the place of the old, and it may not come to
// that.
TEST_P(OutputArchiveTest, UsesNothingThatAConsolidationHasLeftOut) {
    const Node file{"x", MakeContent(1 << 20, 1), {}};
    // The ids are 1 for the slice, 2 for the folder and 3 for the file.
    for (const uint64_t deleted : {1, 2}) {  // the slice, and a folder in it
        SCOPED_TRACE(deleted);
        const TemporaryFolder archive;
        Append(archive.Path(), {{"old", "", {{"folder", "", {file}}}}});
        Delete(archive.Path(), {deleted});
        // The data is freed, but the old metadata stays in use, so its records still lead to the
        // file.
        PrepareConsolidation(archive.Path(), kFreeUnusedData);

        const auto options = MakeOptions();
        options->SetDeduplication(true);
        Session session(archive.Path(), options);
        auto slice = Fill(session.root->CreateSubitem(), {"new", "", {}});
        // Deduplication must not find the freed blocks and has to store this content anew. The
        // version in the next line is allowed, because it brings its own content.
        Fill(slice->CreateSubitem(), file);
        session.AddVersion(*slice, {1, 2, 3}, file);
        // Both items are held open, so the calls below do not fail merely for want of that.
        const auto folder = session.input.GetRoot()->FindSubitem(1)->FindSubitem(2);
        const auto old_file = folder->FindSubitem(3);
        const std::function<void()> calls[] = {
            [&] { slice->DeriveNonresidentAttributes(3); },
            [&] { slice->CreateLinkedSubitem(2, LINK_VERSION); },  // would have the old file
        };
        for (const auto& call : calls)
            EXPECT_EQ(ThrownError(call).GetCode(), Messages::InvalidApiUsage.code) << &call - calls;
        slice.reset();
        session.Finish();
        // If just the folder was deleted, the old slice is still there, so only the end of the
        // text is the same in both rounds.
        EXPECT_TRUE(Read(archive.Path()).ends_with(Describe({{"new", "", {file, file}}})));
    }
}

TEST_P(OutputArchiveTest, UsesWhatALaterVersionHasFromADeletedSlice) {
    const Node file{"x", MakeContent(1 << 20, 1), {}};
    Append(folder.Path(), {{"old", "", {{"folder", "", {file}}}}});
    const auto add_slice = [&](const std::function<void(Session&, OutputItem&)>& fill) {
        Session session(folder.Path());
        auto slice = Fill(session.root->CreateSubitem(), {"slice", "", {}});
        fill(session, *slice);
        slice.reset();
        session.Finish();
    };
    // The slice gets id 4 and the version 5. It has no children of its own and so shows the file
    // of the old folder.
    add_slice([](Session& session, OutputItem& slice) {
        session.AddVersion(slice, {1, 2}, {"version", "", {}});
    });
    Delete(folder.Path(), {1});
    // The file must count as used although its slice is deleted, because the version still has it.
    PrepareConsolidation(folder.Path(), kFreeUnusedData);
    add_slice([](Session& session, OutputItem& slice) {
        const auto version = session.input.GetRoot()->FindSubitem(4)->FindSubitem(5);
        // Item 3 is reached through the version, as its own slice is gone, and is kept open while
        // its data is taken over.
        const auto old_file = version->FindSubitem(3);
        Fill(slice.CreateSubitem(), {"copy", "", {}})->DeriveNonresidentAttributes(3);
    });
    EXPECT_EQ(Read(folder.Path()), Describe({{"slice", "", {{"version", "", {file}}}},
                                             {"slice", "", {{"copy", file.content, {}}}}}));
}

TEST_P(OutputArchiveTest, ConsolidationMakesNothingWholeThatWasCut) {
    Append(folder.Path(), kFirst);
    {
        Session session(folder.Path());
        // Item 5 is c. It must still be reported as partially broken after the consolidation,
        // while a, item 3, must stay whole.
        session.output.GetInvalidateSupp().SetAttributeCount(5, 0, 0);
        session.Finish();
    }
    Consolidate(folder.Path(), 0);
    Reader reader(folder.Path());
    const auto slice = reader.input.GetRoot()->FindSubitem(1);
    EXPECT_TRUE(slice->FindSubitem(5)->IsItemPartiallyBroken());
    EXPECT_FALSE(slice->FindSubitem(2)->FindSubitem(3)->IsItemPartiallyBroken());
}

TEST_P(OutputArchiveTest, ConsolidationTakesTheLastRecordOfEachItem) {
    const std::string content = MakeContent(300'000, 1);
    {
        Session session(folder.Path(), MakeHastyOptions());
        const auto slice = Fill(session.root->CreateSubitem(), {"slice", "", {}});
        {
            const auto parent = Fill(slice->CreateSubitem(), {"parent", "", {}});
            const auto item = Fill(parent->CreateSubitem(), {"folder", "", {}});
            for (const char* name : {"x", "y"}) Fill(item->CreateSubitem(), {name, content, {}});
            // A second write of the same kind extends the value, so the name becomes "folder is
            // whole". A record from before this line has just "folder", and taking that one would
            // show in the text.
            item->WriteResidentAttribute(kName, " is whole", 9);  // it was on the way to the first
        }
        // The folder and its parent are released by now, and the data of this file causes their
        // last records to be written. The slice is still open, so Finish throws.
        Fill(slice->CreateSubitem(), {"not written yet", content, {}});
        EXPECT_TRUE(ThrownError([&] { session.Finish(); }));
    }
    Append(folder.Path(), kLast);
    const Nodes files{{"x", content, {}}, {"y", content, {}}};
    const Node slice{"slice", "", {{"parent", "", {{"folder is whole", "", files}}}}};
    // Checked before the consolidation as well, so a failure tells whether reading or
    // consolidating has picked the wrong record.
    EXPECT_EQ(Read(folder.Path()), Describe({slice}) + Describe(kLast));
    Consolidate(folder.Path(), 0);
    EXPECT_EQ(Read(folder.Path()), Describe({slice}) + Describe(kLast));
}

TEST_P(OutputArchiveTest, ConsolidationKeepsDataThatOthersHaveFromDeletedItems) {
    const std::string content = MakeContent(1 << 20, 1);
    Append(folder.Path(), {{"old", "", {{"x", content, {}}}}});
    {
        Session session(folder.Path());
        const auto original = session.input.GetRoot()->FindSubitem(1)->FindSubitem(2);
        // The new item writes only its name. Its data is that of item 2, which is deleted with the
        // old slice afterwards.
        Fill(session.root->CreateLinkedSubitem(original->GetId(), LINK_PROTOTYPE), {"new", "", {}});
        session.Finish();
    }
    Delete(folder.Path(), {1});
    // The second round shows that the consolidated archive has all that is needed for another
    // consolidation.
    for (int i = 0; i != 2; ++i) {
        Consolidate(folder.Path(), kFreeUnusedData);
        Reader reader(folder.Path());
        const auto attributes =
            WrapItem(reader.input.GetRoot()->GetLastChild())->EnumAttributes(ATTRIBUTE_NONRESIDENT);
        ASSERT_TRUE(attributes->Next());
        std::string read(content.size(), '\0');
        attributes->Read(read.data(), read.size());
        EXPECT_TRUE(read == content);
    }
}

TEST_P(OutputArchiveTest, FreesNothingOfASessionThatReadsItsOwnItems) {
    Append(folder.Path(), {{"x", "y", {}}});
    const Nodes slices{{"1", MakeContent(1 << 20, 1), {}},
                       {"2", MakeContent(1 << 20, 2), {{"3", "", {}}}}};
    {
        const auto options = MakeHastyOptions();
        options->SetOperationValue(kFreeUnusedData);
        Session session(folder.Path(), options);
        auto item = Fill(session.root->CreateSubitem(), slices[0]);
        const uint64_t id = item->GetId();
        session.output.MemorizeItem(id);
        // The item has to be released to get its final record, and the data of the next slice then
        // causes that record to be written. That is why its position is valid below.
        item.reset();
        session.Add(slices[1]);
        const UnitPosition position = session.output.GetMemorizedItemPosition(id);
        ASSERT_TRUE(position.IsValid());
        // Makes input read a record of the session that is still being written. Its view of the
        // archive then reaches beyond the earlier sessions, and the freeing at the end must still
        // not take the new blocks for unused ones.
        EXPECT_FALSE(session.input.GetItemAt(id, position)->GetResidentAttributes().empty());
        session.output.GetInvalidateSupp().InvalidateItem(1);
        session.Finish();
    }
    EXPECT_EQ(Read(folder.Path()), Describe(slices));
}

TEST_P(OutputArchiveTest, FreesOnlyWhatFinishedSessionsDeleted) {
    const Nodes slices{{"x", MakeContent(1 << 20, 1), {}},
                       {"y", MakeContent(1 << 20, 2), {}},
                       {"z", MakeContent(3 << 20, 3), {}}};
    Append(folder.Path(), slices);
    const uint64_t old_space = GetUsedSpace(folder.Path() / "data");
    Delete(folder.Path(), {1}, kFreeUnusedData);
    // A session does not free what it deletes itself, since that deletion does not count before
    // the session has finished.
    EXPECT_GE(GetUsedSpace(folder.Path() / "data"), old_space);
    Delete(folder.Path(), {2}, kFreeUnusedData);
    // Now the 1 MiB of the first slice comes free; half of that is enough for the check. The data
    // of "y", deleted by this very session, is still there.
    EXPECT_LT(GetUsedSpace(folder.Path() / "data"), old_space - (1 << 19));
    EXPECT_EQ(Read(folder.Path()), Describe({slices[2]}));
}

}  // namespace
}  // namespace ArchiveApi
