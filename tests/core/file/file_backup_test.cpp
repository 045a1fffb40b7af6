/*
 * Backs up entries of a temporary folder and checks which chunks come out, their bytes, and the
 * errors left in the folder object. Run() sends a BkupIoctlRequest through the folder's IOCTL; the
 * chunks gather in `writer_` while `observer_` hears of the progress. Other tests build the
 * request themselves to change the entry from a callback while its backup runs. The last ones take
 * away descriptors, readable attributes or space.
 */
#include "core/file/file_backup.h"

#include <gmock/gmock.h>

#include <functional>

#include "core/file/backup_chunks.h"

namespace Common {
namespace {

using testing::ElementsAre;
using enum ChunkKind;

class Backup : public PosixFolder {
protected:
    // Backs up an entry, or the folder itself without a name.
    Chunks Run(const String& name, uint32_t flags = 0) {
        // A null entry asks for the folder itself. The identifier must live until IOCTL returns,
        // since the request holds a bare pointer to it.
        const auto entry = name.empty() ? nullptr : dir_->GetIterator(name)->GetIdentifier();
        BkupIoctlRequest request(writer_);
        request.Entry = entry.get();
        request.Flags = flags;
        request.Callback = &observer_;
        dir_->IOCTL(request);
        // Emptying the writer lets each run start anew. An error stays in `dir_` until TakeError()
        // fetches it.
        return std::exchange(writer_.chunks, {});
    }

    static std::vector<ChunkKind> KindsOf(const Chunks& chunks) {
        std::vector<ChunkKind> kinds;
        for (const auto& chunk : chunks)
            if (chunk.first != InodeFlags) kinds.push_back(chunk.first);  // up to the file system
        return kinds;
    }

