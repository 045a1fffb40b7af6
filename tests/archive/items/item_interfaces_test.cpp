/*
 * Exercises the behaviour that item readers, storage readers and item writers inherit when an
 * implementation supplies only the basic operations. A fixed in-memory item is queried directly
 * and through a delegate, and both have to give the same answers. On the writing side, a logging
 * writer appends a line per call to one string that its children and blob streams share. That
 * string shows the order of calls into which AddChild breaks up a single description of a child.
 */
#include <gtest/gtest.h>

#include "archive/items/item_storage.h"
#include "io/enumerators.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// GetChild, HasProperties and the reading of properties and blobs are not overridden, so the calls
// below run what ItemReader itself provides on top of these four methods.
struct Item final : ItemReader {
    Item(ItemUid item_uid, std::vector<std::shared_ptr<ItemReader>> item_children = {})
        : uid(std::move(item_uid)), children(std::move(item_children)) {}

    std::vector<uint32_t> GetPropertyRanks() const override { return {0, 258}; }
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        return MakeContainerEnumerator(children);
    }
    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return uid; }

    const ItemUid uid;
    const std::vector<std::shared_ptr<ItemReader>> children;
};

TEST(ItemReader, AnswersWhatAStorageLeavesOut) {
    const auto old = std::make_shared<Item>(ItemUid{u"Session", 1, 100});
    const auto recent = std::make_shared<Item>(ItemUid{u"Session", 1, 200});
    const Item root({}, {old, recent});
    // The delegate gets a copy of the root, but the copy holds the same child pointers. That is
    // why the lookups can be compared with old and recent by address for both readers.
    const ItemReaderDelegate delegate(std::make_shared<Item>(root));
    for (const ItemReader* const reader :
         {static_cast<const ItemReader*>(&root), static_cast<const ItemReader*>(&delegate)}) {
        // Both children match a bare path, and the first in the order of the children wins.
        EXPECT_EQ(reader->GetChild({u"Session"}), old);
        // The third field, 200, picks the second child. The 7 differs from the stored 1 and
        // doesn't prevent the match.
        EXPECT_EQ(reader->GetChild({u"Session", 7, 200}), recent);
        // A third field that no child has gives null, not the nearest child and not an error.
        EXPECT_EQ(reader->GetChild({u"Session", 0, 300}), nullptr);
        EXPECT_EQ(reader->GetChild({u"session"}), nullptr);
        EXPECT_TRUE(reader->HasProperties(258));
        EXPECT_FALSE(reader->HasProperties(7));
    }

    // One entry is there beforehand, so the size check shows that a failed read neither clears the
    // tree nor adds to it.
    PropertyTree tree{{"Kept", true}};
    EXPECT_FALSE(TryReadItemProperties(root, 7, tree));
    EXPECT_EQ(tree.size(), 1u);
    EXPECT_EQ(ThrownError([&] { ReadItemProperties(root, 65536); }).GetMessage(),
              u"Cannot find the item properties with rank '65536'.");
    EXPECT_EQ(ThrownError([&] { root.ReadBlob(255); }).GetMessage(),
              u"Cannot find the item blob with tag '255'.");
}

TEST(ItemStorageReader, WithoutChainsLetsAllBackupsGo) {
    struct Storage final : ItemStorageReader {
        std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>&) override {
            return nullptr;
        }
    } storage;
    // A storage that overrides nothing but OpenRoot has to return the plan as it came, with both
    // 100 and 200 still listed under 1.
    const DeletionPlan plan{{1, {100, 200}}};
    EXPECT_EQ(storage.KeepFullyCoveredChains(plan), plan);
}

// Writes down what it is asked for.
struct LoggingWriter final : ItemWriter {
    // Only a reference is kept, so the string must outlive the writer and whatever it creates.
    explicit LoggingWriter(std::string& writer_log) : log(writer_log) {}

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        // Logs just the first name and needs a set that isn't empty, because begin() is
        // dereferenced unchecked.
        log += "properties " + std::to_string(rank) + " " + properties.begin()->first + "\n";
    }
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override {
        struct Stream : RandomAccessOutputStream {
            explicit Stream(std::string& stream_log) : log(stream_log) {}
            void Write(std::shared_ptr<Buffer> buffer) override {
                log += "write " + std::to_string(buffer->GetDataSize()) + "\n";
            }
            void Close() override { log += "close blob\n"; }
            uint64_t GetPosition() override { return 0; }
            void SetPosition(uint64_t) override {}
            void PWrite(uint64_t, std::shared_ptr<Buffer>) override {}
            void Truncate(uint64_t) override {}
            std::string& log;
        };
        log += "blob " + std::to_string(blob.Tag) + " " + std::to_string(blob.Rank) + "\n";
        return std::make_shared<Stream>(log);
    }
    std::shared_ptr<PathBuilder> GetPath() override { return nullptr; }
    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        log += "child " + std::to_string(rank) + " " + Common::Utf8FromUtf16(uid.FullPath) + "\n";
        return std::make_shared<LoggingWriter>(log);
    }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t, const ItemUid&) override {
        return nullptr;
    }
    void AddChildReference(const ItemUid&) override {}
    void RemoveChild(const Common::String&) override {}
    void Close() override { log += "close item\n"; }

    std::string& log;
};

TEST(ItemWriter, AddsAWholeChildStepByStep) {
    std::string log;
    ItemWriterDelegate writer(std::make_shared<LoggingWriter>(log));
    writer.AddChild({.Rank = 2, .Uid = {u"empty"}});
    // Properties go out in the order of their ranks, 0 before 3, and the blob follows them. Its
    // five bytes arrive as one write, and the stream is closed before the item.
    writer.AddChild({.Rank = 3,
                     .Uid = {u"file"},
                     .Properties = {{0, {{"Size", uint64_t{5}}}}, {3, {{"Name", "file"}}}},
                     .Blob = BlobData{{1, 3}, ToBuffer("12345", 5)}});
    EXPECT_EQ(log,
              "child 2 empty\nclose item\n"
              "child 3 file\nproperties 0 Size\nproperties 3 Name\n"
              "blob 1 3\nwrite 5\nclose blob\nclose item\n");
}

}  // namespace
}  // namespace VizOdiziv
