#include "archive/items/readers/item_by_uid_finder.h"

#include "archive/items/readers/item_reader_decorators.h"
#include "archive/items/readers/reference_properties.h"
#include "io/paths/item_path.h"

namespace VizOdiziv {

std::shared_ptr<ItemReader> ItemByUidFinder::Find(const std::shared_ptr<ItemReader>& root,
                                                  const ItemUid& uid) {
    if (uid.FullPath.empty()) return root;
    if (const auto found = FindEntry({uid})) return found->reader;
    const std::vector<PathStep> steps = SplitPath(uid.FullPath);
    const size_t last = steps.size() - 1;
    const auto make_key = [&](size_t step_count) {
        const size_t end = step_count == 0 ? 0 : steps[step_count - 1].End;
        return Key{{.FullPath = uid.FullPath.substr(0, end), .BackupTime = uid.BackupTime}};
    };

    // Up to the deepest folder that is open already. A separator in front stands for nothing.
    std::shared_ptr<ItemReader> item;
    size_t next = last;  // the first step to take from there
    Key key = make_key(last);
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
            item = CreateAttributesOverridingItemReader(std::move(item), kComputedPropertiesRank,
                                                        std::move(computed));
        }
        if (next == last) return item;
        Put(make_key(next + 1), {item, make_key(next)}, next + 1 == last);
    }
}

void ItemByUidFinder::Clear() {
    auto old = std::make_unique<Caches>();  // freed without the lock
    const std::lock_guard guard(mutex_);
    caches_.swap(old);
}

std::optional<ItemByUidFinder::Entry> ItemByUidFinder::FindEntry(const Key& key) {
    const std::lock_guard guard(mutex_);
    const Entry* found = caches_->parents.Find(key, false);
    if (!found) found = caches_->ancestors.Find(key, false);
    if (!found) return {};
    // Whatever is used keeps the folders above it.
    for (const Entry* next = found; next && !next->parent.FullPath.empty();)
        next = caches_->ancestors.Find(next->parent);
    return *found;
}

std::shared_ptr<ItemReader> ItemByUidFinder::FindFolder(const Key& key, bool is_parent) {
    {
        const std::lock_guard guard(mutex_);
        const Entry* const found =
            is_parent ? caches_->parents.Find(key) : caches_->ancestors.Find(key);
        if (found) return found->reader;
    }
    const auto found = FindEntry(key);
    if (!found) return nullptr;
    Put(key, *found, is_parent);  // an entry of the other cache comes into this one too
    return found->reader;
}

void ItemByUidFinder::Put(const Key& key, Entry entry, bool is_parent) {
    std::optional<Entry> removed;  // freed without the lock
    const std::lock_guard guard(mutex_);
    removed = is_parent ? caches_->parents.Put(key, std::move(entry))
                        : caches_->ancestors.Put(key, std::move(entry));
}

}  // namespace VizOdiziv
