#include "core/registry/reg_key.h"

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include "core/common/exception.h"
#include "core/common/safe_assert.h"
#include "core/registry/node.h"

namespace Common {
namespace {

using Registry::Item;
using Registry::ItemIterator;
using Registry::Node;
using Registry::Sort;

// Runs a part of an operation alone in its registry. Gives what it throws.
template <class Part>
Error Run(Node& node, Part part) {
    return CatchError([&] {
        const std::lock_guard lock(node.GetMutex());
        part();
    });
}

// The same for a part that finds a node. The entry takes it only after that: the object that it
// held before may have been the last of this registry.
template <class Entry, class Part>
Error Open(Node& node, std::unique_ptr<Entry>& entry, Part part) {
    std::unique_ptr<Entry> found;
    Error error = Run(node, [&] { found = std::make_unique<Entry>(part()); });
    if (!error) entry = std::move(found);
    return error;
}

// The same for a part that works on a value. An error names it and its key.
template <class Part>
Error RunOnValue(Node& value, Part part) {
    Error error = Run(value, [&] {
        if (!value.GetItem()) throw Error(Messages::CannotReadRegistryValue);
        part(*value.GetItem());
    });
    return error ? error.With("Key", value.Parent->Name).With("Value", value.Name) : error;
}

struct Found {
    std::shared_ptr<Node> parent;
    std::unique_ptr<ItemIterator> position;
};

std::vector<String> SplitPath(const String& path) {
    std::vector<String> names;
    return boost::split(names, path, boost::is_any_of(u"\\"));
}

Found FindSubkey(std::shared_ptr<Node> parent, const String& path) {
    std::unique_ptr<ItemIterator> position;
    for (const String& name : SplitPath(path)) {
        SAFE_ASSERT(!name.empty());
        if (position) parent = parent->HoldChild(*position);
        position = parent->GetItem() ? parent->GetItem()->Find(Sort::KEY, name) : nullptr;
        if (!position) throw Error(Messages::SubkeyNotFound).With("Key", path);
    }
    return {std::move(parent), std::move(position)};
}

Found FindValue(std::shared_ptr<Node> key, const String& name) {
    auto position = key->GetItem() ? key->GetItem()->Find(Sort::VALUE, name) : nullptr;
    if (!position) throw Error(Messages::ValueNotFound).With("Value", name);
    return {std::move(key), std::move(position)};
}

template <class Entry>
constexpr Sort kSortOf = std::is_same_v<Entry, RegValue> ? Sort::VALUE : Sort::KEY;

}  // namespace

RegValue::~RegValue() { Node::Release(node_); }

const String& RegValue::GetName() const { return node_->Name; }

Error RegValue::GetValue(RegistryValue& value) const {
    return RunOnValue(*node_, [&](Item& item) { value = Registry::Deserialize(item.GetValue()); });
}

Error RegValue::SetValue(const RegistryValue& value) {
    return RunOnValue(*node_, [&](Item& item) { item.SetValue(Registry::Serialize(value)); });
}

template <class Entry>
RegKey::Iterator<Entry>::Iterator(std::shared_ptr<Node> node, std::unique_ptr<ItemIterator> entry)
    : node_(std::move(node)), entry_(std::move(entry)) {
    SkipOthers();
}

template <class Entry>
RegKey::Iterator<Entry>::~Iterator() {
    entry_.reset();
    Node::Release(node_);
}

template <class Entry>
void RegKey::Iterator<Entry>::SkipOthers() {
    while (entry_->IsValid() && entry_->GetSort() != kSortOf<Entry>) entry_->Next();
}

template <class Entry>
void RegKey::Iterator<Entry>::Next() {
    Run(*node_, [&] {
        if (!node_->GetItem()) return;
        entry_->Next();
        SkipOthers();
    });
}

template <class Entry>
bool RegKey::Iterator<Entry>::IsValid() const {
    bool is_valid = false;
    Run(*node_, [&] { is_valid = node_->GetItem() && entry_->IsValid(); });
    return is_valid;
}

template <class Entry>
std::unique_ptr<Entry> RegKey::Iterator<Entry>::OpenCurrent() const {
    std::unique_ptr<Entry> entry;
    Run(*node_, [&] {
        // What another thread created or deleted may have moved a key to the place of a value.
        if (node_->GetItem() && entry_->IsValid() && entry_->GetSort() == kSortOf<Entry>)
            entry = std::make_unique<Entry>(node_->HoldChild(*entry_));
    });
    return entry;
}

template class RegKey::Iterator<RegKey>;
template class RegKey::Iterator<RegValue>;

RegKey::~RegKey() { Node::Release(node_); }

const String& RegKey::GetName() const { return node_->Name; }

template <class Entry>
std::unique_ptr<RegKey::Iterator<Entry>> RegKey::GetIterator() const {
    std::unique_ptr<Iterator<Entry>> iterator;
    Run(*node_, [&] {
        if (Item* item = node_->GetItem())
            iterator = std::make_unique<Iterator<Entry>>(node_, item->CreateIterator());
    });
    return iterator;
}

std::unique_ptr<RegKey::KeyIterator> RegKey::GetKeyIterator() const {
    return GetIterator<RegKey>();
}
std::unique_ptr<RegKey::ValueIterator> RegKey::GetValueIterator() const {
    return GetIterator<RegValue>();
}

Error RegKey::CreateValue(const String& name, std::unique_ptr<RegValue>& value) {
    return Open(*node_, value, [&] { return node_->CreateChild(Sort::VALUE, name); });
}

Error RegKey::OpenValue(const String& name, std::unique_ptr<RegValue>& value) const {
    return Open(*node_, value, [&] {
        const Found found = FindValue(node_, name);
        return found.parent->HoldChild(*found.position);
    });
}

Error RegKey::DeleteValue(const String& name) {
    return Run(*node_, [&] {
        const Found found = FindValue(node_, name);
        found.parent->DeleteChild(*found.position);
    });
}

Error RegKey::CreateSubkey(const String& path, std::unique_ptr<RegKey>& key) {
    return Open(*node_, key, [&] {
        auto node = node_;
        for (const String& name : SplitPath(path)) node = node->CreateChild(Sort::KEY, name);
        return node;
    });
}

Error RegKey::OpenSubkey(const String& path, std::unique_ptr<RegKey>& key) const {
    return Open(*node_, key, [&] {
        const Found found = FindSubkey(node_, path);
        return found.parent->HoldChild(*found.position);
    });
}

Error RegKey::DeleteSubkey(const String& path) {
    return Run(*node_, [&] {
        const Found found = FindSubkey(node_, path);
        found.parent->DeleteChild(*found.position);
    });
}

Error RegKey::Save() {
    return Run(*node_, [&] { node_->Save(); });
}

}  // namespace Common
