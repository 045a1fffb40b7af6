/*
 * Backs up folder trees into a metadata and a data file on disk, restores them and compares the
 * result with copies taken at the time of each backup. The fixture changes one tree step by step
 * and keeps its list of copies parallel to the slices the archive should hold, so a test that
 * deletes slices has to erase the same copies. Its helpers open both files anew for each
 * operation, so what one of them saves reaches the next through the disk. Other tests work on
 * single items, and the last one breaks off writers at many points and examines what is left.
 */
#include "archive/format/append_archive.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "archive/format/maintenance.h"
#include "archive/format/messages.h"
#include "archive/format/read_only_archive.h"
#include "core/common/exception.h"
#include "support/disk_faults.h"
#include "support/folder_archive.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using std::filesystem::path;
using Copies = std::vector<path>;  // of what the backups in an archive must hold

constexpr auto kCopyAll = std::filesystem::copy_options::recursive |
                          std::filesystem::copy_options::copy_symlinks |
                          std::filesystem::copy_options::overwrite_existing;

// An archive of a folder that changes, plain or with a password.
class FolderArchive : public testing::TestWithParam<const char*> {
protected:
    FolderArchive() {
        create_directory(tree_);
        create_directory(archive_);
    }

    std::shared_ptr<Stream> Open(const char* file) {
        return OpenArchiveFile(archive_ / file, GetParam());
    }

    void WriteFile(const path& name, const std::string& content) {
        create_directories((tree_ / name).parent_path());
        // The temporary stream is closed at the end of the statement, so the content is in the
        // file before a copy or a backup reads it.
        std::ofstream(tree_ / name, std::ios::binary) << content;
    }

