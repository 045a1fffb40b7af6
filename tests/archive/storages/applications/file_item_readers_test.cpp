/*
 * Tests the readers that show files and folders of a backup as items, and the accessor that turns
 * paths of the backed-up machine into paths of the slice. Slice stands for the mounted backup:
 * Write puts files into its view folder, and volumes tells where each volume was mounted. The
 * accessor is built with the fixture, before a test fills volumes or sets is_locked, so it has to
 * ask the slice again later. The readers get their files through the accessor and show them as
 * properties, blobs and children.
 */
#include "archive/storages/applications/file_item_readers.h"

#include <gmock/gmock.h>
#include <utime.h>

#include <fstream>
#include <span>

#include "core/file/posix_dir.h"
#include "support/agent_data.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr uint64_t kChunkSize = 262144;
constexpr int64_t kTime = 1'700'000'000;

// Volumes are folders. It can't be opened while it is locked.
class Slice final : public SliceAccessor {
public:
    std::shared_ptr<Common::i_dir> OpenRootDirectory() override {
        if (is_locked) throw Error(5);
        return std::make_shared<Common::posix_dir>(folder.Path() / "view");
    }
    std::shared_ptr<ArchiveManagement::BackupContents> GetBackup() override { return nullptr; }
    std::vector<ArchiveManagement::VolumeRecord> GetVolumes() override { return volumes; }

    // The path is relative to the view folder, so a leading .. puts the file beside it.
    void Write(const std::string& path, const std::string& text) const {
        const auto file = folder.Path() / "view" / path;
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
        // The stream above is a temporary that is closed at the end of its line. The time must be
        // set after that, since writing would change it again.
        const utimbuf times{kTime, kTime};
        utime(file.c_str(), &times);
    }

    const TemporaryFolder folder;
    std::vector<ArchiveManagement::VolumeRecord> volumes;
    bool is_locked = false;
};

class FileItemReadersTest : public testing::Test {
protected:
    std::string ReadFile(const String& path) {
        const auto file = files->OpenFile(path);
        std::string text(file->GetSize(), ' ');
        Common::Read(*file, text.data(), text.size());
        return text;
    }

    // Reads until an empty block comes, which marks the end. As a read asks for 100'000 bytes, a
    // full chunk of 262'144 takes several.
    static std::string ReadBlob(const ItemReader& item, uint8_t tag = 1) {
        const auto stream = item.ReadBlob(tag);
        std::string bytes;
        while (true) {
            const auto block = stream->Read(100'000);
            if (block->GetDataSize() == 0) return bytes;
            bytes.append(reinterpret_cast<const char*>(block->GetData()), block->GetDataSize());
        }
    }

    static std::vector<std::string> GetNames(const ItemReader& item) {
        std::vector<std::string> names;
        for (const auto child = item.GetChildren(); child->IsValid(); child->MoveNext())
            names.push_back(Common::Utf8FromUtf16(child->GetValue()->GetUid().FullPath));
        return names;
    }

    AgentData agent;
    const std::shared_ptr<Slice> slice = std::make_shared<Slice>();
    const std::shared_ptr<MetaSliceAccessor> files = std::make_shared<MetaSliceAccessor>(
        SliceAccessParameters{u"/backups/1", {}, {}, &agent.components, {}}, slice);
};

TEST_F(FileItemReadersTest, PathsLeadToTheVolumeThatWasMountedThere) {
    slice->Write("V0:/etc/hosts", "hosts");
    slice->Write("V0:/home", "mount point");
    slice->Write("V1:/a", "in home");
    slice->Write("V2:/a", "never: the first volume counts");
    slice->Write("srv/a", "untranslated");
    slice->Write("a", "bare");
    slice->Write("../secret", "beside the backup");
    // The longest mount point that fits decides, with or without a slash at its end, and of the
    // two volumes on /home the first wins. V3, whose third field is true, leaves paths as they
    // are: /srv/a is read from srv/a in the view.
    slice->volumes = {{u"V0", {u"/"}, false, true},
                      {u"V1", {u"/mnt/old/", u"/home/"}},
                      {u"V2", {u"/home", u"swap"}},
                      {u"V3", {u"/srv"}, true}};
    // Dots are resolved before the volume is chosen: /home/../../home/./a becomes /home/a, which
    // is /a on V1, and surplus .. steps stop at the root. As a file, /home itself comes from V0,
    // though as a folder it shows what V1 holds.
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"/etc/hosts", "hosts"},    {u"/etc/../../../etc//hosts", "hosts"},
        {u"/home", "mount point"},   {u"/home/a", "in home"},
        {u"/mnt/old/a", "in home"},  {u"/home/../../home/./a", "in home"},
        {u"/srv/a", "untranslated"}, {u"a", "bare"},
    };
    std::filesystem::create_directory(agent.folder + "/backups");
    agent.Write("backups/1.json", R"({"uri": "/backups/1", "stream": "/backups/x"})");
    for (const auto& [path, text] : cases) EXPECT_EQ(ReadFile(path), text);
    EXPECT_EQ(files->GetIterator(u"/home/a")->Size(), 7);
    EXPECT_EQ(files->OpenDir(u"/etc")->GetIterator()->FileName(), u"hosts");
    EXPECT_EQ(files->OpenDir(u"/")->GetIterator(u"etc")->FileName(), u"etc");
    const auto home =
        CreateAaibDirectoryReader(files, {.Path = u"/home"}, CreateAaibSolidFileReader);
    EXPECT_THAT(GetNames(*home), ElementsAre("a")) << "not the empty folder below the volume";

    slice->volumes.clear();
    const auto without_volumes =
        std::make_shared<MetaSliceAccessor>(SliceAccessParameters{}, slice);
    // The file secret does exist beside the view, so an accessor that followed these paths out of
    // it would open the file and throw nothing.
    for (const char16_t* path : {u"../secret", u"/../secret", u"srv/../../secret"})
        EXPECT_TRUE(ThrownError([&] { without_volumes->OpenFile(path); }));
    EXPECT_TRUE(ThrownError([&] {
        without_volumes->OpenFile(Common::Utf16FromUtf8(slice->folder.Path() / "secret"));
    }));
}

