#include "core/registry/node.h"

namespace Common::Registry {

void Node::Release(std::shared_ptr<Node>& node) {
    auto root = node;  // has the mutex, and outlives the lock
    while (root->Parent) root = root->Parent;
    const std::lock_guard lock(root->mutex_);
    node.reset();
}

// Null when nobody holds the child, and for one that was deleted, even if it is there anew.
std::shared_ptr<Node> Node::GetChild(const Children::key_type& id) const {
    const auto entry = children_.find(id);
    auto child = entry == children_.end() ? nullptr : entry->second.lock();
    return child && child->item_ ? child : nullptr;
}

std::shared_ptr<Node> Node::AddChild(Children::key_type id, std::unique_ptr<Item> item) {
    const auto child = std::make_shared<Node>(shared_from_this(), id.second, std::move(item));
    children_.insert_or_assign(std::move(id), child);
    return child;
}

std::shared_ptr<Node> Node::HoldChild(ItemIterator& entry) {
    Children::key_type id(entry.GetSort(), entry.GetName());
    if (auto child = GetChild(id)) return child;
    return AddChild(std::move(id), entry.GetItem());
}

std::shared_ptr<Node> Node::CreateChild(Sort sort, const String& name) {
    if (!item_) throw Error(Messages::RegistryItemDeleted).With("Key", Name);
    if (const auto entry = item_->Find(sort, name)) return HoldChild(*entry);
    return AddChild({sort, name}, item_->CreateSubitem(sort, name));
}

void Node::DeleteChild(ItemIterator& entry) {
    const auto child = GetChild({entry.GetSort(), entry.GetName()});
    entry.Delete();
    if (child) child->MarkDeleted();
    Save();
}

void Node::MarkDeleted() {
    if (!item_) return;
    for (const auto& [id, held] : children_)
        if (const auto child = held.lock()) child->MarkDeleted();
    item_->OnDelete();
    item_.reset();
}

void Node::Save() {
    for (Node* node = this; node; node = node->Parent.get())
        if (node->item_) node->item_->Save();
}

}  // namespace Common::Registry
