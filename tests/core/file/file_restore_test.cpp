#include "core/file/file_restore.h"

#include <gmock/gmock.h>

#include <functional>

#include "core/file/backup_chunks.h"
#include "core/file/read_all_text.h"
#include "support/disk_faults.h"

namespace Common {
namespace {

using testing::ElementsAre;
using enum ChunkKind;

class Restore : public PosixFolder {
protected:
    // Gives the code of the error.
    uint32_t Run(const String& name, Chunks chunks, uint32_t flags = 0) {
        MemoryChunkReader reader(std::move(chunks));
        reader.last_error = reader_error_;
        RstrIoctlRequest request(reader, name);
        request.Flags = flags;
        request.Callback = callback_;
        dir_->IOCTL(request);
        return dir_->TakeError().GetCode();
    }

    static Chunks BackUp(rio_dir& directory, i_dir::iterator& entry) {
        MemoryChunkWriter writer;
        const auto identifier = entry.GetIdentifier();
        BkupIoctlRequest request(writer);
        request.Entry = identifier.get();
        directory.IOCTL(request);
        EXPECT_FALSE(directory.TakeError());
        return writer.chunks;
    }

    // Copies what is in one directory to another through backup and restore.
    static void Copy(rio_dir& from, rio_dir& to) {
        for (const auto entry = from.GetIterator(); entry->IsOk(); entry->Next()) {
            MemoryChunkReader reader(BackUp(from, *entry));
            RstrIoctlRequest request(reader, entry->GetName());
            to.IOCTL(request);
            EXPECT_FALSE(to.TakeError()) << Utf8FromUtf16(entry->GetName());
            if (IsDirectory(entry->GetType()))
                Copy(*from.OpenDir(*entry), *to.OpenDir(entry->GetName()));
        }
    }

    static std::string File(uint32_t mode) { return Bytes(20, 0, getuid(), getgid(), mode); }
    static constexpr uint32_t kCorrupted = Messages::FileCorrupted.code;

