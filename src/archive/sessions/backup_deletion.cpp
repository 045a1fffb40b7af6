/*
 * Deletes backups from all storages of an archive and then from its place. DeleteRoots and
 * DeleteSlices turn a range of times or a list of ids into a set of times and pass it to
 * DeleteItems, which plans first, refuses the whole request if anything stands against it, and
 * only then deletes. GetDeletableVersions runs the same plan without deleting.
 */
#include "archive/sessions/backup_deletion.h"

#include <algorithm>

#include "archive/items/backup_properties.h"
#include "archive/items/messages.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/places/meta/backups_accessor.h"
#include "archive/storages/messages.h"
#include "core/common/tracing.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::Guid;

// A property that is missing gives no id; damage may throw, and both callers catch that.
std::optional<Guid> FindId(const ItemReader& backup, const char* property) {
    PropertyTree properties;
    TryReadItemProperties(backup, kBackupPropertiesRank, properties);
    return FindTreeProperty<Guid>(properties, property);
}

// Calls the function for each child of the archive's root.
template <class Function>
void ForEachBackup(const ArchiveToModify& archive, Function function) {
    const auto root = archive.Resolver.GetRoot();
    if (!root) return;
    for (const auto children = root->GetChildren(); children->IsValid(); children->MoveNext()) {
        const auto child = children->GetValue();
        function(*child, child->GetUid());
    }
}

// What each storage deletes. Takes out the backups that can't go because of others. The numbers of
// chains differ in meaning between storages, so each one gets only its own plan.
std::vector<DeletionPlan> PlanDeletion(const std::vector<ItemStorage>& storages,
                                       BackupTimes& backups) {
    std::vector<DeletionPlan> plans;
    // What one storage has to keep may leave a chain of another one incomplete.
    for (size_t count = backups.size() + 1; backups.size() < count;) {
        count = backups.size();
        plans.clear();
        for (const ItemStorage& storage : storages) {
            // Added even for a storage without a reader, because the callers match plans to
            // storages by index.
            DeletionPlan& plan = plans.emplace_back();
            if (!storage.Reader) continue;
            const DeletionPlan grouped = storage.Reader->GroupByChain(backups);
            plan = storage.Reader->KeepFullyCoveredChains(grouped);
            // Storages later in the same pass already see the smaller set; those before them see
            // it in the next pass.
            for (const auto& [chain, times] : grouped)
                if (!plan.contains(chain))
                    for (const int64_t time : times) backups.erase(time);
        }
    }
    return plans;
}

BackupTimes GetBackups(const std::vector<DeletionPlan>& plans) {
    BackupTimes backups;
    for (const DeletionPlan& plan : plans)
        for (const auto& [chain, times] : plan) backups.insert(times.begin(), times.end());
    return backups;
}

}  // namespace

void DeleteItems(const ArchiveToModify& archive, const BackupTimes& backups) {
    if (backups.empty()) return;
    BackupTimes deletable = backups;
    const std::vector<DeletionPlan> plans = PlanDeletion(archive.Storages, deletable);
    if (deletable != backups) throw Error(Messages::BackupsHaveDependents);
    // All writers are checked before the first deletion, so a storage that can't write doesn't
    // leave the others half done.
    for (size_t i = 0; i < plans.size(); ++i)
        if (!plans[i].empty() && !archive.Storages[i].Writer)
            throw Error(Messages::OperationNotSupported);

    // The place keeps what it has of backups that no storage can delete.
    const BackupTimes planned = GetBackups(plans);
    const auto accessor = archive.Place.GetBackupsAccessor();
    // Collected before the storages delete, while the backups can still be read.
    std::set<Guid> session_ids;
    if (accessor)
        ForEachBackup(archive, [&](const ItemReader& backup, const ItemUid& uid) {
            if (uid.ItemType != kSessionItemType || !planned.contains(uid.BackupTime)) return;
            Common::TraceExceptionOf([&] {  // a damaged backup can be deleted too
                if (const auto id = FindId(backup, kSessionIdProperty)) session_ids.insert(*id);
            });
        });

    for (size_t i = 0; i < plans.size(); ++i)
        if (!plans[i].empty())
            archive.Storages[i].Writer->DeleteBackups(plans[i],
                                                      archive.Resolver.GetPropertyNameEncoder());
    // Comes last: if a storage throws, the place still has its records of these backups.
    if (accessor) accessor->RemoveBackups(session_ids);
}

void DeleteRoots(const ArchiveToModify& archive, int64_t first, int64_t last) {
    BackupTimes backups;
    ForEachBackup(archive, [&](const ItemReader&, const ItemUid& uid) {
        const int64_t time = uid.BackupTime;
        // From 100 to -1 the comparison is unsigned, and -1 is the highest value: 200 is included
        // and 50 is not. From -5 to 5 it is signed, so 0 is included.
        const bool is_between =
            first <= last ? first <= time && time <= last
                          : uint64_t(first) <= uint64_t(time) && uint64_t(time) <= uint64_t(last);
        if (is_between) backups.insert(time);
    });
    DeleteItems(archive, backups);
}

void DeleteSlices(const ArchiveToModify& archive, const std::vector<Guid>& backup_ids) {
    const std::set<Guid> asked(backup_ids.begin(), backup_ids.end());
    std::map<Guid, int64_t> found;
    BackupTimes others;
    // Stays empty if all could be read; of several errors the last one is kept.
    Error damage;
    ForEachBackup(archive, [&](const ItemReader& backup, const ItemUid& uid) {
        if (uid.ItemType != kSessionItemType) return;
        std::optional<Guid> id;
        try {
            id = FindId(backup, kBackupIdProperty);
        } catch (const Error& error) {
            damage = error;
        }
        // A backup that couldn't be read has no id and lands among the others, which protects its
        // time. A second backup with an id already found is put in neither collection.
        if (id && asked.contains(*id))
            found.emplace(*id, uid.BackupTime);
        else
            others.insert(uid.BackupTime);
    });
    // One that can't be read matters only if it may be among those that are to go.
    if (found.size() < asked.size()) Common::ThrowIfError(damage);

    BackupTimes backups;
    for (const auto& [id, time] : found) backups.insert(time);
    if (std::ranges::any_of(backups, [&](int64_t time) { return others.contains(time); }))
        throw Error(Messages::BackupsHaveDependents);
    DeleteItems(archive, backups);
}

BackupTimes GetDeletableVersions(const std::vector<ItemStorage>& storages,
                                 const BackupTimes& backups) {
    BackupTimes deletable = backups;
    // Times that no storage knows are in no plan, so they are missing from the result too.
    return GetBackups(PlanDeletion(storages, deletable));
}

}  // namespace VizOdiziv