TEST_F(FileItemReadersTest, ErrorsNameThePathAndPass) {
    slice->Write("V0:/a/b", "text");
    slice->volumes = {{u"V0", {u"/"}}};
    // The code tells which call failed, and the slice's own error 5 must stay inside as the cause.
    // The split reader looks at its file as soon as it is created, so it fails there, with the
    // same code as GetIterator.
    const std::pair<uint32_t, std::function<void(const String&)>> cases[] = {
        {0x2180002, [&](const String& path) { files->OpenDir(path); }},
        {0x2180003, [&](const String& path) { files->OpenFile(path + u"/b"); }},
        {0x2180005, [&](const String& path) { files->GetIterator(path); }},
        {0x2180005, [&](const String& path) { CreateAaibSplitFileReader(files, {path}); }},
    };
    slice->is_locked = true;
    for (const auto& [code, call] : cases) {
        const Error error = ThrownError([&] { call(u"/a"); });
        EXPECT_EQ(error.GetCode(), code);
        EXPECT_NE(error.GetMessage().find(u"'/a"), String::npos);
        EXPECT_TRUE(error.FindByCode(5));
    }
    slice->is_locked = false;
    // The same accessor works once the lock is gone, so a failure must not be remembered.
    files->OpenFile(u"/a/b");
    // The first case, OpenDir, is left out: no error is asked of it for a folder that isn't there.
    for (const auto& [code, call] : std::span(cases).subspan(1))
        EXPECT_TRUE(ThrownError([&] { call(u"/none"); }).FindByCode(0x40011));
}

TEST_F(FileItemReadersTest, ADirectoryShowsWhatItHolds) {
    slice->Write("home/a", "text");
    slice->Write("home/empty", "");
    slice->Write("home/folder/b", "more");
    std::filesystem::create_symlink("/etc/hostname", slice->folder.Path() / "view/home/link");
    // The reader replaces the given Name with the path, while More is passed on. Properties are
    // then read under Rank, and files offer their content under BlobTag.
    const auto home = CreateAaibDirectoryReader(files,
                                                {.Path = u"/home",
                                                 .Properties = {{"Name", true}, {"More", true}},
                                                 .Uid = {u"files", 1, 100},
                                                 .Rank = 2,
                                                 .BlobTag = 7},
                                                CreateAaibSolidFileReader);
    EXPECT_EQ(home->GetUid(), ItemUid(u"files", 0x10000001, 100));
    const PropertyTree properties = ReadItemProperties(*home, 2);
    EXPECT_EQ(GetTreeProperty<String>(properties, "Name"), u"/home");
    EXPECT_TRUE(GetTreeProperty<bool>(properties, "More"));
    EXPECT_EQ(properties.size(), 4);
    EXPECT_THAT(GetNames(*home), UnorderedElementsAre("a", "empty", "folder"));

    // Type 0 fits any type, and a Uid without a time fits as well, as with empty below. A wrong
    // time such as 99 finds nothing.
    const auto file = home->GetChild({u"a", 0, 100});
    EXPECT_EQ(file->GetUid(), ItemUid(u"a", 0x10000002, 100));
    EXPECT_EQ(ReadItemProperties(*file, 2), PropertyTree({{"Name", String(u"/home/a")},
                                                          {"Size", uint64_t{4}},
                                                          {"CreationTime", uint64_t{0}},
                                                          {"ModificationTime", uint64_t{kTime}}}));
    EXPECT_THAT(file->GetBlobs(), ElementsAre(BlockInfo{7, 2}));
    const auto first = file->ReadBlob(7);
    // Each stream has its own position: reading the blob again in full doesn't move this one,
    // which stands at 3 of 4 bytes and so has 1 left.
    first->SetPosition(3);
    EXPECT_EQ(ReadBlob(*file, 7), "text");
    EXPECT_EQ(first->Read(9)->GetDataSize(), 1);
    EXPECT_EQ(ReadBlob(*home->GetChild({u"empty"}), 7), "");
    EXPECT_EQ(ReadBlob(*home->GetChild({u"folder"})->GetChild({u"b"}), 7), "more");
    EXPECT_TRUE(GetNames(*file).empty());

    // Only names of direct children count, so folder/b isn't found although it exists. The
    // symbolic link is neither listed nor found.
    for (const String name : {u"", u".", u"..", u"folder/b", u"none", u"link"})
        EXPECT_EQ(home->GetChild({name}), nullptr) << Common::Utf8FromUtf16(name);
    EXPECT_EQ(home->GetChild({u"a", 0, 99}), nullptr);
    EXPECT_EQ(ThrownError([&] { ReadItemProperties(*home, 3); }).GetCode(), 0x15E001Cu);
    for (const auto& item : {home, file})
        EXPECT_EQ(ThrownError([&] { item->ReadBlob(1); }).GetCode(), 0x15E001Du);
}