    // Changes some of the tree, and adds what it has become to the copies.
    void ChangeTree(int i) {
        // The sizes run through 0, 100'000, 200'000 and 300'000 and start over, so steps 0, 4 and
        // 8 add an empty file.
        WriteFile("a/" + std::to_string(i), MakeNoise(100'000 * (i % 4), i));
        WriteFile("changing", "now it is " + std::to_string(i));
        // With the same seed each time, the new content is the previous one with 20'000 bytes more
        // at its end.
        WriteFile("growing", MakeNoise(20'000 * (i + 1), 99));
        // Missing after step 1, and back in step 2 with the very content it had in step 0.
        if (i != 1)
            WriteFile("returning", MakeNoise(150'000, 98));
        else
            std::filesystem::remove(tree_ / "returning");
        if (i == 3) std::filesystem::create_symlink("changing", tree_ / "link");
        // The next step creates the folder again through WriteFile, with just its own file in it.
        if (i == 5) std::filesystem::remove_all(tree_ / "a");
        copies_.push_back(folder_.Path() / ("copy" + std::to_string(i)));
        // Has to come last: the copy must show the tree as the next backup will find it.
        std::filesystem::copy(tree_, copies_.back(), kCopyAll);
    }
    static std::string MakeNoise(size_t size, uint32_t seed) {
        std::string noise(size, '\0');
        // Equal seeds give equal bytes on each run, and a longer piece begins with the shorter
        // one.
        for (char& byte : noise) byte = char((seed = seed * 1664525 + 1013904223) >> 24);
        return noise;
    }

    void Backup(uint32_t operation_value = kFreeUnusedData) {
        AppendArchiveImpl archive(Open("metadata"), Open("data"), operation_value);
        archive.GetArchiveOptions().SetDeduplication(true);
        BackupFolder(archive, tree_);
        archive.Save();
    }
    void Delete(size_t first, size_t count) {
        AppendArchiveImpl archive(Open("metadata"), Open("data"), kFreeUnusedData);
        // The list is fetched anew in each pass, and an invalidated slice is no longer in it. The
        // next one has moved up to the same index, so Delete(3, 4) takes slices 3, 4, 5 and 6.
        for (size_t i = 0; i != count; ++i) GetSlices(archive).at(first)->InvalidateItem();
        archive.Save();
    }
    void Consolidate() {
        std::filesystem::remove(archive_ / "~");
        const uint64_t used_size = FreeUnusedData(*Open("metadata"), *Open("data"));
        Common::ThrowIfError(
            CreateConsolidateOperation(Open("metadata"), Open("data"), Open("~"), used_size)
                ->Execute());
        // Reached only after the operation has succeeded. On an error the exception comes first,
        // and the old metadata stays in place.
        rename(archive_ / "~", archive_ / "metadata");
    }

    static void CheckSlice(Item& slice, const path& copy) {
        const TemporaryFolder back;
        RestoreSlice(slice, back.Path());
        // diff returns 0 when both trees agree, and compares symbolic links as links, not by what
        // they point to. A failed assertion ends just this function, which is why the loop over
        // the slices wraps the call.
        const std::string command =
            "diff -r --no-dereference " + copy.string() + " " + back.Path().string();
        ASSERT_EQ(system(command.c_str()), 0);
    }
    // Slices and copies are matched by position, so the copies must be in the order of the
    // backups.
    void CheckSlices(Archive& archive, const Copies& copies) {
        const auto slices = GetSlices(archive);
        ASSERT_EQ(slices.size(), copies.size());
        for (size_t i = 0; i != slices.size(); ++i)
            ASSERT_NO_FATAL_FAILURE(CheckSlice(*slices[i], copies[i]));
    }
    size_t CountSlices() {
        InputArchiveImpl archive(Open("metadata"), Open("data"));
        return GetSlices(archive).size();
    }
    void CheckSlices(const Copies& copies) {
        InputArchiveImpl archive(Open("metadata"), Open("data"));
        EXPECT_FALSE(archive.IsDamaged());  // whatever a crash has left
        CheckSlices(archive, copies);
    }

    // Must be declared before the two paths, whose initializers use it.
    TemporaryFolder folder_;
    const path tree_ = folder_.Path() / "tree", archive_ = folder_.Path() / "archive";
    Copies copies_;
};

INSTANTIATE_TEST_SUITE_P(Passwords, FolderArchive, testing::Values("", "secret"));

TEST_P(FolderArchive, ATreeThatChangesComesBack) {
    for (int i = 0; i != 10; ++i) {
        ChangeTree(i);
        Backup();
    }
    CheckSlices(copies_);
    Delete(3, 4);
    copies_.erase(copies_.begin() + 3, copies_.begin() + 7);
    CheckSlices(copies_);
    Consolidate();
    CheckSlices(copies_);
    // Shows that a consolidated archive can still be appended to. Eight slices are left in the
    // end, from steps 0 to 2 and 7 to 11.
    for (int i = 10; i != 12; ++i) {
        ChangeTree(i);
        Backup();
    }
    CheckSlices(copies_);
}

TEST_P(FolderArchive, EqualBlocksAreStoredOnce) {
    const std::string noise = MakeNoise(3 << 20, 1);
    WriteFile("1", noise);
    std::filesystem::copy(tree_, folder_.Path() / "first", kCopyAll);
    Backup();
    const uint64_t size = file_size(archive_ / "data");
    WriteFile("2", noise);
    WriteFile("3", noise);
    Backup();
    // Two more files hold the same 3 MiB, so storing the noise even once more would go far beyond
    // the 10'000 bytes granted here.
    EXPECT_LT(file_size(archive_ / "data"), size + 10'000);
    // The tree has not changed since the second backup, so it serves as the copy for it.
    CheckSlices({folder_.Path() / "first", tree_});
}

TEST_P(FolderArchive, ReadersSeeTheArchiveAsItWasOpened) {
    for (int i = 0; i != 2; ++i) {
        ChangeTree(i);
        Backup();
    }
    // Opened while there are two slices. The readers must go on finding exactly these two while
    // four more are appended.
    InputArchiveImpl archive(Open("metadata"), Open("data"));
    std::vector<std::jthread> readers;
    // Each lambda gets its own copy of the list, made in this thread, because ChangeTree goes on
    // adding to copies_ while the readers run. The archive object is shared by both of them.
    for (int i = 0; i != 2; ++i)
        readers.emplace_back([&, copies = copies_](std::stop_token stop) {
            // Makes at least one pass, even when the stop is requested before the thread gets
            // going.
            do CheckSlices(archive, copies);
            while (!stop.stop_requested() && !HasFailure());
        });
    for (int i = 2; i != 6; ++i) {
        ChangeTree(i);
        Backup();
    }
    // Destroying a jthread requests its stop and joins it, so no reader is running when the last
    // check starts.
    readers.clear();
    CheckSlices(copies_);
}

TEST_P(FolderArchive, ItemsCanBeReadAfterTheSave) {
    ChangeTree(0);
    Backup();
    AppendArchiveImpl archive(Open("metadata"), Open("data"), 0);
    // Taken before the new backup and held across the save, after which it must still lead to the
    // old content.
    const auto slice = GetSlices(archive).at(0);
    ChangeTree(1);
    BackupFolder(archive, tree_);
    archive.Save();
    CheckSlice(*slice, copies_[0]);
    // The object that has just written must also serve for reading, with the old slice and the new
    // one.
    CheckSlices(archive, copies_);
}

// The next backup must not write where earlier ones still point. What was left stays readable, but
// not in an encrypted file, where the hole is noise.
TEST_P(FolderArchive, WhatACutDataFileHasLostStaysAnError) {
    constexpr size_t kSize = 300'000, kFileCount = 10;
    // The tree is emptied first, and names and seeds run on, so backup 2 writes files 20 to 29 and
    // no backup shares a file with another.
    const auto back_up = [&](int i) {
        std::filesystem::remove_all(tree_);
        for (size_t file = 0; file != kFileCount; ++file)
            WriteFile(std::to_string(i * kFileCount + file),
                      MakeNoise(kSize / kFileCount, i * kFileCount + file));
        copies_.push_back(folder_.Path() / ("copy" + std::to_string(i)));
        std::filesystem::copy(tree_, copies_.back(), kCopyAll);
        const auto data = Open("data");
        data->SetCompressionLevel(0);  // so that it has no checksum
        AppendArchiveImpl archive(Open("metadata"), data, 0);
        BackupFolder(archive, tree_);
        archive.Save();
    };
    const auto count_restored = [&] {
        const TemporaryFolder back;
        InputArchiveImpl archive(Open("metadata"), Open("data"));
        // The restore is expected to fail on the way. The error is dropped, and what counts is how
        // many files were put down before it.
        ThrownError([&] { RestoreSlice(*GetSlices(archive).at(1), back.Path()); });
        return std::distance(std::filesystem::directory_iterator(back.Path()), {});
    };
    for (const int i : {0, 1}) back_up(i);
    // Each backup holds ten files of 30'000 bytes, so cutting 150'000 takes about half of the
    // second backup and leaves the first one whole.
    resize_file(archive_ / "data", file_size(archive_ / "data") - kSize / 2);
    const auto restored = count_restored();
    for (const int i : {2, 3}) back_up(i);
    EXPECT_EQ(count_restored(), *GetParam() ? 1 : restored);
    // With only one file restored before the new backups, the comparison above could not tell the
    // plain case from the encrypted one.
    EXPECT_GT(restored, 1);

    InputArchiveImpl archive(Open("metadata"), Open("data"));
    const auto slices = GetSlices(archive);
    ASSERT_EQ(slices.size(), copies_.size());
    // Slice 1 has to raise an error, while the others must neither raise one nor differ from their
    // copies.
    for (size_t i = 0; i != slices.size(); ++i)
        EXPECT_EQ(bool(ThrownError([&] { CheckSlice(*slices[i], copies_[i]); })), i == 1) << i;
}

TEST_P(FolderArchive, FreedSpaceIsNoLostData) {
    const auto has_lost_data = [&] {
        return AppendArchiveImpl(Open("metadata"), Open("data"), 0).HasLostData();
    };
    for (const int i : {0, 1}) {
        WriteFile(std::to_string(i), MakeNoise(300'000, i));
        Backup();
    }
    Delete(1, 1);
    Consolidate();
    EXPECT_FALSE(has_lost_data());
    // The slice that is left needs 300'000 bytes of noise, more than the file can hold now.
    resize_file(archive_ / "data", 200'000);
    EXPECT_TRUE(has_lost_data());
}

TEST_P(FolderArchive, TellsWhetherDeletedSlicesStillHaveTheirData) {
    for (int i = 0; i != 3; ++i) ChangeTree(i), Backup();
    const auto delete_first = [this](uint32_t operation_value) {
        AppendArchiveImpl archive(Open("metadata"), Open("data"), operation_value);
        GetSlices(archive).at(0)->InvalidateItem();
        archive.Save();
        // Asks a new reader, so that the answer comes from what was saved and not from the
        // writer's memory.
        return InputArchiveImpl(Open("metadata"), Open("data")).HasDeletedSlices();
    };
    EXPECT_TRUE(delete_first(0));
    FreeUnusedData(*Open("metadata"), *Open("data"));
    // The first slice is no longer listed, so index 0 now stands for the second backup.
    EXPECT_TRUE(delete_first(kUnusedDataIsFree)) << "the second one was still there";
    FreeUnusedData(*Open("metadata"), *Open("data"));
    Backup(kUnusedDataIsFree);
    EXPECT_FALSE(InputArchiveImpl(Open("metadata"), Open("data")).HasDeletedSlices());
    // The third slice and the backup just made both show the tree as step 2 left it.
    CheckSlices({copies_[2], copies_[2]});
}

TEST(AppendArchive, AnItemThatIsOpenedAgainHoldsThoseAboveIt) {
    const TemporaryFolder folder;
    const auto open = [&](const char* file) { return OpenArchiveFile(folder.Path() / file); };
    AppendArchiveImpl archive(open("metadata"), open("data"), 0);
    // Only the innermost item is held. The handles of the two above it end with this statement.
    auto item = archive.CreateSubitem()->CreateSubitem()->CreateSubitem();
    const uint64_t id = item->GetId();
    archive.MemorizeItem(*item);
    item.reset();
    item = archive.GetMemorizedItem(id);
    archive.GetArchiveOptions().SetFlushUnitCount(0);
    item->CreateSubitem();  // whose record is written at once
    item.reset();
    archive.Save();
    // Ids are expected to count up by one, so the parent has id - 1 and the new child id + 1. The
    // search has to get through all four levels from the top.
    EXPECT_TRUE(
        archive.GetLastSubitem()->FindSubitem(id - 1)->FindSubitem(id)->FindSubitem(id + 1));
}

TEST(AppendArchive, RefusesOnlyPropertiesThatAreTooMuch) {
    const TemporaryFolder folder;
    const auto open = [&](const char* file) { return OpenArchiveFile(folder.Path() / file); };
    std::map<uint64_t, uint32_t> counts, found;  // of large properties, by the item
    const auto fill = [&](std::shared_ptr<Item> item) {
        // References into a map stay valid when later calls add other items.
        uint32_t& count = counts[item->GetId()];
        std::string value(0xFFFF, char(item->GetId()));
        const Common::Error error = ThrownError([&] {
            // Counts up only after a write that went through, so when the error ends the loop, it
            // holds the number of values the item has really taken.
            for (;; ++count) {
                value[0] = char(count);
                item->WriteAttribute(count, count % 2 ? DEDUBLICATED_RESIDENT : ATTRIBUTE_RESIDENT,
                                     value.data(), value.size());
            }
        });
        EXPECT_EQ(error.GetCode(), Messages::BlockTooBig.code);
        // More than 90 values of 65'535 bytes are almost 6 MB.
        EXPECT_GT(count, 90u);
        return item;
    };
    AppendArchiveImpl archive(open("metadata"), open("data"), 0);
    {
        // Above and below each other, in any order.
        const auto outer = archive.CreateSubitem()->CreateSubitem();
        const auto inner = fill(outer->CreateSubitem());
        fill(inner->CreateSubitem());
        fill(outer);
        const std::shared_ptr<Item> others[] = {fill(inner->CreateSubitem()),
                                                fill(inner->CreateSubitem())};
        for (const auto& item : others) {
            item->CreateSubitem();
            item->Close();
        }
    }
    archive.Save();

    const std::function<void(Item&)> read = [&](Item& parent) {
        for (const auto children = parent.EnumSubitems(); children->Next();) {
            const auto item = children->GetItem();
            for (const auto values = item->EnumAttributes(ATTRIBUTE_RESIDENT); values->Next();)
                found[item->GetId()] += values->Size() == 0xFFFF;
            read(*item);
        }
    };
    InputArchiveImpl saved(open("metadata"), open("data"));
    read(saved);
    EXPECT_EQ(found, counts);
}

#ifndef __SANITIZE_THREAD__  // it allows no threads in a child
TEST_P(FolderArchive, SurvivesTheDeathOfTheWriter) {
    for (int i = 0; i != 2; ++i) {
        ChangeTree(i);
        ASSERT_TRUE(RunInChild([this] { Backup(); }));
    }
    ChangeTree(2);
    // Each run starts from this state, with two slices in the archive and a third state of the
    // tree not yet backed up.
    const path before = folder_.Path() / "before";
    std::filesystem::copy(archive_, before, kCopyAll);
    const struct {
        const char* name;
        std::function<void()> work;
        Copies copies;  // that there are after it
    } cases[] = {
        {"backup", [this] { Backup(); }, copies_},
        {"deletion", [this] { Delete(0, 1), Consolidate(); }, {copies_[1]}},
    };
    // Each run by hand takes other points.
    constexpr size_t kStep = 61;
    const int seed = testing::UnitTest::GetInstance()->random_seed();
    SCOPED_TRACE(testing::Message() << "--gtest_random_seed=" << seed);
    // A seed of 100 gives the points 39, 100, 161 and so on.
    const size_t first_point = seed % kStep;
    for (const auto& [name, work, copies] : cases) {
        for (const DiskFault fault : {DiskFault::KILL, DiskFault::FULL, DiskFault::POWER_CUT}) {
            for (size_t point = first_point;; point += kStep) {
                std::filesystem::remove_all(archive_);
                std::filesystem::copy(before, archive_, kCopyAll);
                const FaultyRun run = RunWithFault(fault, point, work);
                const auto check = [&] {
                    Copies left = {copies_[0], copies_[1]};
                    // The work may have taken effect before the fault hit. The number of slices
                    // tells, being 2 before, 3 after the backup and 1 after the deletion. Either
                    // the old state or the new one must be there in full.
                    if (run.is_successful || CountSlices() == copies.size()) left = copies;
                    CheckSlices(left);
                    // Whatever was left must also accept another backup, which holds the tree of
                    // step 2.
                    Backup();
                    left.push_back(copies_[2]);
                    CheckSlices(left);
                };
                ASSERT_TRUE(run.was_reached ? RunInChild(check) : run.is_successful)
                    << name << ", fault " << int(fault) << " at " << point;
                // The work was over before it got to this point, so higher ones would not be
                // reached either.
                if (!run.was_reached) break;
            }
        }
    }
}
#endif

}  // namespace
}  // namespace ArchiveApi