    BackupCallback* callback_ = nullptr;
    Error reader_error_;
};

TEST_F(Restore, GivesBackWhatWasBackedUp) {
    Shell(R"sh(
        umask 022; mkdir -p from/sub/deep to; cd from
        head -c 100000 /dev/urandom > sub/random; chmod 4751 sub/random
        truncate -s 300000 hole; echo x >> hole; truncate -s 900000 hole
        touch empty; setfattr -n user.empty empty
        echo odd > "$(printf 'caf\351 \n"*\\')"; echo wide > 'тест 𝄞'
        echo old > old; setfattr -n user.name -v value old
        ln -s /nowhere/тест link; ln -s sub dirlink; mkfifo -m 620 fifo
        chmod 1777 sub; setfattr -n user.dir -v 0x00ff00 sub
        if [ $(id -u) = 0 ]; then
            chmod 0 empty
            mknod -m 604 device c 1 3
            chown 12:34 old sub/random; chown -h 56:78 link; chown 9:8 sub/deep
            chmod 6711 old; setfattr -h -n trusted.link -v 1 link
            setfattr -n security.capability -v 0x0100000200040000000000000000000000000000 sub/random
            acl=0x020000000100060
            acl=${acl}0ffffffff02000600e903000004000400ffffffff10000600ffffffff20000000ffffffff
            setfattr -n system.posix_acl_access -v $acl hole
            setfattr -n system.posix_acl_default -v $acl sub
        fi
        touch -d '1931-05-06 07:08:09.123' old; touch -h -d '1999-01-02 03:04:05.678' link; sync)sh");
    Copy(*dir_->OpenDir(u"from"), *dir_->OpenDir(u"to"));
    EXPECT_EQ(Shell("diff -r --no-dereference -x fifo -x device from to"), "");
    for (const std::string command : {
             "find . -print0 | sort -z | xargs -0 getfattr -h -d -m - -e hex",
             "find . -mindepth 1 -printf '%y%m %U:%G %l %P\\n' | sort",
             "find . ! -type d -exec stat -c '%.3Y %b %n' {} + | sort",
             "stat -c %t:%T device",
         }) {
        const std::string expected = Shell("cd from; " + command);
        EXPECT_GT(expected.size(), 3u);
        EXPECT_EQ(Shell("cd to; " + command), expected);
    }
}

// Those of a directory that is there, and those that XFS shows twice.
TEST_F(Restore, LeavesNoAccessListThatTheBackupDoesNotHave) {
    if (getuid() != 0) GTEST_SKIP() << "needs attributes of the system";
    Shell(R"sh(
        mkdir -p from/dir to/dir; setfattr -n trusted.SGI_ACL_FILE -v 0x00 from/dir
        acl=0x0200000001000700ffffffff02000700e9030000
        acl=${acl}04000500ffffffff10000700ffffffff20000500ffffffff
        for kind in access default; do setfattr -n system.posix_acl_$kind -v $acl to/dir; done)sh");
    EXPECT_NE(Shell("getfattr -d -m - to/dir"), "");
    Copy(*dir_->OpenDir(u"from"), *dir_->OpenDir(u"to"));
    EXPECT_EQ(Shell("getfattr -d -m - to/dir; stat -c %a to/dir"), "755\n");
}

TEST_F(Restore, StaysInTheDirectory) {
    Shell("mkdir in victim; echo secret > victim/file; chmod 600 victim/file");
    const std::string victim = Shell("ls -lR --full-time victim");
    dir_ = dir_->OpenDir(u"in");
    const Chunks file = {{PlainData, "evil"}, {UnixInfo, File(0666)}};
    const Chunks dir = {{Attributes, Bytes(0x10)}, {UnixInfo, Bytes(20, 128, 0, 0, 0777)}};
    for (const char16_t* name : {u"..", u"../victim", u"../victim/file", u"/tmp", u"a/b"}) {
        EXPECT_EQ(Run(name, file), Messages::InvalidUsage.code);
        EXPECT_EQ(Run(name, dir), Messages::InvalidUsage.code);
    }
    EXPECT_NE(Run(String(u"x\0y", 3), file), 0u);

    Shell("ln -s ../victim/file in/file; ln -s ../victim/new in/new; ln -s ../victim in/dir");
    EXPECT_EQ(Run(u"file", file), 0u);
    EXPECT_EQ(Run(u"new", {}), 0u);
    EXPECT_EQ(Run(u"dir", dir), 0u);
    EXPECT_EQ(Shell("ls -lR --full-time victim"), victim);
    EXPECT_EQ(Shell("cat in/file; find in -mindepth 1 -printf '%y%m %f\\n' | sort"),
              "evild777 dir\nf644 new\nf666 file\n");
}

TEST_F(Restore, HidesTheDataUntilTheModeIsSet) {
    struct Watcher final : BackupCallback {
        void ReportProgress(uint64_t) override { modes += get_mode(); }
        bool IsCanceled() override { return false; }
        int AskOnSecurityError(const String&, const Error&) override { return 0; }
        std::function<std::string()> get_mode;
        std::string modes;
    } watcher;
    const auto mode = [this] { return Shell("stat -c %a file"); };
    watcher.get_mode = [this] { return Shell("find . -type f ! -name file -printf '%m '"); };
    callback_ = &watcher;
    const mode_t old_mask = umask(027);

    EXPECT_EQ(Run(u"file", {{PlainData, "x"}, {UnixInfo, File(0604)}}), 0u);
    EXPECT_EQ(mode(), "604\n");
    EXPECT_EQ(Run(u"file", {{PlainData, "y"}}), 0u);
    EXPECT_EQ(mode(), "640\n") << "that of a new file";
    EXPECT_EQ(watcher.modes, "600 600 ");
    umask(old_mask);
}

// Its user may have it open, and it may be linked to a snapshot.
TEST_F(Restore, LeavesTheOldFileAlone) {
    Shell("echo old > file; ln file snapshot");
    const auto open_before = dir_->OpenI(u"file", kShared);
    EXPECT_EQ(Run(u"file", {{PlainData, "secret"}, {UnixInfo, File(0600)}}), 0u);
    EXPECT_EQ(Shell("cat file snapshot"), "secretold\n");
    EXPECT_EQ(ReadAllBytes(*open_before), "old\n");
}

TEST_F(Restore, CreatesOneKindOfEntry) {
    const std::string fifo = Bytes(20, 3, getuid(), getgid(), 0600);
    EXPECT_EQ(Run(u"none", {}), 0u);
    EXPECT_EQ(Run(u"fifo", {{UnixInfo, fifo}, {PlainData, "ignored"}}), 0u);
    EXPECT_EQ(Run(u"any", {{UnixInfo, Bytes(20, 3, -1, -1, -1)}}), 0u);
    EXPECT_EQ(Run(u"x", {{PlainData, "first"}, {UnixInfo, fifo}}), kCorrupted);
    EXPECT_EQ(Run(u"x", {{PlainData, ""}, {Attributes, Bytes(0x10)}}), kCorrupted);
    EXPECT_EQ(Run(u"x", {{Reserved, ""}}), Messages::NotSupported.code);
    EXPECT_EQ(Run(u"fifo", {{Attributes, Bytes(0x10)}}), Messages::FileExists.code);
    EXPECT_EQ(Run(u"none", {{Attributes, Bytes(0x10)}}), Messages::FileExists.code);
    EXPECT_EQ(Run(u"fifo", {{UnixInfo, fifo}}), Messages::FileExists.code);
    EXPECT_EQ(Run(u".", {{Attributes, Bytes(0x10)}, {UnixInfo, Bytes(20, 128, -1, -1, 0710)}}), 0u);
    EXPECT_EQ(Shell("find . -printf '%y%m %s %P\\n' | grep -v ^d | sort; stat -c %a ."),
              "f644 0 none\np600 0 fifo\np644 0 any\n710\n");
}

std::string Stream(uint32_t id, int64_t size, uint32_t name_size = 0) {
    return Bytes(id, 0, size, name_size);
}

TEST_F(Restore, ReadsStreamsWithHoles) {
    const std::string data = Stream(1, 10) + "0123456789";
    const std::string other = Stream(7, 3, 2) + "nnccc";
    const std::string block = Stream(9, 13) + Bytes(int64_t{100}) + "block";
    EXPECT_EQ(Run(u"a", {{WindowsStream, other + data + other + block}}), 0u);
    EXPECT_EQ(Shell("tr '\\0' . < a"), "0123456789" + std::string(90, '.') + "block");
    const std::string alternate = Stream(4, 3, 2) + "nnccc" + block;
    EXPECT_EQ(Run(u"a", {{WindowsStream, data + alternate}}), 0u);
    EXPECT_EQ(Shell("cat a"), "0123456789") << "the block belongs to the alternate stream";
    EXPECT_EQ(Run(u"a", {{WindowsStream, data + Stream(9, 8) + Bytes(int64_t{4096})}}), 0u);
    EXPECT_EQ(Shell("stat -c %s a; tr -d '\\0' < a"), "4096\n0123456789");
}

TEST_F(Restore, RefusesDamagedChunksAndLeavesTheOldFile) {
    Shell("echo old > x");
    constexpr int64_t kHuge = 0x7FFFFFFFFFFFFFFF;
    constexpr uint32_t kEnd = Messages::EndOfFile.code;
    const std::string data = Stream(1, 1) + "x";
    const struct {
        ChunkKind kind;
        std::string bytes;
        uint32_t expected;
    } cases[] = {
        {Attributes, "abc", kEnd},
        {Times, Bytes(int64_t{1}), kEnd},
        {UnixInfo, "", kEnd},
        {UnixInfo, Bytes(19, 0, 0, 0, 0), kCorrupted},
        {UnixInfo, Bytes(-1, 0, 0, 0, 0), kCorrupted},
        {UnixInfo, Bytes(28, 0, 0, 0, 0, 0), kEnd},
        {UnixInfo, Bytes(24, 1, 0, 0, 0, 0), kCorrupted},
        {UnixInfo, Bytes(20, 5, 0, 0, 0), kCorrupted},
        {UnixInfo, Bytes(24, 5, 0, 0, 0, uint16_t{1}, u'a'), kCorrupted},
        {ExtendedAttributes, "abc", kEnd},
        {ExtendedAttributes, Bytes(uint16_t{7}, uint64_t(-1)) + "user.x", kCorrupted},
        {ExtendedAttributes, Bytes(uint16_t{7}, uint64_t{9}) + "user.x", kEnd},
        {WindowsStream, data + "x", kEnd},
        {WindowsStream, Stream(1, 5) + "x", kEnd},
        {WindowsStream, Stream(1, -1), kCorrupted},
        {WindowsStream, Stream(7, -1, 1), kCorrupted},
        {WindowsStream, Stream(7, kHuge, ~0u), kEnd},
        {WindowsStream, Stream(9, 7), kCorrupted},
        {WindowsStream, data + data, kCorrupted},
        {WindowsStream, Stream(9, 9) + Bytes(kHuge) + "x", kCorrupted},
        {WindowsStream, Stream(9, 9) + Bytes(int64_t{-1}) + "x", kCorrupted},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Run(u"x", {{c.kind, c.bytes}}), c.expected)
            << int(c.kind) << " " << testing::PrintToString(c.bytes);
        EXPECT_EQ(Shell("ls -A; cat x"), "x\nold\n");
    }