    MemoryChunkWriter writer_;
    Observer observer_;
};

TEST_F(Backup, WritesTheChunksThatAnEntryHas) {
    Shell("touch empty; mkdir dir; mkfifo fifo; ln -s ab link");
    constexpr uint32_t kNoData = BkupIoctlRequest::kNoData, kOnlyData = BkupIoctlRequest::kOnlyData;
    // kNoData drops the data alone, and kOnlyData keeps the extended attributes beside it. A fifo
    // has no data, and directories have no times either. The chunk of extended attributes comes
    // even where the test has set none.
    const struct {
        String name;
        uint32_t flags;
        std::vector<ChunkKind> expected;
    } cases[] = {
        {u"empty", 0, {Attributes, PlainData, Times, UnixInfo, ExtendedAttributes}},
        {u"empty", kNoData, {Attributes, Times, UnixInfo, ExtendedAttributes}},
        {u"empty", kOnlyData, {PlainData, ExtendedAttributes}},
        {u"fifo", 0, {Attributes, Times, UnixInfo, ExtendedAttributes}},
        {u"dir", 0, {Attributes, UnixInfo, ExtendedAttributes}},
        {u"", 0, {Attributes, UnixInfo, ExtendedAttributes}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(KindsOf(Run(c.name, c.flags)), c.expected) << Utf8FromUtf16(c.name) << c.flags;
        EXPECT_TRUE(dir_->IsOk());
    }
}

TEST_F(Backup, LaysOutEachChunk) {
    Shell(
        "echo -n data > file; chmod 640 file; touch -d @1.5 file; setfattr -n user.x -v abc file; "
        "ln -s ab link; touch -h -d @-1 link; mkdir dir; touch -d @0 oldest");
    const auto file = Run(u"file");
    EXPECT_EQ(file[0].second, Bytes(0));
    EXPECT_EQ(file[1].second, "data");
    // Times are in milliseconds, so 1.5 seconds give 1500.
    EXPECT_EQ(file[2].second, Bytes(uint64_t{1500}, uint64_t{0}));
    // The first number is the size of the chunk: five numbers of four bytes make 20. The last one
    // is the mode, a regular file with 640.
    EXPECT_EQ(file[3].second, Bytes(20, 0, getuid(), getgid(), 0100640));
    // The name counts 7 bytes with its final zero, the value 3. The string needs its length of 10
    // because it would otherwise end at the inner zero.
    EXPECT_EQ(file[4].second, Bytes(uint16_t{7}, uint64_t{3}) + std::string("user.x\0abc", 10));

    // A link has no data chunk, so its times are at index 1 and its Unix information at 2.
    const auto link = Run(u"link");
    EXPECT_EQ(link[1].second, Bytes(int64_t{-1000}, uint64_t{0}));
    // 28 is the 20 from above, 2 for the length and 6 for the target in UTF-16 with a final zero,
    // which the length of 2 leaves out.
    EXPECT_EQ(link[2].second,
              Bytes(28, 5, getuid(), getgid(), 0120777, uint16_t{2}, u'a', u'b', u'\0'));
    EXPECT_EQ(Run(u"dir")[0].second, Bytes(0x10));
    EXPECT_EQ(Run(u"oldest")[2].second, Bytes(uint64_t{1}, uint64_t{0})) << "0 is no time";

    // Not every file system knows this flag, so the check depends on whether chattr says nothing.
    if (Shell("chattr +d dir") == "") {
        const auto dir = Run(u"dir");
        uint32_t flags = 0;
        dir.back().second.copy(reinterpret_cast<char*>(&flags), sizeof flags);
        EXPECT_EQ(dir.back().first, InodeFlags);
        EXPECT_TRUE(flags & 0x40) << "no dump";
    }
}

TEST_F(Backup, TellsAndStopsTheProgressOfTheData) {
    Shell("head -c 40000 /dev/zero > file");
    EXPECT_EQ(Run(u"file")[1].second.size(), 40000u);
    // Reports are running totals in steps of 16384 bytes, and the last step has the remaining
    // 7232.
    EXPECT_THAT(observer_.progress, ElementsAre(16384, 32768, 40000));

    // The old reports must go, or the new limit would be reached before the first byte.
    observer_ = {};
    observer_.cancel_after = 1;
    // The data chunk is the last one and holds one step, so nothing is written after the
    // cancellation.
    EXPECT_EQ(Run(u"file").back().second.size(), 16384u);
    const Error error = dir_->TakeError();
    EXPECT_EQ(error.GetCode(), Messages::CannotBackUpFile.code);
    EXPECT_EQ(error.GetWideParameter("path"), dir_->GetDirPath());
    EXPECT_EQ(error.GetWideParameter("name"), String(u"file"));
    EXPECT_EQ(error.GetReason().GetCode(), Messages::Canceled.code);
}

// The file may be anybody's, who puts a link in its place.
TEST_F(Backup, StaysWithTheEntryThatItOpened) {
    struct Swapper final : BackupCallback {
        void ReportProgress(uint64_t) override { swap(); }
        bool IsCanceled() override { return false; }
        int AskOnSecurityError(const String&, const Error&) override { return 0; }
        std::function<void()> swap;
    } swapper;
    // This runs once data has been read, so the chunks that follow are written while the name
    // already leads to `other`. A backup that went by name would then pick up the flag of that
    // file.
    swapper.swap = [this] { Shell("rm file; ln -s other file"); };
    if (Shell("echo own > file; touch other; chattr +d other") != "") GTEST_SKIP() << "needs flags";
    const auto entry = dir_->GetIterator(u"file")->GetIdentifier();
    BkupIoctlRequest request(writer_);
    request.Entry = entry.get();
    request.Callback = &swapper;
    dir_->IOCTL(request);
    EXPECT_EQ(writer_.chunks[1].second, "own\n");
    // The flag 0x40 is in the lowest byte, which comes first. If the file system gives no flags,
    // the last chunk is of another kind and the check passes.
    const auto& [kind, flags] = writer_.chunks.back();
    EXPECT_FALSE(kind == InodeFlags && flags[0] & 0x40) << "those of the other file";
}

// As an archive does in the folder that it is to hold.
TEST_F(Backup, EndsWhereAGrowingFileEndedBefore) {
    struct Writer final : BackupCallback {
        void ReportProgress(uint64_t) override {}
        // The file grows by 20000 bytes at each question, so a backup that followed the end would
        // never finish; the count of 20 cancels it and the error fails the test.
        bool IsCanceled() override { return append(), ++calls > 20; }
        int AskOnSecurityError(const String&, const Error&) override { return 0; }
        std::function<void()> append;
        int calls = 0;
    };
    for (const bool is_new : {false, true}) {
        Writer writer;
        writer.append = [this] { Shell("head -c 20000 /dev/zero >> log"); };
        Shell("rm -f log; touch log");
        // One file has 20000 bytes before the backup starts. The other is empty then, and is
        // expected to end after a single addition.
        if (!is_new) writer.append();
        const auto entry = dir_->GetIterator(u"log")->GetIdentifier();
        BkupIoctlRequest request(writer_);
        request.Entry = entry.get();
        request.Callback = &writer;
        dir_->IOCTL(request);
        EXPECT_FALSE(dir_->TakeError());
        EXPECT_EQ(std::exchange(writer_.chunks, {})[1].second.size(), 20000u) << is_new;
    }
}

// Files that the system makes up have no size, but data.
TEST_F(Backup, ReadsFilesWithoutASize) {
    dir_ = dir_->OpenDir(u"/proc/self");
    EXPECT_FALSE(Run(u"status")[1].second.empty());
}

TEST_F(Backup, FailsForALinkThatCannotBeRead) {
    const pid_t ended = fork();
    if (ended == 0) _exit(0);
    siginfo_t end;
    // WNOWAIT leaves the ended child unreaped, so its folder in /proc remains although the link to
    // its program can't be read. The waitpid below finally reaps it.
    ASSERT_EQ(waitid(P_PID, ended, &end, WEXITED | WNOWAIT), 0);
    dir_ = dir_->OpenDir(Utf16FromUtf8("/proc/" + std::to_string(ended)));
    Run(u"exe");  // which leads nowhere any more
    EXPECT_EQ(dir_->TakeError().GetReason().GetCode(), Messages::CannotReadFile.code);
    waitpid(ended, nullptr, 0);
}

TEST_F(Backup, FailsWithoutADescriptorForTheAttributes) {
    Shell("touch file; setfattr -n user.x -v abc file");
    // The first error of a process needs descriptors, and so do the sanitizer's first checks.
    Run(u"file");
    EXPECT_EQ(dir_->OpenI(u"missing", kShared), nullptr);
    // These are the two lowest free numbers. If they are 5 and 6, a limit of 6 leaves just 5 once
    // both are closed, so the entry opens but its attributes find no descriptor.
    const int first = dup(0), second = dup(0);
    const FewDescriptors one(second);  // `first`, which the entry takes
    close(first);
    close(second);
    Run(u"file", BkupIoctlRequest::kNoData);
    EXPECT_EQ(dir_->TakeError().GetCode(), Messages::CannotReadFile.code);
}

// Without them somebody could get in whom an access list keeps out.
TEST_F(Backup, FailsForAttributesThatCannotBeListed) {
    // More names than the system gives, which only some file systems can hold.
    const std::string folder = Shell("mktemp -d -p /dev/shm | tr -d '\\n'");
    // Each name takes 8 + 240 characters and a zero, so 300 of them need 74,700 bytes, more than
    // the 65,536 that Linux lists at once.
    const std::string failure = Shell("cd " + folder + R"( && touch file && { echo '# file: file'
        for i in $(seq 300); do printf 'trusted.%0240d="x"\n' $i; done; } | setfattr --restore=-)");
    dir_ = dir_->OpenDir(Utf16FromUtf8(folder));
    Run(u"file");
    // If the names could not be set, the backup must succeed instead. The folder is removed before
    // the skip, which leaves the test at once.
    EXPECT_EQ(dir_->TakeError().GetCode(), failure.empty() ? Messages::CannotReadFile.code : 0);
    Shell("rm -r " + folder);
    if (!failure.empty()) GTEST_SKIP() << failure;
}

TEST_F(Backup, FailsWithItsWriter) {
    Shell("echo 12345 > file; setfattr -n user.x -v $(printf %100s | tr ' ' x) file");
    // The data has 6 bytes with its line break, one more than fits, while the 4 bytes of the chunk
    // before it do fit.
    writer_.limit = 5;
    Run(u"file");
    EXPECT_EQ(dir_->TakeError().GetReason().GetCode(), Messages::DiskFull.code);
    // Now the data passes, but the attribute needs 2 + 8 + 7 + 100 = 117 bytes. This error comes
    // out directly, not as the reason of another.
    writer_.limit = 50;
    Run(u"file");
    EXPECT_EQ(dir_->TakeError().GetCode(), Messages::DiskFull.code) << "of the attributes";
}

}  // namespace
}  // namespace Common
