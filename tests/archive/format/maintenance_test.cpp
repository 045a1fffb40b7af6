/*
 * Checks freeing, consolidation and repair on archives of known content, also with damaged
 * metadata, failing reads and changed records. The fixture Operations backs up a real folder and
 * keeps in trees_ what it held at each backup, against which CheckBackups compares the restored
 * slices. FreeUnusedData works on the archive itself, while a consolidation writes its result to
 * "~", which a test must rename over the metadata for it to take effect. The two tests without the
 * fixture build small archives directly, to control where reads fail and what the records say.
 */
#include "archive/format/maintenance.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>
#include <map>
#include <set>

#include "archive/format/append_archive.h"
#include "archive/format/messages.h"
#include "archive/format/read_only_archive.h"
#include "core/common/random.h"
#include "core/file/memory_file.h"
#include "core/file/messages.h"
#include "core/file/posix_file.h"
#include "core/file/pread_file.h"
#include "io/files/file_delegate.h"
#include "support/file_driver.h"
#include "support/folder_archive.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using Common::Error;
using std::filesystem::path;
using Tree = std::map<path, std::string>;  // what files hold

// Maps relative paths to contents. Folders get an entry with an empty string, because the entry is
// made before the check for a regular file, so a lost empty folder shows up too.
Tree ReadTree(const path& folder) {
    Tree tree;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        std::string& content = tree[entry.path().lexically_relative(folder)];
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        content.assign(std::istreambuf_iterator<char>(file), {});
    }
    return tree;
}

// Counts allocated blocks, which POSIX systems commonly report in units of 512 bytes. Unlike
// file_size this goes down when holes are made in a file whose length stays the same.
uint64_t GetUsedSpace(const path& file) {
    struct stat status {};
    stat(file.c_str(), &status);
    return status.st_blocks * 512;
}

class Operations : public testing::TestWithParam<const char*> {
protected:
    std::shared_ptr<Stream> Open(const char* file) {
        return OpenArchiveFile(folder_.Path() / file, GetParam());
    }

    // Each backup has a megabyte of its own, beside what stays.
    void Backup() {
        // Only the file of the current backup is in "new", so its noise is not part of later
        // backups.
        std::filesystem::remove_all(tree_ / "new");
        std::filesystem::create_directories(tree_ / "new");
        std::string noise(1 << 20, '\0');
        Common::GetRandomBytes(noise.data(), noise.size(), false);
        // The file "kept" is written by the first backup alone and then stays, so it has the same
        // bytes as the first file in "new".
        for (const path& file : {tree_ / "new" / std::to_string(trees_.size()), tree_ / "kept"})
            if (!exists(file)) std::ofstream(file, std::ios::binary) << noise;

        AppendArchiveImpl archive(Open("metadata"), Open("data"), 0);
        archive.GetArchiveOptions().SetSchemaVersion(1);
        BackupFolder(archive, tree_);
        archive.Save();
        trees_.push_back(ReadTree(tree_));
    }

    // The indexes must descend, since each erase moves the later entries of trees_ down by one.
    // For the same reason the slices are listed again for each index.
    void Delete(const std::vector<size_t>& last_to_first) {
        AppendArchiveImpl archive(Open("metadata"), Open("data"), 0);
        for (const size_t i : last_to_first) {
            GetSlices(archive).at(i)->InvalidateItem();
            trees_.erase(trees_.begin() + i);
        }
        archive.Save();
    }

    // Starts with a new "~" each time, so the result of an earlier operation does not get in the
    // way. A test that has not called FreeUnusedData passes an empty used_size_.
    std::unique_ptr<Operation> CreateConsolidation() {
        std::filesystem::remove(folder_.Path() / "~");
        return CreateConsolidateOperation(Open("metadata"), Open("data"), Open("~"), used_size_);
    }

    void CheckBackups() {
        InputArchiveImpl archive(Open("metadata"), Open("data"));
        const auto slices = GetSlices(archive);
        ASSERT_EQ(slices.size(), trees_.size());
        for (size_t i = 0; i != slices.size(); ++i) {
            // A new folder for each slice, so files of one cannot hide that they are missing in
            // another.
            const TemporaryFolder restored;
            RestoreSlice(*slices[i], restored.Path());
            // EXPECT_TRUE keeps a failure from printing megabytes of noise, and the index tells
            // which backup differs.
            EXPECT_TRUE(ReadTree(restored.Path()) == trees_[i]) << i;
        }
    }