    reader_error_ = Error(Messages::CannotReadFile);
    EXPECT_EQ(Run(u"x", {{PlainData, "cut"}}), Messages::CannotReadFile.code);
    EXPECT_EQ(Shell("ls -A; cat x"), "x\nold\n");
}

TEST_F(Restore, LeavesTheOldFileWhenTheDiskIsFull) {
    const auto restore = [this] {
        if (const uint32_t code = Run(u"x", {{PlainData, "new"}})) throw Error(code);
    };
    for (size_t point = 0;; point += 2) {
        Shell("echo old > x");
        const FaultyRun run = RunWithFault(DiskFault::FULL, point, restore);
        EXPECT_EQ(Shell("ls -A; cat x"), run.is_successful ? "x\nnew" : "x\nold\n") << point;
        if (!run.was_reached) break;
    }
}

TEST_F(Restore, CanBeCancelledAndTellsProgress) {
    Observer observer;
    callback_ = &observer;
    const Chunks chunks = {{PlainData, std::string(20000, 'x')}, {UnixInfo, File(0600)}};
    EXPECT_EQ(Run(u"x", chunks), 0u);
    EXPECT_THAT(observer.progress, ElementsAre(16384, 3616));
    Shell("echo old > x");
    for (const size_t count : {1, 2}) {
        observer = {};
        observer.cancel_after = count;
        EXPECT_EQ(Run(u"x", chunks), Messages::Canceled.code);
        EXPECT_EQ(Shell("ls -A; cat x"), "x\nold\n");
    }
}

TEST_F(Restore, SkipsTimesAndForeignAttributesOnly) {
    const std::string times = Bytes(int64_t{1000}, int64_t{0});
    EXPECT_EQ(Run(u"x", {{Times, times}}), 0u);
    EXPECT_EQ(Shell("stat -c '%Y %X' x"), "1 1\n");
    EXPECT_EQ(Run(u"x", {{Times, times}}, RstrIoctlRequest::kNoTimes), 0u);
    EXPECT_NE(Shell("stat -c %Y x"), "1\n");

    const std::string unsupported =
        Bytes(uint16_t{10}, uint64_t{1}) + std::string("unknown.x\0v", 11);
    EXPECT_EQ(Run(u"x", {{ExtendedAttributes, unsupported}}), Messages::NotSupported.code);
    const std::string foreign = Bytes(uint16_t{8}, uint64_t{1}) + std::string("btrfs.x\0v", 9);
    EXPECT_EQ(Run(u"x", {{ExtendedAttributes, foreign}}), 0u);
    EXPECT_EQ(Shell("ls -A"), "x\n");
}

// Without the rights to give a file away.
TEST_F(Restore, AsksWhetherTheOwnerMatters) {
    if (getuid() != 0) GTEST_SKIP() << "needs another user to become";
    Shell("chmod 777 .");
    ASSERT_EQ(seteuid(12345), 0);
    const Chunks chunks = {{PlainData, "x"}, {UnixInfo, Bytes(20, 0, 0, 0, 04755)}};
    EXPECT_EQ(Run(u"alone", chunks), 0u);
    Observer observer;
    callback_ = &observer;
    EXPECT_EQ(Run(u"refused", chunks), Messages::FileAccessDenied.code);
    EXPECT_EQ(observer.question.GetCode(), Messages::SecurityErrorOnWriting.code);
    observer.answer = BackupCallback::kForgive;
    EXPECT_EQ(Run(u"forgiven", chunks), 0u);
    ASSERT_EQ(seteuid(0), 0);
    EXPECT_EQ(Shell("stat -c '%a %u %n' *"), "755 12345 alone\n755 12345 forgiven\n");
}

}  // namespace
}  // namespace Common
