/*
 * Tests items of the archive2 storage from writing to reading: trees are written into an archive
 * in a temporary folder, saved, opened anew and compared as text. OpenArchive joins the writers
 * and a reader over one archive object and one mutex, and the fixture wraps it in steps that open,
 * change and save. Reading goes through a link resolver, which follows references into other
 * backups and storages. A backup has to be closed and the archive saved before the next
 * OpenArchive can show it whole.
 */
#include <gtest/gtest.h>

#include <thread>

#include "archive/format/append_archive.h"
#include "archive/format/maintenance.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/storages/archive2/attribute.h"
#include "archive/storages/archive2/item_reader.h"
#include "archive/storages/archive2/item_writer.h"
#include "archive/storages/failed_backups.h"
#include "core/common/exception.h"
#include "support/folder_archive.h"
#include "support/hex.h"
#include "support/storage_session.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// The archive of a folder, open for a backup. What else the resolver shows lies in other storages.
class OpenArchive {
public:
    // Resolver is declared before mutex_ and archive_, so it would be initialised before them. It
    // is therefore set in the body, where the reader can already take both. The other storage, if
    // there is one, comes after this archive.
    explicit OpenArchive(const std::filesystem::path& folder,
                         std::shared_ptr<ItemStorageReader> other = nullptr)
        : archive_(std::make_shared<ArchiveApi::AppendArchiveImpl>(
              ArchiveApi::OpenArchiveFile(folder / "metadata"),
              ArchiveApi::OpenArchiveFile(folder / "data"), 0)) {
        archive_->GetArchiveOptions().SetSchemaVersion(1);
        std::vector<std::shared_ptr<ItemStorageReader>> storages{
            std::make_shared<Reader>(archive_, mutex_)};
        if (other) storages.push_back(std::move(other));
        Resolver = CreateSessionLinkResolver(storages, std::make_shared<ItemByUidFinder>());
    }

    // The writer returned is still open. The caller must close it, or the backup counts as dirty.
    std::shared_ptr<ItemWriter> CreateBackup(int64_t time, bool expand_references = false) {
        return CreateArchive2RootItemWriter(archive_, Resolver, expand_references, mutex_)
            ->CreateChild(0, SessionUid(time));
    }
    void Write(const TreeItem& backup, bool expand_references = false) {
        WriteItem(*CreateBackup(backup.Uid.BackupTime, expand_references), backup);
    }
    void Delete(const BackupTimes& times) { InvalidateBackups(*archive_, times); }
    // Dropping the resolver lets go of its reader's share in the archive before saving. Find and
    // Describe must not be called afterwards, since they use the resolver.
    void Save() {  // and closes it
        Resolver.reset();
        archive_->Save();
    }

    std::shared_ptr<ItemReader> Find(const char16_t* path, int64_t time) const {
        return Resolver->Find({path, 0, time});
    }
    std::string Describe() const { return DescribeItem(*Resolver->GetRoot()); }

    std::shared_ptr<LinkResolver> Resolver;

private:
    // It shares the archive object and the mutex with the writers, so a test can read and write
    // through one OpenArchive, even from several threads.
    struct Reader : ItemStorageReader {
        Reader(std::shared_ptr<ArchiveApi::Item> archive, ArchiveMutex mutex)
            : Archive(std::move(archive)), Mutex(std::move(mutex)) {}
        std::shared_ptr<ItemReader> OpenRoot(
            const std::shared_ptr<LinkResolver>& resolver) override {
            uint32_t version = 0;
            return OpenArchive2RootItemReader(Archive, resolver, Mutex, version);
        }
        const std::shared_ptr<ArchiveApi::Item> Archive;
        const ArchiveMutex Mutex;
    };

    const ArchiveMutex mutex_ = std::make_shared<std::recursive_mutex>();
    const std::shared_ptr<ArchiveApi::AppendArchiveImpl> archive_;
};

