/*
 * Checks the iterator that looks up requested paths beneath a base directory and gives the items
 * found there. The fixture builds a real tree with a file, a pipe and links, and List turns the
 * items into one string to compare. Paths that lead through links or ".." give nothing, and a
 * found file can still be opened after its iterator is gone.
 */
#include "io/files/files_by_path.h"

#include <gmock/gmock.h>

#include "core/file/posix_folder.h"
#include "core/file/read_all_text.h"
#include "support/mock_dir.h"

namespace FileSystem {
namespace {

class ArchivedItemsTest : public Common::PosixFolder {
protected:
    ArchivedItemsTest() {
        // The link root leads out of the folder and home/link stays within it; neither may be
        // followed.
        Shell(
            "mkdir -p home/a/b/c; echo text > home/file; mkfifo home/pipe; ln -s / root;"
            "ln -s a home/link");
    }

    std::unique_ptr<Iterator> Open(const std::vector<ArchivedItemRequest>& requests) {
        return CreateArchivedItemsIterator(requests, dir_->OpenDir(u"."));
    }
    // Paths below the folder; directories end in "/".
    std::string List(const std::vector<ArchivedItemRequest>& requests) {
        std::string paths;
        // Cutting off the folder's own path leaves a leading slash, as in "/home/file".
        for (const auto items = Open(requests); items->IsValid(); items->Next())
            paths +=
                Common::Utf8FromUtf16(items->GetCurrent()->GetPath()).substr(path_.size()) + ' ';
        return paths;
    }
};

TEST_F(ArchivedItemsTest, GivesWhatIsThereOnce) {
    // With false a directory comes without its contents. Items asked for twice, such as c by
    // itself and beneath b, come once, and missing ones are skipped. The order need not be that of
    // the requests. A link is listed when it is the last part of the path.
    const std::pair<std::vector<ArchivedItemRequest>, const char*> cases[] = {
        {{}, ""},
        {{{u"/home/file"}}, "/home/file "},
        {{{u"home\\file"}}, "/home/file "},
        {{{u"/home/a"}}, "/home/a/ /home/a/b/ /home/a/b/c/ "},
        {{{u"/home/a", false}}, "/home/a/ "},
        {{{u"/home/a/", false}}, "/home/a/ "},
        {{{u"/home/a", false}, {u"/home/a/b", false}}, "/home/a/b/ /home/a/ "},
        {{{u"/home/a/b"}, {u"/home/a/b/c"}, {u"/none"}, {u"/home/file"}, {u"/home/none/x"}},
         "/home/file /home/a/b/ /home/a/b/c/ "},
        {{{u"/home/link"}}, "/home/link "},

        // The backup may be that of somebody who means harm.
        {{{u"/root/etc/passwd"}, {u"/home/link/b"}, {u"/../"}, {u"/home/../home/file"}}, ""},
    };
    for (const auto& [requests, paths] : cases) EXPECT_EQ(List(requests), paths);
    EXPECT_FALSE(CreateArchivedItemsIterator({{u"/home"}}, nullptr)->IsValid());

    Shell("ln -s loop loop");  // can't be read
    // A base that can't be read throws, so it isn't taken for an empty one.
    EXPECT_THROW(CreateArchivedItemsIterator({{u"/home"}}, dir_->OpenDir(u"loop")), Common::Error);
    EXPECT_THROW(CreateArchivedItemsIterator({{u"/home"}}, std::make_shared<CutDir>()),
                 Common::Error);
}

TEST_F(ArchivedItemsTest, FilesStayReadable) {
    std::shared_ptr<RegularFile> file;
    for (const auto items = Open({{u"/home"}}); items->IsValid(); items->Next()) {
        const auto found = std::dynamic_pointer_cast<RegularFile>(items->GetCurrent());
        EXPECT_FALSE(found && file) << "neither pipes nor links are files";
        if (found) file = found;
    }
    ASSERT_TRUE(file);
    // The file's time is in milliseconds, that of stat in seconds.
    EXPECT_EQ(file->GetModificationTime() / 1000, std::stoull(Shell("stat -c %Y home/file")));
    EXPECT_EQ(file->GetAttributes(), 0u);
    EXPECT_EQ(Common::ReadAllBytes(*file->Open()), "text\n");
    EXPECT_FALSE(file->GetError());

    Shell("rm home/file; ln -s /etc/passwd home/file");
    // The path now names a link, which Open refuses to follow; it returns null and keeps the error
    // in the file.
    EXPECT_FALSE(file->Open());
    EXPECT_TRUE(file->GetError());
}

}  // namespace
}  // namespace FileSystem
