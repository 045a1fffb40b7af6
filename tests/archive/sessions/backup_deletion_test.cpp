/*
 * Checks the deletion of backups by item, by time range and by backup id. A test adds storages in
 * memory, each with a reader over a tree and its chains and a writer that records the deletion
 * plans it is given. Call then runs one of the delete functions over these storages and turns what
 * it throws into a code. The rule behind most expectations is that a chain goes as a whole or not
 * at all.
 */
#include "archive/sessions/backup_deletion.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "archive/items/messages.h"
#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/joined_storages.h"
#include "archive/places/meta/backups_accessor.h"
#include "support/chained_storage.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Guid;
using testing::ElementsAre;
using testing::IsEmpty;

// Expected when a request would take along backups that it doesn't name.
constexpr uint32_t kDependents = 0x1650016;

struct PlaceWithBackups final : ArchivePlaceDelegate, BackupsAccessor {
    PlaceWithBackups() : ArchivePlaceDelegate(nullptr) {}
    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override {
        // The aliasing constructor with an empty owner gives a pointer that never deletes the
        // place, which is a member of the fixture and has to outlive its users.
        return {std::shared_ptr<void>(), this};
    }
    BackupInfo GetBackupInfo(const Guid&) override { return {}; }
    void SetBackupDependencies(const Guid&, const Guid&) override {}
    void RemoveBackups(const std::set<Guid>& ids) override {
        // Data1 is the part of the id into which Backup puts the time, so the tests can compare
        // plain numbers.
        for (const Guid& id : ids) removed.push_back(id.Data1);
    }
    bool WriteBackupDependencies(Common::o_file&) override { return false; }

    std::vector<uint32_t> removed;
};

// The session's id has the time for its first part.
TreeItem Backup(int64_t time, uint32_t backup_id = 0) {
    TreeItem backup{.Uid = {kSessionItemName, kSessionItemType, time},
                    .Properties = {{0, {{"SessionId", Guid{uint32_t(time)}}}}}};
    // Zero leaves the property out, which gives a backup without an id.
    if (backup_id) backup.Properties[0]["BackupId"] = Guid{backup_id};
    return backup;
}

class ItemDeletionTest : public testing::Test {
protected:
    std::shared_ptr<DeletionRecorder> AddStorage(DeletionPlan chains, std::vector<TreeItem> items) {
        const auto writer = std::make_shared<DeletionRecorder>();
        // The tree is kept in the fixture too, so that a test can set its OnCall hook later and
        // make reads fail.
        trees.push_back(std::make_shared<ItemTree>(TreeItem{.Children = std::move(items)}));
        storages.push_back({u"",
                            std::make_shared<ChainedStorageReader>(trees.back(), std::move(chains)),
                            writer,
                            {}});
        return writer;
    }
    // The code of the error, or 0.
    template <class... Arguments>
    uint32_t Call(void (*function)(const ArchiveToModify&, Arguments...),
                  const std::type_identity_t<Arguments>&... arguments) {
        // Readers and resolver are built anew for each call, so a test may change the storages in
        // between. The argument types are deduced from the function alone, which lets callers pass
        // braced lists such as {10, 20}.
        std::vector<std::shared_ptr<ItemStorageReader>> readers;
        for (const ItemStorage& storage : storages) readers.push_back(storage.Reader);
        const auto resolver =
            CreateSessionLinkResolver(readers, std::make_shared<ItemByUidFinder>());
        return ThrownError([&] { function({place, storages, *resolver}, arguments...); }).GetCode();
    }

    PlaceWithBackups place;
    std::vector<std::shared_ptr<ItemTree>> trees;
    std::vector<ItemStorage> storages;
};

TEST_F(ItemDeletionTest, TakesOnlyWholeChains) {
    const auto writer =
        AddStorage({{1, {10, 11}}, {2, {20}}}, {Backup(10), Backup(11), Backup(20)});
    EXPECT_EQ(Call(DeleteItems, {}), 0u);
    // Chain 1 also holds 11, so the whole request is refused, and 20 stays although its own chain
    // is complete.
    EXPECT_EQ(Call(DeleteItems, {10, 20}), kDependents);
    EXPECT_THAT(writer->Deleted, IsEmpty());
    EXPECT_THAT(place.removed, IsEmpty());
    // This function narrows a request instead of refusing it: 10 drops out for want of 11, and 30
    // because no chain has it.
    EXPECT_EQ(GetDeletableVersions(storages, {10, 20, 30}), BackupTimes{20});

    EXPECT_EQ(Call(DeleteItems, {10, 11, 30}), 0u) << "30 is in no chain and stays";
    EXPECT_THAT(writer->Deleted, ElementsAre(DeletionPlan{{1, {10, 11}}}));
    EXPECT_THAT(place.removed, ElementsAre(10, 11));
}

