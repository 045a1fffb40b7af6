/*
 * Walks a path down from the root, one child at a time, and keeps the folders it has opened so
 * that a later search can start further down. Find looks for the item itself, then for the deepest
 * folder above it, and opens just the steps that are left. The folder right above the item asked
 * for goes to one cache and those higher up to another, both under one mutex that is free while
 * items are read.
 */
#include "archive/storage/item_by_uid_finder.h"

#include "archive/storage/item_reader_decorators.h"
#include "archive/storage/item_reference.h"
#include "archive/storage/propagate_actual_uid.h"
#include "io/path_builder.h"

namespace VizOdiziv {

std::shared_ptr<ItemReader> ItemByUidFinder::Find(const std::shared_ptr<ItemReader>& root,
                                                  const ItemUid& uid) {
    if (uid.FullPath.empty()) return root;
    // A hit means that the item was a folder on the way to something else, since the last item of
    // a path is returned without being put in.
    if (auto found = FindItem(uid)) return found;
    const std::vector<PathStep> steps = SplitPath(uid.FullPath);
    const size_t last = steps.size() - 1;
    const auto make_key = [&](size_t step_count) {
        const size_t end = step_count == 0 ? 0 : steps[step_count - 1].End;
        return ItemUid{.FullPath = uid.FullPath.substr(0, end), .BackupTime = uid.BackupTime};
    };

    // Up to the deepest folder that is open already. A separator in front stands for nothing.
    std::shared_ptr<ItemReader> item;
    size_t next = last;  // the first step to take from there
    ItemUid key = make_key(last);
    // For "a/b/c" it tries "a/b" and then "a". At the break, next is the number of steps that the
    // folder covers and so also the index of the first one left; without a hit the walk begins at
    // the root.
    for (; next > 0 && steps[next - 1].End > 0; --next) {
        key.FullPath.resize(steps[next - 1].End);
        if ((item = FindFolder(key, next == last))) break;
    }

    // Only the children of the root are told apart by their backups.
    int64_t backup_time = item ? 0 : uid.BackupTime;
    auto actual_uid = item ? ReadActualUid(*item) : std::nullopt;
    if (!item) item = root;
    for (;; ++next) {
        item = item->GetChild({.FullPath = steps[next].Name, .BackupTime = backup_time});
        if (!item) return nullptr;
        backup_time = 0;
        actual_uid = PropagateActualUid(*item, actual_uid);
        if (actual_uid) {
            PropertyTree computed;
            SetActualUid(*actual_uid, computed);
            // The folder goes into the cache with this override, so a later search that starts
            // from it reads the same value again.
            item = CreateAttributesOverridingItemReader(std::move(item), kComputedPropertiesRank,
                                                        std::move(computed));
        }
        if (next == last) return item;
        Put(make_key(next + 1), {item, make_key(next)}, next + 1 == last);
    }
}

void ItemByUidFinder::Clear() {
    const std::lock_guard guard(mutex_);
    parents_.Clear();
    ancestors_.Clear();
}

std::shared_ptr<ItemReader> ItemByUidFinder::FindItem(const ItemUid& key) {
    const std::lock_guard guard(mutex_);
    const Entry* found = parents_.Find(key, false);
    if (!found) found = ancestors_.Find(key, false);
    if (!found) return nullptr;
    TouchAncestors(*found);
    return found->reader;
}

std::shared_ptr<ItemReader> ItemByUidFinder::FindFolder(const ItemUid& key, bool is_parent) {
    const std::lock_guard guard(mutex_);
    return is_parent ? FindIn(parents_, ancestors_, key) : FindIn(ancestors_, parents_, key);
}

// An entry of the other cache comes into this one too.
template <class Cache, class OtherCache>
std::shared_ptr<ItemReader> ItemByUidFinder::FindIn(Cache& cache, OtherCache& other,
                                                    const ItemUid& key) {
    if (const Entry* const found = cache.Find(key)) return found->reader;
    const Entry* const found = other.Find(key, false);
    if (!found) return nullptr;
    TouchAncestors(*found);
    return cache.Put(key, *found).reader;
}

// Whatever is used keeps the folders above it.
void ItemByUidFinder::TouchAncestors(const Entry& entry) {
    // Stops below the root, or at the first folder that ancestors_ doesn't have.
    for (const Entry* next = &entry; next && !next->parent.FullPath.empty();)
        next = ancestors_.Find(next->parent);
}

void ItemByUidFinder::Put(const ItemUid& key, Entry entry, bool is_parent) {
    const std::lock_guard guard(mutex_);
    if (is_parent)
        parents_.Put(key, std::move(entry));
    else
        ancestors_.Put(key, std::move(entry));
}

}  // namespace VizOdiziv
