#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "core/registry/item.h"

namespace Common::Registry {

// A key or value that somebody holds. All who hold it share its node, and with that its item, so a
// key file is loaded once; and all see it when the entry is deleted. A node keeps those above it.
//
// The nodes of a registry have one mutex, to be held around every call.
class Node : public std::enable_shared_from_this<Node> {
public:
    explicit Node(std::unique_ptr<Item> root) : item_(std::move(root)) {}
    Node(std::shared_ptr<Node> parent, String name, std::unique_ptr<Item> item)
        : Name(std::move(name)), Parent(std::move(parent)), item_(std::move(item)) {}

    // Lets go of a node, under the mutex: when it was the last one to hold a key file, nobody can
    // open the key before it is saved. Otherwise that could undo what the other one saves.
    static void Release(std::shared_ptr<Node>& node);

    std::mutex& GetMutex() { return Parent ? Parent->GetMutex() : mutex_; }

    Item* GetItem() const { return item_.get(); }  // null once the entry was deleted

    // The node of an entry of this one.
    std::shared_ptr<Node> HoldChild(ItemIterator& entry);

    // The same for the entry of that name, which is created where it is missing.
    std::shared_ptr<Node> CreateChild(Sort sort, const String& name);

    void DeleteChild(ItemIterator& entry);

    void Save();  // the key file that the entry is in

    const String Name;
    const std::shared_ptr<Node> Parent;

private:
    using Children = std::map<std::pair<Sort, String>, std::weak_ptr<Node>>;

    std::shared_ptr<Node> GetChild(const Children::key_type& id) const;
    std::shared_ptr<Node> AddChild(Children::key_type id, std::unique_ptr<Item> item);
    void MarkDeleted();

    std::mutex mutex_;  // of the root
    std::unique_ptr<Item> item_;
    Children children_;
};

}  // namespace Common::Registry
