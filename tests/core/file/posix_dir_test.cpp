#include "core/file/posix_dir.h"

#include <gmock/gmock.h>

#include <functional>
#include <future>

#include "core/file/posix_file.h"
#include "core/file/posix_folder.h"

namespace Common {
namespace {

using namespace std::chrono_literals;
using testing::StrEq;

class PosixDir : public PosixFolder {
protected:
    // Type, mode, size, link target and path of all entries.
    std::string List() const { return Shell("find . -printf '%y%m %s %l %P\\n' | sort"); }
    uint32_t TakeCode() { return dir_->TakeError().GetCode(); }
};

TEST_F(PosixDir, TakesPathsAsNames) {
    const struct {
        String directory, name, expected;
    } cases[] = {
        {u"/d", u"a/./b//c/", u"/d/a/b/c/"},
        {u"/d/e", u"../x", u"/d/x/"},
        {u"/", u"../x", u"/x/"},
        {u"/d", u"/x/y", u"/x/y/"},
        {u"/d", u"..", u"/"},
        {u"/d", u".", u"/d/"},
        {u"/d", u"", u"/d/"},
        {u"/d", u"...", u"/d/.../"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dir_->OpenDir(c.directory)->OpenDir(c.name)->GetDirPath(), c.expected);

    String path = u"a/b/c";
    EXPECT_EQ(dir_->OpenDirOfFile(path)->GetDirPath(), dir_->GetDirPath() + u"a/b/");
    EXPECT_EQ(path, u"c");
    EXPECT_EQ(dir_->OpenDirOfFile(path)->GetDirPath(), dir_->GetDirPath());
    EXPECT_EQ(path, u"c");
}

TEST_F(PosixDir, ComparesDirectories) {
    using Relation = i_dir::Relation;
    const struct {
        String directory, other;
        Relation expected;
    } cases[] = {
        {u"/a", u"/a", Relation::Same},       {u"/a", u"/a/b", Relation::Inside},
        {u"/a", u"/ab", Relation::Unrelated}, {u"/a/b", u"/a", Relation::Unrelated},
        {u"/", u"/a", Relation::Inside},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dir_->OpenDir(c.directory)->CompareDir(*dir_->OpenDir(c.other)), c.expected);
}

TEST_F(PosixDir, ChangesTheTreeAsTheShellDoes) {
    umask(022);
    const AccessRights rights{0, 0750};
    Write(*dir_->Create(u"file", kShared), "x", 1);
    dir_->Create(u"private", kExclusive, &rights);
    dir_->CreateDir(u"dir");
    dir_->CreateDir(u"dir/inner", &rights);
    o_dir& written = *dir_;
    String path = u"dir/inner/made";
    written.OpenDirOfFile(path)->OpenDir(u".")->Create(path, kShared);
    dir_->CreateHardLink(u"dir/same", u"file");
    dir_->CreateSymLink(u"link", u"../caf\uF8E9");
    dir_->CreateDeviceNode(u"fifo", EntryType::Fifo, 0604, 0, 0);
    dir_->Rename(u"private", u"dir/renamed");
    dir_->SetUnixPermissions(u"dir/renamed", 04711);
    dir_->SetAccessRights(u"file", {0, 0600});
    EXPECT_TRUE(dir_->IsOk());
    const std::string tree = List();
    const std::string links = Shell("stat -c %h file; readlink link");

    Shell(
        "rm -r *; umask 022; echo -n x > file; chmod 600 file; mkdir dir; mkdir -m 750 dir/inner; "
        "touch dir/inner/made; "
        "ln file dir/same; ln -s ../$(printf 'caf\\351') link; mkfifo -m 604 fifo; "
        "touch dir/renamed; chmod 4711 dir/renamed");
    EXPECT_EQ(tree, List());
    EXPECT_EQ(links, Shell("stat -c %h file; readlink link"));

    for (const char16_t* name :
         {u"dir/inner/made", u"dir/same", u"dir/renamed", u"link", u"fifo", u"file"})
        dir_->Remove(name);
    dir_->RemoveDir(u"dir/inner");
    dir_->OpenDir(u"dir")->RemoveDir(u".");
    EXPECT_TRUE(dir_->IsOk());
    EXPECT_EQ(Shell("ls -A"), "");
}

TEST_F(PosixDir, TellsWhatFailed) {
    EXPECT_EQ(dir_->OpenI(u"gone", kShared), nullptr);
    const Error missing = dir_->TakeError();
    EXPECT_EQ(missing.GetCode(), Messages::FileNotFound.code);
    EXPECT_EQ(missing.GetAnsiParameter("path"), path_ + "/gone");
    EXPECT_EQ(missing.GetReason().GetNumberParameter("code"), uint64_t(ENOENT));

    EXPECT_EQ(dir_->Create(u".", kShared), nullptr);
    const Error is_directory = dir_->TakeError();
    EXPECT_EQ(is_directory.GetCode(), Messages::CannotCreateFile.code);
    EXPECT_EQ(is_directory.GetReason().GetCode(), Messages::CannotOpenFile.code);

    EXPECT_EQ(dir_->OpenDir(u"gone")->GetIterator(), nullptr) << "only its use fails";
    EXPECT_EQ(dir_->GetIterator(u"gone"), nullptr);
    EXPECT_EQ(TakeCode(), Messages::FileNotFound.code);
    EXPECT_EQ(dir_->GetIterator(u""), nullptr);
    EXPECT_EQ(TakeCode(), Messages::CannotOpenFile.code);
    dir_->CreateDir(u".");
    EXPECT_EQ(TakeCode(), Messages::FileExists.code);
    dir_->CreateDeviceNode(u"x", EntryType::SymLink, 0644, 0, 0);
    EXPECT_EQ(TakeCode(), Messages::CannotCreateFile.code);
    dir_->Rename(u"gone", u"x");
    EXPECT_THAT(dir_->TakeError().GetParameterNames(), StrEq("path1,path2,$module"));
    EXPECT_EQ(dir_->OpenSpecialDir(150), nullptr);
    EXPECT_EQ(TakeCode(), Messages::NotSupported.code);
}

TEST_F(PosixDir, OpensALockedFileOnlyShared) {
    Shell("echo 0123 > x");
    const ForeignLock foreign(path_ + "/x");
    for (const bool creates : {false, true}) {
        EXPECT_EQ(creates ? dir_->Create(u"x", kExclusive) : dir_->OpenIO(u"x", kExclusive),
                  nullptr);
        const Error error = dir_->TakeError();
        EXPECT_EQ(error.GetCode(), Messages::FileAccessDenied.code);
        EXPECT_EQ(error.GetReason().GetCode(), Messages::CannotLockFile.code);
    }
    EXPECT_EQ(Shell("cat x"), "0123\n") << "the file was emptied without the lock";
    EXPECT_NE(dir_->OpenIO(u"x", kShared), nullptr);
}

// The kernel waits 45 s for a holder who keeps it, and then takes it away.
TEST_F(PosixDir, WaitsForALeaseOnlyAMoment) {
    Shell("touch x");
    signal(SIGIO, SIG_IGN);  // which tells the holder
    const Descriptor holder(open((path_ + "/x").c_str(), O_RDWR));
    if (fcntl(holder.Get(), F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "no leases here";
    EXPECT_EQ(dir_->OpenI(u"x", kShared), nullptr);
    EXPECT_EQ(TakeCode(), Messages::CannotOpenFile.code);

    auto opening = std::async([&] { return dir_->OpenI(*dir_->GetIterator(), kShared); });
    EXPECT_EQ(opening.wait_for(100ms), std::future_status::timeout);
    fcntl(holder.Get(), F_SETLEASE, F_UNLCK);
    const auto file = opening.get();
    ASSERT_NE(file, nullptr);
    EXPECT_FALSE(fcntl(dynamic_cast<posix_file&>(*file).GetDescriptor(), F_GETFL) & O_NONBLOCK);
}

TEST_F(PosixDir, RefusesNamesThatNoFileCanHave) {
    Shell("mkdir empty; echo x > a");
    const std::string before = List();
    const auto empty = dir_->OpenDir(u"empty");
    for (const String& name : {String(u"\xD800"), String(u"..\0", 3), String(u"../a\0b", 6)}) {
        const std::function<void()> operations[] = {
            [&] { EXPECT_EQ(empty->OpenI(name, kShared), nullptr); },
            [&] { EXPECT_EQ(empty->Create(name, kShared), nullptr); },
            [&] { EXPECT_EQ(empty->OpenDir(name), nullptr); },
            [&] { EXPECT_EQ(empty->GetIterator(name), nullptr); },
            [&] { empty->Remove(name); },
            [&] { empty->RemoveDir(name); },
            [&] { empty->Rename(name, u"../b"); },
            [&] { empty->Rename(u"../a", name); },
            [&] { empty->CreateDir(name); },
            [&] { empty->CreateSymLink(u"link", name); },
            [&] { empty->SetUnixPermissions(name, 0); },
            [&] { empty->SetUnixOwner(name, 1, 1); },
        };
        for (const auto& operation : operations) {
            operation();
            EXPECT_TRUE(empty->TakeError());
        }
    }
    EXPECT_EQ(List(), before);
}

TEST_F(PosixDir, ChangesNoEntryThroughALink) {
    Shell("touch -d @7 file; chmod 640 file; ln -s file link");
    dir_->SetUnixPermissions(u"link", 0777);
    EXPECT_EQ(TakeCode(), Messages::NotSupported.code);
    StmeIoctlRequest times(u"link", -1500, 1000);
    dir_->IOCTL(times);
    EXPECT_EQ(TakeCode(), Messages::NotSupported.code);
    dir_->SetUnixOwner(u"link", getuid(), getgid());
    EXPECT_TRUE(dir_->IsOk());
    EXPECT_EQ(Shell("stat -c '%a %Y' file"), "640 7\n");

    times.name = u"file";
    dir_->IOCTL(times);
    EXPECT_TRUE(dir_->IsOk());
    EXPECT_EQ(Shell("stat -c '%.3Y %.3X' file"), "-1.500 1.000\n");
}

// The agent is root and walks through a folder whose owner replaces parts of it by links.
TEST_F(PosixDir, StaysInATreeThatItWalks) {
    Shell(
        "mkdir -p tree/a/b victim/b; touch tree/a/b/x; echo own > tree/a/x; "
        "echo secret | tee victim/x > victim/b/x");
    const std::string victim = Shell("ls -lR victim");
    const auto a = dir_->OpenDir(*dir_->OpenDir(u"tree")->GetIterator());
    const auto b = a->OpenDir(*a->GetIterator(u"b"));
    const auto same_b = b->OpenDir(*b->GetSelfIterator());
    const auto unused_a = dir_->OpenDir(*dir_->OpenDir(u"tree")->GetIterator());
    const auto b_by_identifier = a->OpenDir(*a->GetIterator(u"b")->GetIdentifier());
    const auto held = a->GetIterator(u"x");
    const auto listed = a->GetIterator();
    while (listed->GetName() != u"x") listed->Next();
    const auto identifier = listed->GetIdentifier();
    EXPECT_NE(a->OpenI(*listed, kShared), nullptr);
    EXPECT_NE(a->OpenI(*identifier, kShared), nullptr);
    EXPECT_NE(b->OpenI(u"x", kShared), nullptr);
    EXPECT_EQ(b->GetIterator()->GetName(), u"x");

    for (const std::string swap : {"ln -sf ../../victim/x x", "rm x; mkfifo x"}) {
        Shell("cd tree/a; " + swap);
        EXPECT_EQ(a->OpenI(*listed, kShared), nullptr) << "it was a file";
        EXPECT_EQ(a->OpenI(*identifier, kShared), nullptr);
    }
    EXPECT_EQ(a->OpenI(u"x", kShared), nullptr) << "nobody will write to the FIFO";
    EXPECT_EQ(a->Create(u"x", kShared), nullptr) << "nor read from it";
    char text[4] = {};
    Read(*a->OpenI(*held, kShared), text, 3);
    EXPECT_STREQ(text, "own") << "the file that the iterator describes";

    const uint64_t inode = a->GetSelfIterator()->GetInode();
    Shell("mv tree/a tree/old; ln -s ../victim tree/a");
    EXPECT_EQ(a->GetSelfIterator()->GetInode(), inode);
    for (const auto* directory : {&unused_a, &a, &b, &same_b, &b_by_identifier}) {
        const bool is_known = directory != &unused_a;
        EXPECT_EQ((*directory)->GetIterator() != nullptr, is_known);
        EXPECT_EQ((*directory)->Create(u"new", kShared) != nullptr, is_known);
        (*directory)->SetUnixPermissions(u"x", 0777);
        (*directory)->Remove(u"x");
        (*directory)->RemoveDir(u".");
        EXPECT_TRUE((*directory)->TakeError());
    }
    EXPECT_EQ(Shell("ls -lR victim"), victim);
    EXPECT_EQ(Shell("find tree/old | sort"),
              "tree/old\ntree/old/b\ntree/old/b/new\ntree/old/new\n");

    Shell("rm -r tree; mkdir -p tree/a/b; touch tree/a/b/y");
    EXPECT_EQ(b->GetIterator()->GetName(), u"y") << "the new one of that name";
}

// What is renamed or mounted between two walks shows in the second, and holds up nobody.
TEST_F(PosixDir, FindsItsPathAnewForEachWalk) {
    const auto tree = dir_->OpenDir(u"tree");
    const auto swap = [this](const std::string& name) {
        Shell("mv tree before_" + name + "; mkdir -p tree/sub; touch tree/sub/" + name);
    };
    swap("a");
    EXPECT_EQ(tree->OpenDir(*tree->GetIterator())->GetIterator()->GetName(), u"a");
    EXPECT_EQ(tree->OpenDir(*tree->GetIterator()->GetIdentifier())->GetIterator()->GetName(), u"a");
    EXPECT_EQ(CountDescriptors(path_), 0);
    const auto listing = tree->GetIterator();
    swap("b");
    EXPECT_EQ(tree->OpenDir(*listing)->GetIterator()->GetName(), u"a") << "which is listed";
    EXPECT_EQ(tree->OpenDir(*tree->GetIterator())->GetIterator()->GetName(), u"b");
}

TEST_F(PosixDir, KnowsItsFileSystem) {
    uint64_t total, free, available;
    dir_->GetDriveSize(total, free, available);
    EXPECT_EQ(std::to_string(total) + '\n', Shell("echo $(($(stat -f -c '%b * %S' .)))"));
    EXPECT_GE(total, free);
    EXPECT_GE(free, available);
    dir_->OpenDir(u"gone")->GetDriveSize(total, free, available);
    EXPECT_EQ(total + free + available, 0u);

    GsypIoctlRequest device;
    const auto gone = dir_->OpenDir(u"gone/gone");
    gone->IOCTL(device);
    EXPECT_EQ(device.path, gone->GetDirPath());
    EXPECT_EQ(FormatNarrow("{0} {1}\n", device.major, device.minor), Shell("stat -c '%Hd %Ld' ."));

    GfstIoctlRequest file_system;
    dir_->OpenDir(u"/proc")->IOCTL(file_system);
    EXPECT_EQ(file_system.name, u"PROCFS");
}

}  // namespace
}  // namespace Common
