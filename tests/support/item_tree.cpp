/*
 * Reads a tree of items in memory through the item reader interface. A reader keeps a reference to
 * its item and shares ownership of the whole tree, which is what keeps that item valid. The
 * overrides report to the tree's callback before they do their work, so an exception from it takes
 * the place of the answer. Children that are references go to the resolver with the parent's
 * backup time, while others get a reader of the same kind.
 */
#include "support/item_tree.h"

#include "archive/items/readers/reference_resolver.h"
#include "io/enumerators.h"
#include "io/streams/input_streams.h"

namespace VizOdiziv {
namespace {

class TreeItemReader final : public ItemReader {
public:
    // The item must lie within the tree, for only a reference to it is kept. If the report throws,
    // no reader comes about.
    TreeItemReader(std::shared_ptr<const ItemTree> tree, std::shared_ptr<LinkResolver> resolver,
                   const TreeItem& item)
        : tree_(std::move(tree)), resolver_(std::move(resolver)), item_(item) {
        Report("Open");
    }

    std::vector<uint32_t> GetPropertyRanks() const override {
        Report("GetPropertyRanks");
        const auto ranks = std::views::keys(item_.Properties);
        return {ranks.begin(), ranks.end()};
    }
    bool HasProperties(uint32_t rank) const override {
        Report("HasProperties");
        return item_.Properties.contains(rank);
    }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        Report("ReadProperties");
        const auto found = item_.Properties.find(rank);
        // A rank that the item lacks is left to the base class, as is an unknown tag in ReadBlob.
        if (found == item_.Properties.end()) return ItemReader::ReadProperties(rank, properties);
        properties = found->second;
    }
    std::vector<BlockInfo> GetBlobs() const override {
        Report("GetBlobs");
        const auto blobs = std::views::transform(item_.Blobs, &BlobData::Tag);
        return {blobs.begin(), blobs.end()};
    }
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override {
        Report("ReadBlob");
        for (const BlobData& blob : item_.Blobs)
            if (blob.Tag.Tag == tag) return CreateInputStreamOverBuffer(blob.Data);
        return ItemReader::ReadBlob(tag);
    }
    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        Report("GetChild");
        for (const TreeItem& child : item_.Children) {
            const ItemUid& uid = child.Uid;
            // A reference holds a whole path, so its last part is compared; other items hold just
            // their own name.
            const auto own_name =
                child.IsReference ? PathBuilder(uid.FullPath).GetChild() : uid.FullPath;
            // A backup time of 0 fits a child of any time, and the first child that fits wins.
            if (own_name == name.FullPath &&
                (name.BackupTime == 0 || name.BackupTime == uid.BackupTime))
                return MakeOpener()(&child);
        }
        return nullptr;
    }
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        Report("GetChildren");
        if (item_.Children.empty()) return ItemReader::GetChildren();
        const TreeItem* const first = item_.Children.data();
        // The view runs over pointers to the children, so no item is copied. The opener holds the
        // tree and so keeps the pointers valid while the list lives.
        return MakeTransformingEnumerator(
            MakeContainerEnumerator(std::views::iota(first, first + item_.Children.size())),
            MakeOpener());
    }
    uint32_t GetRank() const override {
        Report("GetRank");
        return item_.Rank;
    }
    ItemUid GetUid() const override {
        Report("GetUid");
        return item_.Uid;
    }

private:
    // Opens children, also when this reader is gone.
    std::function<std::shared_ptr<ItemReader>(const TreeItem*)> MakeOpener() const {
        // Captures copies of the members rather than this, since a list can outlive the reader
        // that made it.
        return [tree = tree_, resolver = resolver_, backup_time = item_.Uid.BackupTime](
                   const TreeItem* item) -> std::shared_ptr<ItemReader> {
            if (item->IsReference) return resolver->Resolve(item->Uid, backup_time);
            return std::make_shared<TreeItemReader>(tree, resolver, *item);
        };
    }

    void Report(const char* operation) const {
        if (tree_->OnCall)
            tree_->OnCall(operation + (" " + Common::Utf8FromUtf16(item_.Uid.FullPath)));
    }

    const std::shared_ptr<const ItemTree> tree_;
    const std::shared_ptr<LinkResolver> resolver_;
    const TreeItem& item_;
};

}  // namespace

std::shared_ptr<ItemReader> ItemTree::OpenRoot(const std::shared_ptr<LinkResolver>& resolver) {
    return std::make_shared<TreeItemReader>(shared_from_this(), resolver, root_);
}

}  // namespace VizOdiziv