class Archive2Items : public testing::Test {
protected:
    void Backup(const TreeItem& backup, bool expand_references = false,
                std::shared_ptr<ItemStorageReader> other = nullptr) {
        OpenArchive archive(folder_.Path(), std::move(other));
        archive.Write(backup, expand_references);
        archive.Save();
    }
    void Delete(const BackupTimes& times) {
        OpenArchive archive(folder_.Path());
        archive.Delete(times);
        archive.Save();
    }
    // Unused data is freed first; then the metadata is rewritten into a third file, which takes
    // the place of the old one. The files are opened as temporaries of their statements, so they
    // are let go before the renaming. No OpenArchive of the folder should be alive meanwhile, as
    // it would go on with the replaced file.
    void Consolidate() {
        const auto open = [&](const char* file) {
            return ArchiveApi::OpenArchiveFile(folder_.Path() / file);
        };
        ArchiveApi::FreeUnusedData(*open("metadata"), *open("data"));
        Common::ThrowIfError(
            ArchiveApi::CreateConsolidateOperation(open("metadata"), open("data"), open("~"))
                ->Execute());
        rename(folder_.Path() / "~", folder_.Path() / "metadata");
    }
    std::string Describe() { return OpenArchive(folder_.Path()).Describe(); }

    const TemporaryFolder folder_;
};

// Letters from a simple generator: the same size and seed give the same bytes, so expected values
// can be made anew. A shorter result is the beginning of a longer one with the same seed.
std::vector<uint8_t> MakeBytes(size_t size, uint32_t seed = 1) {
    std::vector<uint8_t> bytes(size);
    for (uint8_t& byte : bytes) byte = 'a' + ((seed = seed * 1664525 + 1013904223) >> 24) % 26;
    return bytes;
}
BlobData MakeBlob(uint8_t tag, uint32_t rank, size_t size) {
    return {{tag, rank}, CreateBufferOverBlob(MakeBytes(size, tag))};
}

