#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <map>
#include <optional>
#include <utility>

#include "core/common/safe_assert.h"

namespace VizOdiziv {

// The least recently used entry goes first.
struct LruPolicy {
    template <class Items>
    static void Touch(Items& items, typename Items::iterator item) {
        items.splice(items.begin(), items, item);
    }
};

// The least frequently used entry goes first, and of several the one used longest ago. Each use of
// an entry counts as many times as its weight says.
struct LfuPolicy {
    LfuPolicy(uint8_t use_weight = 1) : weight(use_weight) { SAFE_ASSERT(weight); }

    template <class Items>
    static void Touch(Items& items, typename Items::iterator item) {
        const uint64_t uses = item->policy.uses += item->policy.weight;
        const auto place = std::partition_point(
            items.begin(), item, [=](const auto& other) { return other.policy.uses > uses; });
        items.splice(place, items, item);
    }

    uint64_t uses = 0;
    uint8_t weight;
};

// Keeps a limited number of values by their keys. One thread at a time.
template <class Key, class Value, class Policy = LruPolicy>
class GenericCache {
public:
    // The capacity is a number of entries; 0 is no limit.
    explicit GenericCache(uint64_t capacity) : capacity_(capacity) {}
    GenericCache(const GenericCache&) = delete;

    // Gives null when there is no such key. The value stays there until the next Put, Erase or
    // Clear. A look that is no use doesn't keep the entry longer.
    Value* Find(const Key& key, bool is_use = true) {
        const auto found = index_.find(key);
        if (found == index_.end()) return nullptr;
        if (is_use) Policy::Touch(items_, found->second);
        return &found->second->value;
    }

    // Adds an entry, in place of another when the cache is full, or replaces the value of the key,
    // whose weight stays. Gives back the value that goes: some must not be freed under the lock of
    // the cache's owner.
    std::optional<Value> Put(const Key& key, Value value, Policy policy = {}) {
        if (Value* const present = Find(key)) return std::exchange(*present, std::move(value));
        std::optional<Value> removed;
        if (capacity_ != 0 && items_.size() >= capacity_) {
            removed = std::move(items_.back().value);
            index_.erase(items_.back().key);
            items_.pop_back();
        }
        std::list<Item> item;  // joins the others when nothing can fail any more
        item.push_back({key, std::move(value), policy});
        const auto added = item.begin();
        index_.emplace(key, added);
        items_.splice(items_.end(), item);
        Policy::Touch(items_, added);
        return removed;
    }

    // Removes the keys from the first to the last, both included.
    void Erase(const Key& first, const Key& last) {
        const auto begin = index_.lower_bound(first), end = index_.upper_bound(last);
        for (auto entry = begin; entry != end; ++entry) items_.erase(entry->second);
        index_.erase(begin, end);
    }

    void Clear() {
        index_.clear();
        items_.clear();
    }

private:
    struct Item {
        Key key;
        Value value;
        Policy policy;
    };

    const uint64_t capacity_;
    std::list<Item> items_;  // the last is the next to go
    std::map<Key, typename std::list<Item>::iterator> index_;
};

}  // namespace VizOdiziv
