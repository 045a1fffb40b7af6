#pragma once

#include <cstdint>
#include <memory>

#include "core/common/error.h"
#include "core/registry/messages.h"
#include "core/registry/registry_value.h"

namespace Common::Registry {

enum class Sort : uint32_t { KEY = 0, VALUE = 1 };

class Item;

// Stands on one entry of an item, or past the last one; the item outlives it. Not to be used once
// an entry was created or deleted.
class ItemIterator {
public:
    virtual ~ItemIterator() = default;

    virtual void Next() = 0;
    virtual bool IsValid() = 0;
    virtual String GetName() = 0;
    virtual Sort GetSort() { return Sort::KEY; }
    virtual std::unique_ptr<Item> GetItem() = 0;
    virtual void Delete() = 0;
};

// A key or value as its store has it: the fixed upper levels, a folder whose files are keys, a key
// file, or an element in it. Items are views without state of their own, and know nothing of each
// other; nodes let handles share them. Failures are thrown.
class Item {
public:
    virtual ~Item() = default;

    virtual std::unique_ptr<ItemIterator> CreateIterator() = 0;

    // Stands on the first entry that has the name in any case; null without one.
    virtual std::unique_ptr<ItemIterator> Find(Sort sort, const String& name);

    // Adds an entry, of a name that Find does not know.
    virtual std::unique_ptr<Item> CreateSubitem(Sort, const String&) {
        throw Error(Messages::RegistryNotSupported);
    }

    // The content of a value.
    virtual StoredValue GetValue() { throw Error(Messages::CannotReadRegistryValue); }
    virtual void SetValue(const StoredValue&) { throw Error(Messages::CannotReadRegistryValue); }

    // Writes what has been changed below this item, where it has a file.
    virtual void Save() {}

    // The entry is gone from its store: nothing of it may be saved any more.
    virtual void OnDelete() {}
};

}  // namespace Common::Registry