TEST_F(Archive2Items, WhatIsWrittenComesBack) {
    TreeItem backup{.Uid = SessionUid(100)};
    backup.Properties[0] = {{"flag", true},
                            {"guid", Common::Guid{7}},
                            {"number", ~uint64_t{0}},
                            {"text", "\xC3\xA9"},
                            {"wide", Common::String(u"\u00e9")}};
    // The slash and the backslash belong to one name and must not split it.
    TreeItem folder{.Uid = {u"a/b\\", 3, 100}, .Rank = 255};
    for (uint32_t i = 0; i < 70; ++i)
        folder.Children.push_back({.Uid = {u"file" + Common::String(1, u'0' + i), 4, 100},
                                   .Properties = {{i, {{"n", uint64_t{i}}}}},
                                   .Rank = 2});
    // The 200'000 bytes are more than three parts of 65535 can hold, so they take four. The blob
    // with tag 0xC4, a tag that attributes of properties have too, must still come back as a blob.
    backup.Children = {
        folder,
        {.Uid = {u"blobs", 5, 100},
         .Blobs = {MakeBlob(1, 0, 300'000), MakeBlob(2, 9, 0), MakeBlob(0xC4, 9, 7)}},
        {.Uid = {u"large", 5, 100},
         .Properties = {{1, {{"bytes", MakeBytes(200'000)}, {"limit", MakeBytes(65535 - 5)}}}}},
    };
    Backup(backup);
    // A wide string comes back as UTF-8, so the expected tree is changed after writing.
    backup.Properties[0]["wide"] = "\xC3\xA9";
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{backup}));
}

// Fixes the exact attributes, so a change of the format fails here even if writer and reader still
// agree with each other.
TEST_F(Archive2Items, AreStoredAsAttributes) {
    Backup({.Uid = SessionUid(5), .Properties = {{1, {{"On", true}, {"Size", uint64_t{7}}}}}});
    ArchiveApi::AppendArchiveImpl archive(ArchiveApi::OpenArchiveFile(folder_.Path() / "metadata"),
                                          ArchiveApi::OpenArchiveFile(folder_.Path() / "data"), 0);
    const auto backup = archive.GetLastSubitem();
    std::map<uint32_t, std::string> attributes;
    // The map sorts by id, so the order of enumeration doesn't matter. The id 0x000101C4, for
    // example, has tag 0xC4, rank 1 and name number 1, which is Size.
    for (const auto found = backup->EnumAttributes(0); found->Next();)
        attributes[found->GetId()] = Hex(ReadAttribute(*found));
    EXPECT_EQ(attributes, (std::map<uint32_t, std::string>{
                              {0x00000C1,
                               "A5 76 FE A8 03 01 01 AA 07 53 65 73 73 69 6F 6E "
                               "02 82 01 00 00 80 03 84 05 00 00 00 00 00 00 00"},
                              {0x00000C3, "AA 02 4F 6E"},
                              {0x00001C3, "AA 04 53 69 7A 65"},
                              {0x00002C3, "AA 0E 49 74 65 6D 44 69 72 74 79 53 74 61 74 65"},
                              {0x00001C4, "81 01 89 01"},
                              {0x00101C4, "81 02 83 07 00 00 00 00 00 00 00"},
                              {0x00200C4, "81 01 89 00"},
                              {0x00000C6, "82 08 00 00 00"},
                          }));
}

TEST_F(Archive2Items, ValuesMayBeReplacedByLargerAndSmallerOnes) {
    // A value takes at most eight parts of 65535 bytes, and 7 of these bytes are needed besides
    // the content. One byte more, 8 * 65535 - 6, is therefore reported as 8 * 65535 + 1.
    constexpr size_t kLargest = 8 * 65535 - 7;
    OpenArchive archive(folder_.Path());
    const auto backup = archive.CreateBackup(100);
    // Each write replaces the one before. When the value shrinks from eight parts to two and then
    // to one, the rest of the longer value must not be read along.
    for (const size_t size : {size_t{5}, kLargest, size_t{70'000}, size_t{6}})
        backup->WriteProperties(0, {{"shrinks", MakeBytes(size)}, {"stays", true}});
    for (const size_t size : {size_t{70'000}, kLargest})
        backup->WriteProperties(0, {{"grows", MakeBytes(size)}});

    // The refused write leaves the last good value of grows in place, as expected shows.
    const Common::Error error = ThrownError([&] {
        backup->WriteProperties(0, {{"grows", MakeBytes(kLargest + 1)}});
    });
    EXPECT_EQ(error.GetCode(), 0x15D001B);
    EXPECT_STREQ(error.GetAnsiParameter("PropertyName"), "grows");
    EXPECT_EQ(error.GetNumberParameter("PropertySize"), 8 * 65535 + 1);
    // Ranks end at 255. Properties of a higher one are dropped without an error, whereas creating
    // a child or a blob with such a rank throws.
    backup->WriteProperties(256, {{"no rank", true}});
    backup->Close();
    archive.Save();
    const TreeItem expected{
        .Uid = SessionUid(100),
        .Properties = {
            {0, {{"grows", MakeBytes(kLargest)}, {"shrinks", MakeBytes(6)}, {"stays", true}}}}};
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{expected}));
}

TEST_F(Archive2Items, BlobsMayBeWrittenSideBySide) {
    constexpr size_t kPiece = 100'000, kSize = 40 * kPiece;
    const std::vector<uint8_t> bytes = MakeBytes(kSize);
    {
        OpenArchive archive(folder_.Path());
        const auto backup = archive.CreateBackup(100);
        std::vector<std::shared_ptr<ItemWriter>> items;
        std::vector<std::shared_ptr<RandomAccessOutputStream>> blobs;
        for (const char16_t* const name : {u"a", u"b", u"c"}) {
            items.push_back(backup->CreateChild(0, {name, 0, 100}));
            blobs.push_back(items.back()->CreateBlob({1, 0}));
            blobs.push_back(items.back()->CreateBlob({2, 0}));
        }
        // Six blobs take turns, with 40 pieces of 100'000 bytes each, so every blob has to keep
        // its own pieces apart from the others.
        for (size_t start = 0; start < kSize; start += kPiece)
            for (const auto& blob : blobs) blob->Write(ToBuffer(bytes.data() + start, kPiece));
        // This is blob 2 of c. As it isn't closed, c lists only blob 1 afterwards.
        blobs.pop_back();  // is abandoned
        for (const auto& blob : blobs) blob->Close();
        EXPECT_EQ(ThrownError([&] { blobs[0]->Close(); }).GetCode(), 0x15D0015);
        for (const auto& item : items) item->Close();
        backup->Close();
        blobs.clear();
        items.clear();
        archive.Save();
    }
    const OpenArchive archive(folder_.Path());
    EXPECT_EQ(archive.Find(u"Session/c", 100)->GetBlobs(), (std::vector<BlockInfo>{{1, 0}}));
    for (const char16_t* const path : {u"Session/a", u"Session/b", u"Session/c"}) {
        const auto blob = archive.Find(path, 100)->ReadBlob(1);
        // The offsets jump forth and back. PRead may give less than asked, as at kSize - 10, where
        // only 10 bytes are left, so just what came is compared.
        for (const size_t offset : {size_t{0}, kSize - 10, size_t{10}, size_t{1'500'000}}) {
            const auto read = blob->PRead(offset, 200'000);
            ASSERT_GT(read->GetDataSize(), 0);
            EXPECT_TRUE(std::equal(read->GetData(), read->GetData() + read->GetDataSize(),
                                   bytes.begin() + offset))
                << offset;
        }
        EXPECT_EQ(blob->PRead(kSize, 1)->GetDataSize(), 0);
        EXPECT_EQ(blob->GetPosition(), 0);
    }
    EXPECT_EQ(ThrownError([&] { archive.Find(u"Session/a", 100)->ReadBlob(3); }).GetCode(),
              0x15E001D);
}

// ---- References

// An item of the backup `time` whose properties may come from another one.
TreeItem MakeFile(const char16_t* name, int64_t time, int64_t property_time) {
    // The Uid has the time of the backup that holds the file, while the property BackupTime may
    // tell an older one. Data is longer than one part of 65535 bytes, so references must take over
    // split values too.
    return {
        .Uid = {name, 7, time},
        .Properties = {{1, {{"BackupTime", uint64_t(property_time)}, {"Data", MakeBytes(70'000)}}},
                       {2, {{"n", true}}}},
        .Blobs = {MakeBlob(1, 3, 100'000)},
        .Rank = 1};
}
// The direct children of the backup have its own time as BackupTime, while the files deeper down
// have property_time. This is how a backup made of references looks: what is referred to directly
// shows the new time, and what lies below it keeps the old one.
TreeItem MakeBackup(int64_t time, int64_t property_time) {
    TreeItem folder = MakeFile(u"folder", time, time);
    folder.Children = {
        MakeFile(u"a/b", time, property_time),
        {.Uid = {u"below", 6, time}, .Children = {MakeFile(u"deep", time, property_time)}}};
    return {.Uid = SessionUid(time), .Children = {MakeFile(u"file", time, time), folder}};
}
// Path and time are those of the target. In the new backup the item is named after the last part
// of the path.
TreeItem MakeReference(const char16_t* path, int64_t time) {
    return {.Uid = {path, 7, time}, .IsReference = true};
}
TreeItem MakeBackupOfReferences(int64_t time, int64_t to) {
    return {.Uid = SessionUid(time),
            .Children = {MakeReference(u"Session/file", to), MakeReference(u"Session/folder", to)}};
}

TEST_F(Archive2Items, ReferencesTakeOverWhatIsThere) {
    Backup(MakeBackup(100, 100));
    Backup(MakeBackupOfReferences(200, 100));
    // These references lead to references: 300 to 200, and that to 100.
    Backup(MakeBackupOfReferences(300, 200));
    Backup(MakeBackupOfReferences(400, 100));
    std::vector<TreeItem> expected;
    for (const int64_t time : {100, 200, 300, 400}) expected.push_back(MakeBackup(time, 100));
    EXPECT_EQ(Describe(), DescribeBackups(expected));

    // The backup that was written in full is deleted, yet 200 and 400 must stay complete, and
    // later backups can still refer to them.
    Delete({100, 300});
    expected = {expected[1], expected[3]};
    EXPECT_EQ(Describe(), DescribeBackups(expected));
    Backup(MakeBackupOfReferences(500, 200));
    expected.push_back(MakeBackup(500, 100));
    EXPECT_EQ(Describe(), DescribeBackups(expected));
    Consolidate();
    EXPECT_EQ(Describe(), DescribeBackups(expected));
    Delete({200, 400});
    Consolidate();
    Backup(MakeBackupOfReferences(600, 500));
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{expected[2], MakeBackup(600, 100)}));
}

TEST_F(Archive2Items, ADeletedBackupIsGoneAtOnce) {
    for (const int64_t time : {100, 200}) Backup(MakeBackup(time, time));
    OpenArchive archive(folder_.Path());
    // Finding the backup first makes sure that nothing kept from this lookup outlives the
    // deletion. Nothing is saved in between.
    ASSERT_TRUE(archive.Find(u"Session", 100));
    archive.Delete({100});
    EXPECT_FALSE(archive.Find(u"Session", 100));
    EXPECT_TRUE(archive.Find(u"Session", 200));
}

TEST_F(Archive2Items, ReferencesMayBeExpanded) {
    Backup(MakeBackup(100, 100));
    // With expansion the backup gets items of its own, so even the deeper files have BackupTime
    // 200, and deleting 100 takes nothing from it.
    Backup(MakeBackupOfReferences(200, 100), true);
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{MakeBackup(100, 100), MakeBackup(200, 200)}));
    Delete({100});
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{MakeBackup(200, 200)}));
}

TEST_F(Archive2Items, ReferencesLeadIntoOtherStoragesAndTheirOwnBackup) {
    const TreeItem file = MakeFile(u"file", 50, 50);
    const auto other = std::make_shared<ItemTree>(
        TreeItem{.Children = {{.Uid = SessionUid(50), .Children = {file}}}});
    // The folder links refers to a file that lies only in the other storage, and to an item that
    // stands later in its own backup. The backup of 200 refers to that folder in turn, so each
    // lookup below passes through two references, with 100 still there and then deleted.
    Backup({.Uid = SessionUid(100),
            .Children = {{.Uid = {u"links", 6, 100},
                          .Children = {MakeReference(u"Session/file", 50),
                                       MakeReference(u"Session/here/later", 100)}},
                         {.Uid = {u"here", 6, 100}, .Children = {MakeFile(u"later", 100, 100)}}}},
           false, other);
    Backup(
        {.Uid = SessionUid(200),
         .Children = {MakeReference(u"Session/links", 100), MakeReference(u"Session/here", 100)}},
        false, other);
    for (const bool is_first_deleted : {false, true}) {
        if (is_first_deleted) Delete({100});
        const OpenArchive archive(folder_.Path(), other);
        const auto found = archive.Find(u"Session/links/file", 200);
        ASSERT_TRUE(found);
        EXPECT_EQ(ReadItemProperties(*found, 1), file.Properties.at(1));
        // The Uid takes the time of the backup that was asked for, while the property BackupTime
        // stays 50.
        EXPECT_EQ(found->GetUid(), (ItemUid{u"file", 7, 200}));
        ASSERT_TRUE(archive.Find(u"Session/links/later", 200));

        std::set<Common::String> names;
        const auto links = archive.Find(u"Session/links", 200);
        for (const auto child = links->GetChildren(); child->IsValid(); child->MoveNext())
            names.insert(child->GetValue()->GetUid().FullPath);
        EXPECT_EQ(names, (std::set<Common::String>{u"file", u"later"}));
    }
    OpenArchive archive(folder_.Path());
    const auto backup = archive.CreateBackup(300);
    const auto refer = [&](const char16_t* path) {
        return ThrownError([&] { backup->AddChildReference({path, 0, 50}); }).GetCode();
    };
    // This archive was opened without the other storage, so the target can't be found, and the
    // reference is refused when it is added.
    EXPECT_EQ(refer(u"Session/file"), 0x165000C);
    EXPECT_EQ(refer(u""), 0x15D0517);
}

TEST_F(Archive2Items, ReferencesMayNotLeadRoundInACircle) {
    {
        ArchiveApi::AppendArchiveImpl archive(
            ArchiveApi::OpenArchiveFile(folder_.Path() / "metadata"),
            ArchiveApi::OpenArchiveFile(folder_.Path() / "data"), 0);
        // As 300 - time is 200 for 100 and 100 for 200, each backup points to the other. The
        // records are written straight into the archive, and the lookup must end with an error
        // instead of running on for ever.
        for (const int64_t time : {100, 200}) {
            const auto backup = archive.CreateSubitem();
            WriteItemRecord(*backup, {SessionUid(time)});
            WriteItemRecord(*backup->CreateSubitem(), {{u"a", 0, 300 - time}, 0, u"Session/a"});
        }
        archive.Save();
    }
    const OpenArchive archive(folder_.Path());
    EXPECT_EQ(ThrownError([&] { archive.Find(u"Session/a", 100); }).GetCode(), 0x165000C);
}

// ---- Backups

TEST_F(Archive2Items, NamesOfPropertiesOutlastAClockThatWasWrong) {
    const auto make_backup = [](int64_t time, const char* property) {
        return TreeItem{.Uid = SessionUid(time), .Properties = {{0, {{property, true}}}}};
    };
    // The clock goes back from 1000 to 200. Were the numbers of names continued from the backup
    // with the latest time, c would get a number that b already has.
    Backup(make_backup(1000, "a"));
    Backup(make_backup(200, "b"));
    Backup(make_backup(300, "c"));
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{make_backup(1000, "a"), make_backup(200, "b"),
                                                      make_backup(300, "c")}));
}

// Else new names of properties would get numbers that others have, and a backup that is still there
// would count as deleted.
TEST(Archive2Root, DoesNotPassForEmptyWhenItCantBeRead) {
    struct DamagedList final : ArchiveApi::ItemEnumerator {
        bool Next() override { throw Common::Error(1, u"damaged"); }
        std::shared_ptr<ArchiveApi::Item> GetItem() override { return nullptr; }
    };
    struct Root final : ArchiveApi::Item {
        uint64_t GetId() override { return 0; }
        std::shared_ptr<ArchiveApi::ItemEnumerator> EnumSubitems() override {
            if (!IsOpen) throw Common::Error(2, u"not opened");
            return std::make_shared<DamagedList>();
        }
        bool IsOpen = false;
    };
    const auto root = std::make_shared<Root>();
    const auto resolver = std::make_shared<LinkResolver>(std::make_shared<ItemByUidFinder>());
    const auto mutex = std::make_shared<std::recursive_mutex>();
    uint32_t version = 0;
    const auto open = [&] { OpenArchive2RootItemReader(root, resolver, mutex, version); };
    EXPECT_EQ(ThrownError(open).GetCode(), 2);
    root->IsOpen = true;
    // Opening the reader gets by with a list that fails while it is read, but not with one it
    // can't get at all. Deletion must pass on even the first kind of error.
    EXPECT_FALSE(ThrownError(open));
    EXPECT_EQ(ThrownError([&] { InvalidateBackups(*root, {100}); }).GetCode(), 1);
}

TEST_F(Archive2Items, ABackupThatFailedMayBeTriedAgain) {
    {
        OpenArchive archive(folder_.Path());
        auto backup = archive.CreateBackup(100);
        backup->WriteProperties(0, {{"a", true}});
        backup->CreateChild(0, {u"file", 7, 100});
        // Both writers are dropped without Close, so the backup and its file are saved but dirty.
        backup.reset();
        archive.Save();
    }
    {
        const OpenArchive archive(folder_.Path());
        EXPECT_TRUE(IsItemDirty(*archive.Find(u"Session", 100)));
        EXPECT_TRUE(IsItemDirty(*archive.Find(u"Session/file", 100)));
    }
    // A new backup with the same time takes the place of the failed one, whose file is gone
    // afterwards.
    Backup({.Uid = SessionUid(100), .Children = {MakeFile(u"sound", 100, 100)}});
    const OpenArchive archive(folder_.Path());
    EXPECT_FALSE(IsItemDirty(*archive.Find(u"Session", 100)));
    EXPECT_TRUE(archive.Find(u"Session/sound", 100));
    EXPECT_FALSE(archive.Find(u"Session/file", 100));
    EXPECT_FALSE(archive.Find(u"Session", 200));
}

TEST_F(Archive2Items, ManyThreadsMayWriteWhileOthersRead) {
    Backup(MakeBackup(100, 100));
    OpenArchive archive(folder_.Path());
    const std::string before = archive.Describe();
    const auto backup = archive.CreateBackup(200);
    // It has its full size before the threads start, because each thread keeps a reference to its
    // element.
    std::vector<TreeItem> expected(4);
    {
        // The threads are joined at the end of this block, so all writing is over before the
        // backup is closed.
        std::vector<std::jthread> threads;
        for (TreeItem& folder : expected) {
            const char16_t number = u'0' + (&folder - expected.data());
            folder = {.Uid = {Common::String(1, number), 6, 200}};
            for (char16_t name = u'a'; name != u'k'; ++name) {
                TreeItem file = MakeFile(u"", 200, 200);
                file.Uid.FullPath = {number, name};
                // Four threads bring forty new names between them, and each name must get a number
                // of its own.
                file.Properties[3][Common::Utf8FromUtf16(file.Uid.FullPath)] = true;  // a new name
                folder.Children.push_back(std::move(file));
            }
            threads.emplace_back([&] {
                WriteItem(*backup->CreateChild(0, folder.Uid), folder);
                // What is still being written must not show to those who read the same open
                // archive.
                EXPECT_EQ(archive.Describe(), before);
            });
        }
    }
    backup->Close();
    archive.Save();
    EXPECT_EQ(Describe(),
              DescribeBackups(std::vector<TreeItem>{
                  MakeBackup(100, 100), {.Uid = SessionUid(200), .Children = expected}}));
}

TEST_F(Archive2Items, WritersRefuseWhatTheyCantDo) {
    OpenArchive archive(folder_.Path());
    const auto backup = archive.CreateBackup(100);
    const auto closed = backup->CreateChild(0, {u"closed", 0, 100});
    closed->Close();
    const struct {
        uint32_t code;
        std::function<void()> call;
    } cases[] = {
        {0x15D001F,
         [&] {
             backup->CreateChild(0, {u"other time", 0, 99});
         }},
        {0x15D001B,
         [&] {
             // A rank has 8 bits in an attribute's id, so 255 is the largest.
             backup->CreateChild(256, {u"a", 0, 100});
         }},
        {0x15D001B,
         [&] {
             backup->CreateBlob({1, 256});
         }},
        {0x15D0016,
         [&] {
             backup->CreateReferencedChild(0, {u"a", 0, 100});
         }},
        {0x15D001F, [&] { closed->WriteProperties(0, {}); }},
        {0x15D001F, [&] { closed->CreateBlob({}); }},
        {0x15D001F,
         [&] {
             closed->AddChildReference({u"a", 0, 100});
         }},
        {0x15D001F, [&] { closed->Close(); }},
    };
    for (const auto& c : cases) EXPECT_EQ(ThrownError(c.call).GetCode(), c.code);
}

}  // namespace
}  // namespace VizOdiziv
