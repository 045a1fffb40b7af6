#pragma once

#include <optional>
#include <vector>

#include "core/registry/dir_item.h"

namespace Common::Registry {

// The upper levels of the registry, which are fixed: names, and folders at the ends.
struct StandardTree {
    String name;
    std::vector<StandardTree> children;
    std::optional<DirInitializer> folder = {};
};
StandardTree BuildStandardTree();
StandardTree BuildStandardTree(const String& base_folder, const String& user_folder);

// An inner node of that tree as a key.
class MemItem final : public Item {
public:
    explicit MemItem(std::shared_ptr<const StandardTree> tree) : tree_(std::move(tree)) {}

    std::unique_ptr<ItemIterator> CreateIterator() override;

private:
    class Iterator;

    const std::shared_ptr<const StandardTree> tree_;
};

}  // namespace Common::Registry
