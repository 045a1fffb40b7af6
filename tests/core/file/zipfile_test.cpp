/*
 * Packs files with the zip program, opens the archives from disk or memory and compares what is
 * read with the files themselves. Later tests alter single bytes at known positions. If the end
 * record or the directory is wrong, no archive is opened at all. If one member is damaged, the
 * archive stays usable and the error is found in the file opened for that member.
 */
#include "core/file/zipfile.h"

#include <algorithm>
#include <cstring>

#include "core/file/posix_folder.h"

namespace Common {
namespace {

// Keeps its own copy of the bytes, so the string it was made from may go away. A position behind
// the end is allowed and reads nothing; a negative one sets an error, after which reads give
// nothing either.
class MemoryFile final : public ri_file {
public:
    explicit MemoryFile(std::string bytes) : bytes_(std::move(bytes)) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = IsOk() && position_ < bytes_.size()
                    ? bytes_.copy(static_cast<char*>(buffer), size, position_)
                    : 0;
        position_ += count;
    }
    uint64_t Seek(int64_t position) override {
        if (position < 0) SetError(Error(Messages::CannotSeekFile));
        return position_ = position;
    }
    // The sum is unsigned but arrives in Seek as a signed number: from position 5 a distance of -7
    // wraps around and becomes -2, which is refused.
    uint64_t SeekRel(int64_t distance) override { return Seek(position_ + distance); }
    uint64_t SeekEnd(int64_t distance) override { return Seek(bytes_.size() + distance); }

private:
    const std::string bytes_;
    uint64_t position_ = 0;
};

std::unique_ptr<i_dir> OpenZip(const std::string& bytes) {
    return OpenZipDirectory(std::make_unique<MemoryFile>(bytes));
}

// Reads to the end in pieces of that size; an error stays in the file.
std::string ReadAll(i_file& file, size_t piece = 5000) {
    std::string all, buffer(piece, 0);
    size_t count = 0;
    do {
        file.Read(buffer.data(), piece, count);
        all.append(buffer, 0, count);
    } while (count != 0 && file.IsOk());
    return all;
}

class Zip : public PosixFolder {
protected:
    // One stored member "a" of the text "text": its local header begins at 0, its data at 31, the
    // central directory at 35 and the end record at 82.
    const std::string small_archive_ = Shell("printf text > a; zip -q0X small a; cat small.zip");
};

TEST_F(Zip, ReadsWhatTheZipProgramWrites) {
    const std::string names[] = {"empty", "Folder/Long.txt", "short"};
    Shell("touch empty; mkdir Folder; seq 40000 > Folder/Long.txt; printf short > short");
    const std::string files = " z.zip empty Folder/Long.txt short;";
    // The fourth command puts other text before the archive, so the offsets recorded in it no
    // longer count from the start of the file.
    const std::string commands[] = {
        "zip -0" + files,
        "zip -9" + files,
        "zip -fd" + files,  // the sizes follow the data
        "zip" + files + "seq 20000 | cat - z.zip > y; mv y z.zip",
        "zip" + files + "seq 30 | zip -z z.zip",  // a comment
    };
    for (const std::string& command : commands) {
        SCOPED_TRACE(command);
        Shell("rm -f z.zip;" + command);
        const auto zip = OpenZipDirectory(dir_->OpenI(u"z.zip", kShared));
        ASSERT_TRUE(zip);
        const auto entry = zip->GetIterator();
        for (const std::string& name : names) {
            const std::string content = Shell("cat " + name);
            EXPECT_EQ(entry->GetName(), Utf16FromUtf8(name));
            EXPECT_EQ(entry->GetEntrySize(), content.size());
            const auto again = zip->GetIterator(*entry->GetIdentifier());
            // The long text has 228,894 bytes, so the pieces are a single byte, a part of it and
            // more than the whole.
            for (const size_t piece : {1, 5000, 1000000}) {
                const auto file = zip->OpenI(*again, kShared);
                EXPECT_EQ(ReadAll(*file, piece), content);
                EXPECT_TRUE(file->IsOk());
            }
            entry->Next();
        }
        EXPECT_EQ(entry->TakeError().GetCode(), 0x40002u);
    }
}

TEST_F(Zip, FindsNamesInAnyCaseAndWithEitherSlash) {
    const auto zip = OpenZip(Shell("mkdir B; mv a B/c.txt; zip -q z B/c.txt; cat z.zip"));
    ASSERT_TRUE(zip);
    EXPECT_FALSE(zip->OpenI(u"c.txt", kShared));
    EXPECT_EQ(zip->TakeError().GetCode(), 0x40002u);
    EXPECT_FALSE(zip->OpenDir(u"B"));
    EXPECT_EQ(zip->TakeError().GetCode(), 0x4000Eu);

    const auto file = zip->OpenDir(u".")->OpenI(u"b\\C.TXT", kShared);
    ASSERT_TRUE(file);
    EXPECT_EQ(ReadAll(*file), "text");
}

TEST_F(Zip, RefusesAnArchiveThatDoesNotFitItsEndRecord) {
    ASSERT_EQ(small_archive_.size(), 104u);
    ASSERT_TRUE(OpenZip(small_archive_));

    // Positions from 82 lie in the end record, those from 35 in the only directory entry. In the
    // case that wraps, the size 47 and the offset 2^32 - 32 add up to 15 in 32 bits. The entry
    // ends exactly at 82, so even a comment of one byte leaves the directory.
    const struct {
        const char* what;
        size_t position;
        std::string bytes;
    } lies[] = {
        {"another disk", 82 + 4, "\1"},
        {"a directory on another disk", 82 + 6, "\1"},
        {"entries on other disks", 82 + 10, "\2"},
        {"no entries", 82 + 8, std::string(4, 0)},
        {"more entries than the directory holds", 82 + 8, {2, 0, 2, 0}},
        {"a size and an offset whose sum wraps", 82 + 12, {47, 0, 0, 0, -32, -1, -1, -1}},
        {"another place for the directory", 82 + 12, {46, 0, 0, 0, 34}},
        {"a name that leaves the directory", 35 + 28, "\xFF"},
        {"a comment that leaves the directory", 35 + 32, "\1"},
    };
    for (const auto& lie : lies) {
        std::string bytes = small_archive_;
        bytes.replace(lie.position, lie.bytes.size(), lie.bytes);
        EXPECT_FALSE(OpenZip(bytes)) << lie.what;
    }
    // The end record now begins 22 + 65535 = 65557 bytes before the end, though it still announces
    // no comment.
    EXPECT_FALSE(OpenZip(small_archive_ + std::string(65535, ' '))) << "too far from the end";
}

TEST_F(Zip, KeepsTheErrorOfADamagedMemberInItsFile) {
    // The offset of the local header is stored from 35 + 42 with its lowest byte first. A 1 there
    // points into the middle of the header's signature, and a 1 at 35 + 45 means 16,777,216, far
    // behind the 104 bytes. "Text" is as long as "text", so only the checksum can tell them apart.
    constexpr struct {
        const char* what;
        size_t position;
        char byte;
        uint32_t code;
    } kDamages[] = {
        {"an unknown method", 35 + 10, 12, 0x4000E},
        {"another method in the local header", 8, 8, 0x4000D},
        {"another size in the local header", 22, 5, 0x4000D},
        {"no local header there", 35 + 42, 1, 0x4000D},
        {"a local header behind the end", 35 + 45, 1, 0x40001},
        {"changed data", 31, 'T', 0x4000D},
    };
    for (const auto& damage : kDamages) {
        std::string bytes = small_archive_;
        bytes[damage.position] = damage.byte;
        const auto zip = OpenZip(bytes);
        ASSERT_TRUE(zip) << damage.what;
        const auto file = zip->OpenI(u"a", kShared);
        // Just the 4 bytes of the member are asked for, so the error must be there without another
        // read that finds the end.
        char text[4];
        Read(*file, text, sizeof text);
        EXPECT_EQ(file->TakeError().GetCode(), damage.code) << damage.what;
        EXPECT_TRUE(zip->IsOk()) << damage.what;
    }
}

TEST_F(Zip, NeverGivesWrongDataForADamagedArchive) {
    const std::string whole = Shell("seq 300 > a; zip -qX z a; cat z.zip");
    const std::string text = Shell("cat a");
    // Each round tries one flipped bit, for example bit 13 as the value 32 in byte 1, and the
    // archive cut off before that byte. Refusing the archive or the member is fine; other text
    // without an error is not.
    for (size_t bit = 0; bit < whole.size() * 8; ++bit) {
        std::string changed = whole;
        changed[bit / 8] ^= 1 << bit % 8;
        for (const std::string& damaged : {changed, whole.substr(0, bit / 8)}) {
            const auto zip = OpenZip(damaged);
            const auto file = zip ? zip->OpenI(*zip->GetIterator(), kShared) : nullptr;
            if (!file) continue;
            EXPECT_TRUE(ReadAll(*file) == text || file->HasError()) << "bit " << bit;
        }
    }
}

}  // namespace
}  // namespace Common