TEST_F(FileItemReadersTest, ASplitFileIsReadInChunks) {
    // The sizes stand for no content, one byte, exactly one chunk, and 524'289 bytes, which are
    // two chunks and one byte.
    for (const uint64_t size : {uint64_t{0}, uint64_t{1}, kChunkSize, 2 * kChunkSize + 1}) {
        std::string text(size, 'x');
        // A mark every 1000 bytes makes the chunks differ. As 262'144 isn't a multiple of 1000,
        // the second chunk has its first mark at byte 856 instead of 0, so swapped chunks would be
        // noticed.
        for (uint64_t i = 0; i < size; i += 1000) text[i] = static_cast<char>(i / 1000);
        slice->Write("file", text);
        const auto file = CreateAaibSplitFileReader(files, {.Path = u"/file"});
        EXPECT_EQ(file->GetUid().ItemType, 0x10000003u);
        EXPECT_TRUE(file->GetBlobs().empty());
        const PropertyTree properties = ReadItemProperties(*file, 3);
        EXPECT_EQ(GetTreeProperty<uint64_t>(properties, "Size"), size);
        EXPECT_EQ(GetTreeProperty<uint64_t>(properties, "ChunkSize"), kChunkSize);
        const uint64_t count = GetTreeProperty<uint64_t>(properties, "ChunkCount");

        std::string read;
        uint64_t number = 0;
        for (const auto chunk = file->GetChildren(); chunk->IsValid(); chunk->MoveNext()) {
            const ItemUid uid{Common::ToUtf16String(number), 12};
            EXPECT_EQ(chunk->GetValue()->GetUid(), uid);
            EXPECT_EQ(ReadItemProperties(*chunk->GetValue(), 3),
                      PropertyTree({{"ChunkNo", number}}));
            const std::string bytes = ReadBlob(*chunk->GetValue());
            EXPECT_EQ(ReadBlob(*file->GetChild(uid)), bytes);
            read += bytes;
            ++number;
        }
        EXPECT_EQ(read, text);
        EXPECT_EQ(number, count);
        // Numbers run from 0 to count - 1 and have one spelling each: 00 isn't another way to
        // write 0.
        for (const String& name :
             {Common::ToUtf16String(count), String(u"00"), String(u"-1"), String(u"0a"), String()})
            EXPECT_EQ(file->GetChild({name}), nullptr);
    }
}

// What is missing must not look like the end.
TEST_F(FileItemReadersTest, AFileThatWasCutIsAnError) {
    // The second chunk has 10 bytes. Both readers are made while they are all there; then 5 are
    // cut off, so the whole file and chunk 1 end too early.
    slice->Write("file", std::string(kChunkSize + 10, 'x'));
    const auto solid = CreateAaibSolidFileReader(files, {.Path = u"/file"});
    const auto chunk = CreateAaibSplitFileReader(files, {.Path = u"/file"})->GetChild({u"1"});
    std::filesystem::resize_file(slice->folder.Path() / "view/file", kChunkSize + 5);
    for (const auto& item : {solid, chunk})
        EXPECT_TRUE(ThrownError([&] { ReadBlob(*item); }).FindByCode(0x40002));
}

}  // namespace
}  // namespace VizOdiziv
