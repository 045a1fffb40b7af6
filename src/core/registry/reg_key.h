#pragma once

#include <memory>

#include "core/common/error.h"
#include "core/registry/registry_value.h"

// The registry as its users see it. Names count without regard to case, and paths are names with
// "\" between them. Operations return their error and throw none; their results are written only on
// success. Any thread may call.
//
// A key shows its file as it was when it was first opened. What is changed through it is saved with
// the removal of a value or subkey, by Save, and when the last object of that file is released,
// where a failure can only be traced.
namespace Common {
namespace Registry {
class ItemIterator;
class Node;
}  // namespace Registry

class RegValue {
public:
    explicit RegValue(std::shared_ptr<Registry::Node> node) : node_(std::move(node)) {}
    ~RegValue();

    const String& GetName() const;
    Error GetValue(RegistryValue& value) const;
    Error SetValue(const RegistryValue& value);

private:
    std::shared_ptr<Registry::Node> node_;
};

class RegKey {
public:
    // Walks the subkeys or the values. Not to be used once some were created or deleted.
    template <class Entry>
    class Iterator {
    public:
        Iterator(std::shared_ptr<Registry::Node> node,
                 std::unique_ptr<Registry::ItemIterator> entry);
        ~Iterator();

        void Next();
        bool IsValid() const;
        std::unique_ptr<Entry> OpenCurrent() const;  // null when that fails

    private:
        void SkipOthers();

        std::shared_ptr<Registry::Node> node_;
        std::unique_ptr<Registry::ItemIterator> entry_;
    };
    using KeyIterator = Iterator<RegKey>;
    using ValueIterator = Iterator<RegValue>;

    explicit RegKey(std::shared_ptr<Registry::Node> node) : node_(std::move(node)) {}
    ~RegKey();

    const String& GetName() const;

    // Null when the key cannot be listed.
    std::unique_ptr<KeyIterator> GetKeyIterator() const;
    std::unique_ptr<ValueIterator> GetValueIterator() const;

    // The Create operations open what is there already. A new value is an empty text.
    Error CreateValue(const String& name, std::unique_ptr<RegValue>& value);
    Error OpenValue(const String& name, std::unique_ptr<RegValue>& value) const;
    Error DeleteValue(const String& name);

    Error CreateSubkey(const String& path, std::unique_ptr<RegKey>& key);
    Error OpenSubkey(const String& path, std::unique_ptr<RegKey>& key) const;
    Error DeleteSubkey(const String& path);  // with all below it

    Error Save();

private:
    template <class Entry>
    std::unique_ptr<Iterator<Entry>> GetIterator() const;

    std::shared_ptr<Registry::Node> node_;
};

}  // namespace Common