    // Declared before tree_, whose path is made from it.
    TemporaryFolder folder_;
    const path tree_ = folder_.Path() / "tree";
    std::vector<Tree> trees_;  // of the backups that there are
    std::optional<uint64_t> used_size_;
};

INSTANTIATE_TEST_SUITE_P(Passwords, Operations, testing::Values("", "secret"));

TEST_P(Operations, ConsolidateAnArchiveThatGoesOn) {
    // Checks the backups after each step: after freeing, with "~" finished but not in use, and
    // after it has replaced the metadata.
    const auto consolidate = [this] {
        used_size_ = FreeUnusedData(*Open("metadata"), *Open("data"));
        CheckBackups();
        const auto operation = CreateConsolidation();
        // The second call finds the work already done and must succeed as well.
        for (int i = 0; i != 2; ++i) EXPECT_FALSE(operation->Execute());
        CheckBackups();
        rename(folder_.Path() / "~", folder_.Path() / "metadata");
        CheckBackups();
        return operation->GetOptions().GetCurrentSize();
    };
    for (int i = 0; i != 6; ++i) Backup();
    // Leaves the second, fifth and sixth backup. The noise of the first is still needed as "kept",
    // so the deleted ones had two megabytes to themselves, and the limit of 3 << 19 bytes, one and
    // a half megabytes, leaves room for overhead.
    Delete({3, 2, 0});
    const uint64_t old_space = GetUsedSpace(folder_.Path() / "data");
    EXPECT_LT(consolidate(), old_space - (3 << 19));
    EXPECT_LT(GetUsedSpace(folder_.Path() / "data"), old_space - (3 << 19));
    // The beginning of a session, which a power cut kept from the disk.
    const path metadata = folder_.Path() / "metadata";
    // resize_file fills the added 160 bytes with zeros. The next backup has to be readable in
    // spite of them, and so do the earlier ones.
    resize_file(metadata, file_size(metadata) + 160);
    Backup();
    CheckBackups();

    // A second round, on metadata that was itself consolidated and then continued.
    Delete({1});
    consolidate();
    Backup();
    CheckBackups();
}

TEST_P(Operations, RefuseToConsolidateWhatCannotBeRead) {
    const path metadata = folder_.Path() / "metadata", whole = folder_.Path() / "whole";
    // The size of the metadata after each backup, so the second session lies between ends[0] and
    // ends[1].
    uint64_t ends[3];
    for (uint64_t& end : ends) {
        Backup();
        end = file_size(metadata);
    }
    copy_file(metadata, whole);
    if (!*GetParam()) {  // an encrypted session can end in filler
        // Opened with in as well as out, since out alone would empty the file. The stream is a
        // temporary and closes at the end of the statement, before the consolidation opens the
        // file.
        std::fstream(metadata, std::ios::in | std::ios::out | std::ios::binary)
            .seekp(ends[1] - 200)
            .write("damage", 6);
        EXPECT_EQ(CreateConsolidation()->Execute().GetCode(), Messages::MetadataReadError.code);

        // Nothing of the units in the middle of a session is left.
        copy_file(whole, metadata, std::filesystem::copy_options::overwrite_existing);
        // For a session of 4000 bytes, the bytes from 1000 up to 3000 are overwritten, and its
        // beginning and end stay whole.
        const uint64_t size = ends[1] - ends[0];
        std::fstream(metadata, std::ios::in | std::ios::out | std::ios::binary)
            .seekp(ends[0] + size / 4)
            .write(std::string(size / 2, 'x').data(), size / 2);
        EXPECT_EQ(CreateConsolidation()->Execute().GetCode(), Messages::MetadataReadError.code);
    }

    copy_file(whole, metadata, std::filesystem::copy_options::overwrite_existing);
    // Cuts the last session in half, as if its end had never been written.
    resize_file(metadata, (ends[1] + ends[2]) / 2);
    EXPECT_EQ(CreateConsolidation()->Execute().GetCode(), Messages::MetadataReadError.code);
}

