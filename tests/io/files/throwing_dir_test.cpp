/*
 * Runs the adapters that report failures by throwing against a real folder and against files in
 * memory. The fixture opens a directory through dir_ and wraps the result whatever came of it, so
 * a failed opening isn't reported by Open but by the first use of the adapter. From a directory
 * adapter the tests go on to iterators, entry IDs and open files.
 */
#include "io/files/throwing_dir.h"

#include <map>

#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class DirAdapters : public PosixFolder {
protected:
    std::unique_ptr<DirAdapter<ri_dir>> Open(const String& name) {
        return CreateDirAdapter<ri_dir>(dir_->OpenDir(name));
    }
};

TEST_F(DirAdapters, ListAndOpenEntries) {
    // The file holds 5 bytes, four letters and the newline of echo. Its time lies 1.5 seconds
    // before the epoch and is expected as -1, so the fraction is cut towards zero, not down to -2.
    Shell("mkdir d; echo text > d/file; touch -d @-1.5 d/file; ln -s file d/link; mkdir d/inner");
    const auto directory = Open(u"d");
    EXPECT_EQ(directory->GetFullPath(), Utf16FromUtf8(path_ + "/d/"));

    // A directory has no fixed order of entries, so they are collected in a map before the
    // comparison.
    std::map<String, EntryType> entries;
    const auto entry = directory->GetIterator();
    for (; !entry->IsEnd(); entry->Next()) entries[entry->FileName()] = entry->FileType();
    EXPECT_EQ(entries, (std::map<String, EntryType>{{u"file", EntryType::File},
                                                    {u"link", EntryType::SymLink},
                                                    {u"inner", EntryType::Directory}}));

    const auto file = directory->AsInputDirAdapter()->GetIterator(u"file");
    EXPECT_EQ(file->Size(), 5u);
    EXPECT_EQ(file->ModificationTime(), -1);
    EXPECT_EQ(file->CreationTime(), 0);
    EXPECT_TRUE(file->SymbolicLinkTarget().IsNull());
    EXPECT_EQ(directory->AsDir()->GetIterator(*file->ID())->GetName(), u"file");
    EXPECT_EQ(directory->GetIterator(u"link")->SymbolicLinkTarget().Get(), u"file");

    const auto [parent, name] = Open(u".")->OpenDirOfFile(u"d/file");
    const std::unique_ptr<RIFileAdapter> opened = parent->OpenFile(name, kShared);
    EXPECT_EQ(opened->Size(), 5u);
}

TEST_F(DirAdapters, ThrowWhatTheirObjectsKeep) {
    Shell("mkdir empty");
    const auto entry = Open(u"empty")->GetIterator();
    ASSERT_TRUE(entry->IsEnd());
    // The same call fails with another code when repeated, so these checks depend on their order.
    const Error end = ThrownError([&] { entry->FileName(); });
    EXPECT_EQ(end.GetCode(), 0x15D0130u);
    EXPECT_EQ(end.GetReason().GetCode(), 0x40002u);
    EXPECT_EQ(ThrownError([&] { entry->FileName(); }).GetCode(), 0x15D0134u);
    EXPECT_EQ(ThrownError([&] { entry->ID(); }).GetCode(), 0x15D0159u);

    // This doesn't throw. The error of the failed opening comes out in whichever call is made
    // first, with the same code and reason.
    const auto missing = Open(u"missing");
    for (const auto& error : {ThrownError([&] { missing->GetIterator(); }),
                              ThrownError([&] { missing->GetIterator(u"name"); }),
                              ThrownError([&] { missing->OpenFile(u"name", kShared); })}) {
        EXPECT_EQ(error.GetCode(), 0x15D0130u);
        EXPECT_EQ(error.GetReason().GetCode(), 0x40011u);
    }
    EXPECT_EQ(ThrownError([] { CreateDirAdapter<ri_dir>(nullptr); }).GetCode(), 0x15D0130u);
}

TEST(FileAdapter, ReadsToTheEndAndKnowsItsPosition) {
    RIFileAdapter file(std::make_unique<buf_ifile>("abcde", 5));
    char buffer[8];
    file.Seek(3);
    EXPECT_EQ(file.GetPosition(), 3u);
    // From position 3 only "de" is left, so a buffer of 8 gets 2 bytes. The read after that gives
    // 0, which marks the end and is no error.
    EXPECT_EQ(file.Read(buffer, sizeof buffer), 2u);
    EXPECT_EQ(file.Read(buffer, sizeof buffer), 0u);
    EXPECT_EQ(file.Size(), 5u);

    auto failed = std::make_unique<buf_ifile>("", 0);
    failed->SetError(Error(Messages::CannotReadFile));
    // A file that already carries an error is refused in the constructor, before anything is read.
    EXPECT_EQ(ThrownError([&] { RIFileAdapter adapter(std::move(failed)); }).GetCode(), 0x15D0130u);
}

}  // namespace
}  // namespace VizOdiziv
