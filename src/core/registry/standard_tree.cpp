#include "core/registry/standard_tree.h"

namespace Common::Registry {

class MemItem::Iterator final : public ItemIterator {
public:
    explicit Iterator(std::shared_ptr<const StandardTree> tree) : tree_(std::move(tree)) {}

    void Next() override { ++index_; }
    bool IsValid() override { return index_ < tree_->children.size(); }
    String GetName() override { return GetTree().name; }
    std::unique_ptr<Item> GetItem() override {
        if (GetTree().folder) return std::make_unique<CommonDirItem>(*GetTree().folder);
        return std::make_unique<MemItem>(std::shared_ptr<const StandardTree>(tree_, &GetTree()));
    }
    void Delete() override { throw Error(Messages::RegistryNotSupported); }

private:
    const StandardTree& GetTree() { return tree_->children[index_]; }

    const std::shared_ptr<const StandardTree> tree_;
    size_t index_ = 0;
};

std::unique_ptr<ItemIterator> MemItem::CreateIterator() {
    return std::make_unique<Iterator>(tree_);
}

}  // namespace Common::Registry