// Chains of different storages can have the same number and nothing else in common.
TEST_F(ItemDeletionTest, AsksEachStorageForItsOwnChains) {
    const auto first = AddStorage({{1, {10}}, {2, {20, 30}}}, {Backup(10), Backup(20), Backup(30)});
    const auto second = AddStorage({{1, {30, 40}}, {2, {50}}}, {Backup(40), Backup(50)});
    EXPECT_EQ(Call(DeleteItems, {10}), 0u);
    // The second storage has a chain 1 as well, but with 30 and 40 in it, so it must not be
    // touched.
    EXPECT_THAT(first->Deleted, ElementsAre(DeletionPlan{{1, {10}}}));
    EXPECT_THAT(second->Deleted, IsEmpty());

    // What the second one keeps because of 40 the first one has to keep too, and so 20.
    EXPECT_EQ(GetDeletableVersions(storages, {20, 30, 50}), BackupTimes{50});
    EXPECT_EQ(Call(DeleteItems, {20, 30, 50}), kDependents);

    // 50 needs the writer that is gone now. The first storage gets no new plan for 10 either, so
    // the lack is noticed before anything is deleted.
    storages[1].Writer = nullptr;
    EXPECT_EQ(Call(DeleteItems, {10, 50}), Messages::OperationNotSupported.code);
    EXPECT_EQ(first->Deleted.size(), 1u);
}

TEST_F(ItemDeletionTest, FindsBackupsByTheirTimes) {
    const std::vector<int64_t> times{INT64_MIN, -10, -1, 0, 10, INT64_MAX};
    DeletionPlan chains;
    std::vector<TreeItem> backups;
    for (const int64_t time : times) {
        // Each time has a chain to itself, numbered 0 to 5 in ascending order of time, so the plan
        // reads back in that order.
        chains[chains.size()] = {time};
        backups.push_back({.Uid = {u"any type", 5, time}});  // no properties either
    }
    const auto writer = AddStorage(chains, backups);
    // Both bounds are included. With last below first, a negative last lies beyond the positive
    // times, as in an unsigned comparison: 10 to -5 takes 10, INT64_MAX, INT64_MIN and -10 but
    // neither -1 nor 0, while 10 to 0 takes nothing.
    const struct {
        int64_t first, last;
        std::vector<int64_t> expected;
    } cases[] = {
        {-10, 10, {-10, -1, 0, 10}},
        {10, 10, {10}},
        {11, 12, {}},
        {10, 0, {}},
        {0, -1, times},  // until the end
        {10, -5, {INT64_MIN, -10, 10, INT64_MAX}},
    };
    for (const auto& c : cases) {
        writer->Deleted.clear();
        EXPECT_EQ(Call(DeleteRoots, c.first, c.last), 0u);
        std::vector<int64_t> deleted;
        // A range without backups may leave the writer without a plan, and at(0) would throw then.
        if (!writer->Deleted.empty())
            for (const auto& [chain, chain_times] : writer->Deleted.at(0))
                deleted.push_back(*chain_times.begin());
        EXPECT_EQ(deleted, c.expected) << c.first << " to " << c.last;
    }
}

TEST_F(ItemDeletionTest, FindsBackupsByTheirIds) {
    // Ids 3 and 4 share the time 30 and so chain 3, id 1 occurs at 10 and at 40, and the last item
    // has neither time nor properties.
    const auto writer = AddStorage(
        {{1, {10}}, {2, {20}}, {3, {30}}, {4, {40}}},
        {Backup(10, 1), Backup(20), Backup(30, 3), Backup(30, 4), Backup(40, 1), {.Uid = {u"x"}}});
    EXPECT_EQ(Call(DeleteSlices, {}), 0u);
    EXPECT_EQ(Call(DeleteSlices, {Guid{9}}), 0u);
    EXPECT_EQ(Call(DeleteSlices, {Guid{3}}), kDependents) << "it would take 4 along";
    EXPECT_THAT(writer->Deleted, IsEmpty());

    // Naming both 3 and 4 frees their chain. For id 1 the plan has 10 and not 40.
    EXPECT_EQ(Call(DeleteSlices, {Guid{4}, Guid{1}, Guid{3}}), 0u);
    EXPECT_THAT(writer->Deleted, ElementsAre(DeletionPlan{{1, {10}}, {3, {30}}}));

    // A damaged backup is in nobody's way, unless it may be the one that is sought.
    trees[0]->OnCall = [count = 0](const std::string& call) mutable {
        if (call == "ReadProperties Session" && ++count == 2)
            throw Common::Error(Messages::ItemNotResolved);
    };
    EXPECT_EQ(Call(DeleteSlices, {Guid{1}}), 0u);
    EXPECT_EQ(writer->Deleted.size(), 2u);
    // With no session readable, no backup can be ruled out as the one with id 1, so the read error
    // comes through. DeleteItems goes by time and still works.
    trees[0]->OnCall = [](const std::string& call) {
        if (call == "ReadProperties Session") throw Common::Error(Messages::ItemNotResolved);
    };
    EXPECT_EQ(Call(DeleteSlices, {Guid{1}}), Messages::ItemNotResolved.code);
    EXPECT_EQ(Call(DeleteItems, {20}), 0u) << "it can be deleted";
}

}  // namespace
}  // namespace VizOdiziv
