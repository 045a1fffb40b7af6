/*
 * Compares what directory iterators tell of entries with what find prints for the same folder, and
 * checks them at the end of a listing, on an entry that is gone and on the directory itself. A new
 * iterator already stands on its first entry, and Next moves it on. The end is kept as an error
 * like other failures, so IsOk ends a loop.
 */
#include "core/file/posix_iterator.h"

#include <gmock/gmock.h>

#include <set>

#include "core/file/posix_folder.h"

namespace Common {
namespace {

class PosixIterator : public PosixFolder {};

// One line as the format below makes find print it.
constexpr char kFindFormat[] = "%f|%y|%s|%b|%m|%U|%G|%n|%i|%Ts|%l\\n";

// The fields must keep the order of kFindFormat, as both outputs are compared as one text.
std::string Describe(i_dir::iterator& entry) {
    // A type that isn't listed makes at() throw, which fails the test.
    const std::map<EntryType, char> types = {
        {EntryType::File, 'f'}, {EntryType::Directory, 'd'}, {EntryType::SymLink, 'l'},
        {EntryType::Fifo, 'p'}, {EntryType::Socket, 's'},    {EntryType::CharacterDevice, 'c'}};
    char mode[8];
    // find prints the permission bits alone, so the mask drops those of the file type.
    snprintf(mode, sizeof mode, "%o", entry.GetUnixMode() & 07777);
    // find counts blocks of 512 bytes and whole seconds, the iterator bytes and milliseconds.
    return FormatNarrow("{0}|{1}|{2}|{3}|{4}|{5}|{6}|{7}|{8}|{9}|{10}\n", entry.GetName(),
                        std::string(1, types.at(entry.GetType())), entry.GetEntrySize(),
                        entry.GetAllocatedSize() / 512, mode, entry.GetUnixOwner(),
                        entry.GetUnixGroup(), entry.GetLinkCount(), entry.GetInode(),
                        entry.GetModificationTime() / 1000, entry.GetSymLinkTarget());
}

TEST_F(PosixIterator, DescribesEntriesAsFindDoes) {
    // Covers a hard link, so that a link count is 2, a link whose target is missing and a name
    // with a UTF-8 letter beyond ASCII.
    Shell(
        "head -c 5000 /dev/zero > file; ln file same; ln -s ../gone link; mkdir dir; "
        "mkfifo -m 640 fifo; touch -d @1.5 .hidden; mkdir -m 700 $(printf 'caf\\303\\251')");
    // Sorts by byte value as LC_ALL=C does, so the order of the listing doesn't matter.
    std::multiset<std::string> lines;
    const auto entry = dir_->GetIterator();
    for (; entry->IsOk(); entry->Next()) {
        lines.insert(Describe(*entry));
        // Only .hidden was given the time 1.5 s, so both sides are true for it alone.
        EXPECT_EQ(entry->IsHidden(), entry->GetModificationTime() == 1500);
        EXPECT_EQ(Describe(*dir_->GetIterator(entry->GetName())), Describe(*entry));
        EXPECT_EQ(Describe(*dir_->GetIterator(*entry->GetIdentifier())), Describe(*entry));
    }
    std::string found;
    for (const auto& line : lines) found += line;
    EXPECT_EQ(found, Shell("find . -mindepth 1 -printf '" + std::string(kFindFormat) +
                           "' | LC_ALL=C sort"));
    EXPECT_EQ(lines.size(), 7u);

    const auto device = dir_->GetIterator(u"/dev/null");
    EXPECT_EQ(device->GetType(), EntryType::CharacterDevice);
    // Linux gives /dev/null the numbers 1 and 3: 1 * 100 + 3 = 103.
    EXPECT_EQ(device->GetDeviceMajor() * 100 + device->GetDeviceMinor(), 103u);
}

TEST_F(PosixIterator, StandsOnNothingAtTheEnd) {
    // The folder is empty, so the iterator is at the end from the start.
    const auto entry = dir_->GetIterator();
    EXPECT_EQ(entry->GetName(), u"");
    EXPECT_EQ(entry->GetIdentifier(), nullptr);
    EXPECT_EQ(entry->GetUnixMode(), kUnknown);
    EXPECT_EQ(entry->GetLinkCount(), 1u);
    EXPECT_TRUE(entry->IsHidden());
    EXPECT_EQ(dir_->OpenDir(*entry), nullptr);
    EXPECT_EQ(entry->TakeError().GetCode(), Messages::EndOfFile.code);
}

TEST_F(PosixIterator, ReportsAnEntryThatIsGoneAndGoesOn) {
    Shell("touch a b");
    const auto entry = dir_->GetIterator();
    const std::string path = path_ + "/" + Utf8FromUtf16(entry->GetName());
    // The name came with the listing, but the mode is looked up only when asked for, and by then
    // the file is gone.
    std::filesystem::remove(path);
    EXPECT_EQ(entry->GetUnixMode(), kUnknown);
    // With an error kept, Next doesn't move. Otherwise the second Next below would pass the last
    // of the two entries.
    entry->Next();
    const Error error = entry->TakeError();
    EXPECT_EQ(error.GetCode(), Messages::FileNotFound.code);
    EXPECT_STREQ(error.GetAnsiParameter("path"), path.c_str());
    entry->Next();
    EXPECT_TRUE(entry->IsOk());
    EXPECT_EQ(entry->GetEntrySize(), 0u);
}

TEST_F(PosixIterator, StandsOnTheDirectoryItself) {
    const auto self = dir_->GetSelfIterator();
    EXPECT_EQ(self->GetType(), EntryType::Directory);
    // Cuts off "/tmp/", which has five characters.
    EXPECT_EQ(Utf8FromUtf16(self->GetName()), path_.substr(5));
    // There is nothing beside the directory itself to go on to, but the iterator can still open it
    // afterwards.
    self->Next();
    EXPECT_EQ(self->TakeError().GetCode(), Messages::NotSupported.code);
    EXPECT_EQ(dir_->OpenDir(*self)->GetDirPath(), dir_->GetDirPath());

    const auto root = dir_->GetIterator(u"/");
    EXPECT_EQ(root->GetName(), u"/");
    EXPECT_FALSE(root->IsHidden());
    EXPECT_EQ(dir_->OpenDir(*root)->GetDirPath(), u"/");
}

}  // namespace
}  // namespace Common