// Fails once, when something is read again.
class FailingFile final : public VizOdiziv::RioFileDelegate {
public:
    using VizOdiziv::RioFileDelegate::RioFileDelegate;

    // Answers requests with the tag of PredIoctlRequest itself, with NotSupported, and passes all
    // others on.
    void IOCTL(Common::IoctlRequest& request) override {
        if (request.tag == Common::PredIoctlRequest().tag)
            SetError(Error(Messages::NotSupported));
        else
            VizOdiziv::RioFileDelegate::IOCTL(request);
    }
    void Read(void* buffer, size_t size, size_t& count) override {
        // The position has to be taken before the read moves it. A read is a repeat only if both
        // its place and its size were seen before.
        const bool is_new = places_.emplace(SeekRel(0), size).second;
        VizOdiziv::RioFileDelegate::Read(buffer, size, count);
        // Only repeats count down: with repeats_left at 2, the third one fails. After that the
        // counter is negative and later reads succeed.
        if (!is_new && repeats_left-- == 0) SetError(Error(Messages::CannotReadFile));
    }

    int repeats_left = 0;

private:
    std::set<std::pair<uint64_t, size_t>> places_;
};

TEST(Consolidation, FreesNothingThatItFailedToRead) {
    const TemporaryFolder folder;
    const auto open = [&](const char* file) { return OpenArchiveFile(folder.Path() / file); };
    std::string data(300'000, '\0');
    Common::GetRandomBytes(data.data(), data.size(), false);
    const std::string property(0xFFFF, 'x');
    for (int i = 0; i != 3; ++i) {
        AppendArchiveImpl archive(open("metadata"), open("data"), 0);
        auto slice = archive.CreateSubitem();
        slice->CreateSubitem()->WriteAttribute(2, ATTRIBUTE_NONRESIDENT, data.data(), data.size());
        // 150 properties of 65'535 bytes come to about 9.8 million bytes for each slice.
        for (int count = 0; count != 150; ++count)  // more than is kept in memory
            slice->CreateSubitem()->WriteAttribute(3, ATTRIBUTE_RESIDENT, property.data(),
                                                   property.size());
        slice.reset();
        archive.Save();
    }
    {
        AppendArchiveImpl archive(open("metadata"), open("data"), 0);
        archive.GetLastSubitem()->InvalidateItem();
        archive.Save();
    }
    for (int repeats = 0; repeats != 6; ++repeats) {
        auto file = std::make_unique<FailingFile>(std::make_shared<Common::posix_file>(
            ::open((folder.Path() / "metadata").c_str(), O_RDWR | O_CLOEXEC), 0));
        file->repeats_left = repeats;
        // Whether an error comes out is left open, as there may be fewer repeats than that. What
        // counts is that the data of the remaining slices is intact afterwards.
        ThrownError([&] { FreeUnusedData(*OpenReadWriteStream(std::move(file)), *open("data")); });

        InputArchiveImpl archive(open("metadata"), open("data"));
        int found = 0;
        for (const auto slices = archive.EnumSubitems(); slices->Next();)
            for (const auto items = slices->GetItem()->EnumSubitems(); items->Next();)
                for (const auto content = items->GetItem()->EnumAttributes(ATTRIBUTE_NONRESIDENT);
                     content->Next(); ++found) {
                    // Starts as zeros, so content that was lost cannot pass for the random data.
                    std::string read(data.size(), '\0');
                    content->Read(read.data(), read.size());
                    ASSERT_TRUE(read == data) << repeats;
                }
        // Three slices were written and one deleted; this also catches a loop that found nothing
        // to compare.
        EXPECT_EQ(found, 2);
    }
}

TEST(FreeUnusedData, FindsWhereEachPartLies) {
    const auto open = [](const std::string& bytes) {
        auto file = std::make_unique<Common::MemoryFile>();
        Common::Write(*file, bytes.data(), bytes.size());
        auto stream = OpenReadWriteStream(std::move(file));
        stream->SetCompressionLevel(0);  // the records can be found
        return stream;
    };
    const auto metadata = open({}), data = open({});
    constexpr uint32_t kSizes[] = {54'321, 55'555, 5'432'109};  // the first two share a unit
    {
        AppendArchiveImpl archive(metadata, data, 0);
        const auto slice = archive.CreateSubitem();
        for (const uint32_t size : kSizes) {
            const std::string content(size, 'x');
            slice->CreateSubitem()->WriteAttribute(2, ATTRIBUTE_NONRESIDENT, content.data(), size);
        }
        const_cast<std::shared_ptr<Item>&>(slice).reset();
        archive.Save();
    }
    const uint64_t used_size = FreeUnusedData(*metadata, *data);
    // Overwrites the first place in a copy of the metadata that holds the four bytes of size,
    // together with the four bytes after it, and frees with that copy. If the size is not found,
    // at() throws. The data file is the same for all calls.
    const auto free_with = [&](uint32_t size, std::array<uint32_t, 2> size_and_span) {
        std::string bytes = ContentsOf(*metadata->GetIFile());
        const size_t found = bytes.find({reinterpret_cast<const char*>(&size), sizeof size});
        std::memcpy(&bytes.at(found), &size_and_span, sizeof size_and_span);
        return FreeUnusedData(*open(bytes), *data);
    };
    EXPECT_EQ(free_with(kSizes[2], {kSizes[2], 1}), used_size) << "older archives have such spans";
    EXPECT_EQ(free_with(kSizes[0], {0, 1}), used_size) << "of an empty part, in a unit with others";
    // Comes last because it really gives up the large part, which the calls above still count as
    // used.
    EXPECT_LT(free_with(kSizes[2], {0, 1}), used_size - kSizes[2]);
}

// Each call of execute should add exactly one event, so the list at the end follows the order of
// the calls.
TEST_P(Operations, TellHowTheyEnded) {
    Backup();
    std::vector<std::pair<int32_t, uint32_t>> events;
    const auto execute = [&](Operation& operation) {
        operation.SetEventHandler([&](int32_t level, const Error& result) {
            events.emplace_back(level, result.GetCode());
        });
        operation.Execute();
    };
    const auto done = CreateConsolidation();
    execute(*done);
    const uint64_t size = file_size(folder_.Path() / "~");
    execute(*done);
    // Executing again must not write anything: the size stays the same and the event again tells
    // of success.
    EXPECT_EQ(file_size(folder_.Path() / "~"), size);
    // Now the file no longer is what the operation left behind. It must refuse to go on and leave
    // the longer file alone.
    resize_file(folder_.Path() / "~", size + 1000);  // as the next backup does
    execute(*done);
    EXPECT_EQ(file_size(folder_.Path() / "~"), size + 1000);
    done->Cancel();
    execute(*done);

    const auto stopped = CreateConsolidation();
    const uint64_t empty_size = file_size(folder_.Path() / "~");
    // Stopped before it has begun, so Execute must not add to the new file.
    stopped->Stop();
    execute(*stopped);
    EXPECT_EQ(file_size(folder_.Path() / "~"), empty_size);

    // The output is a stream for reading only, which the operation turns down.
    execute(*CreateConsolidateOperation(Open("metadata"), Open("data"),
                                        OpenReadStream(std::make_unique<Common::MemoryFile>())));
    // Slices without names.
    execute(*CreateRepairOperation(Open("metadata"), Open("data"), Open("~")));
    {
        AppendArchiveImpl archive(Open("metadata"), Open("data"), 0);
        // The size of 1 takes in the zero that ends the literal, so the value is one byte and not
        // empty.
        archive.CreateSubitem()->WriteAttribute(0x80, ATTRIBUTE_RESIDENT, "", 1);
        archive.Save();
    }
    execute(*CreateRepairOperation(Open("metadata"), Open("data"), Open("~")));

    // The first four belong to the consolidation that is done, the next to the stopped one, then
    // comes the output that cannot be written, and last the two repairs.
    const std::vector<std::pair<int32_t, uint32_t>> expected = {
        {2, 0},
        {2, 0},
        {4, Messages::InvalidApiUsage.code},
        {3, Messages::OperationCanceled.code},
        {3, Messages::OperationStopped.code},
        {4, Messages::InvalidApiUsage.code},
        {4, Messages::MetadataReadError.code},
        {4, Messages::NotSupported.code}};
    EXPECT_EQ(events, expected);
}

}  // namespace
}  // namespace ArchiveApi
