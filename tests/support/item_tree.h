#pragma once

#include <functional>

#include "archive/items/item_storage.h"

namespace VizOdiziv {

struct TreeItem {
    ItemUid Uid = {};  // with the item's own name for its path
    PropertySets Properties = {};
    std::vector<BlobData> Blobs = {};
    std::vector<TreeItem> Children = {};
    uint32_t Rank = 0;
    bool IsReference = false;  // shows the item of this uid, with its whole path, and what it has
};

// A storage in memory:
//
//     const auto tree = std::make_shared<ItemTree>(TreeItem{
//         .Children = {{.Uid = {u"Session", kSessionItemType, 100},
//                       .Properties = {{0, {{"Size", uint64_t{5}}}}},
//                       .Blobs = {{{.Tag = 1}, ToBuffer("12345", 5)}},
//                       .Children = {{.Uid = {u"disk"}}}}}});
//     const auto root = tree->OpenRoot();
//
// Its readers, lists and nothing else hold the tree: once tree.use_count() is 1 all are gone.
class ItemTree final : public ItemStorageReader, public std::enable_shared_from_this<ItemTree> {
public:
    explicit ItemTree(TreeItem root) : root_(std::move(root)) {}

    // References need the resolver.
    std::shared_ptr<ItemReader> OpenRoot(
        const std::shared_ptr<LinkResolver>& resolver = nullptr) override;

    // Hears of every call, on the thread that makes it and before it is answered: an operation of a
    // reader and the item's name, as in "ReadProperties disk", and "Open disk" when a list gives
    // the item. It may keep a log, wait, cancel something, or throw what the call is to throw. Set
    // it while nobody reads.
    std::function<void(const std::string& call)> OnCall;

private:
    const TreeItem root_;
};

}  // namespace VizOdiziv
