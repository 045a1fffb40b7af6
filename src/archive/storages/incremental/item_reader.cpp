/*
 * Serves one backup of the storage as a tree of item readers, each made from a record that was
 * read before the reader was. CreateRootItemReader reads the backup's record in one bunch, and
 * OpenChild reads those below it in the bunch with the children, on request and one level at a
 * time. Names and enumeration both lead to OpenChild through one numbering of children. The
 * readers of a tree share the bunch cache and the resolver, which opens the children that are only
 * referred to.
 */
#include "archive/storages/incremental/item_reader.h"

#include <algorithm>
#include <ranges>

#include "archive/items/readers/item_reader_decorators.h"
#include "core/file/messages.h"
#include "io/enumerators.h"
#include "io/paths/item_path.h"

namespace VizOdiziv::Incremental {
namespace {

using Common::String;

// Where the record of an item lies, and those of the items above it. In a damaged archive an item
// may be below itself, and a walk would not end.
class RecordPath {
public:
    // The order of the fields counts: lowest_ is set from `above` before above_ takes the pointer
    // away.
    RecordPath(uint64_t offset, std::shared_ptr<const RecordPath> above)
        : offset_(offset),
          lowest_(above ? std::min(offset, above->lowest_) : offset),
          above_(std::move(above)) {}

    // Folders may be deeper than the stack, so no destructor runs inside that of the one below.
    ~RecordPath() {
        // Each step copies the pointer to the next record before it lets go of the current one.
        // That one's destructor then finds a use count of 2 and stops at once, so the depth stays
        // at one. A record that another reader still holds ends the loop.
        for (auto next = std::move(above_); next && next.use_count() == 1;)
            next = std::shared_ptr(next->above_);
    }

    bool Contains(uint64_t offset) const {
        // With records at 500 and 300 above, lowest_ is 300: a child at 200 is new without a walk,
        // one at 500 is looked for and found.
        if (offset < lowest_) return false;  // as records mostly lie before that of their folder
        for (const RecordPath* next = this; next; next = next->above_.get())
            if (next->offset_ == offset) return true;
        return false;
    }

private:
    const uint64_t offset_;
    const uint64_t lowest_;  // of all these
    std::shared_ptr<const RecordPath> above_;
};

class IncrementalItemReader final : public ItemReader,
                                    public std::enable_shared_from_this<IncrementalItemReader> {
public:
    // The path is that of the record in the bunch with the children; null for a backup.
    IncrementalItemReader(std::shared_ptr<const BunchCache> bunches, uint64_t data_bunch,
                          uint64_t children_bunch, ItemHeader header,
                          std::shared_ptr<const RecordPath> path,
                          std::shared_ptr<LinkResolver> resolver)
        : bunches_(std::move(bunches)),
          data_bunch_(data_bunch),
          children_bunch_(children_bunch),
          header_(std::move(header)),
          path_(std::move(path)),
          resolver_(std::move(resolver)) {}

    // Only ranks with properties in the record are given; for others ReadProperties leaves the
    // answer to the base class.
    std::vector<uint32_t> GetPropertyRanks() const override {
        const auto ranks = std::views::keys(header_.Properties);
        return {ranks.begin(), ranks.end()};
    }
    std::vector<BlockInfo> GetBlobs() const override {
        std::vector<BlockInfo> blobs;
        for (const auto& [tag, location] : header_.Blobs) blobs.push_back({tag, location.Rank});
        return blobs;
    }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        const auto found = header_.Properties.find(rank);
        if (found == header_.Properties.end()) return ItemReader::ReadProperties(rank, properties);
        properties = found->second;
    }
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override {
        const auto found = header_.Blobs.find(tag);
        if (found == header_.Blobs.end()) return ItemReader::ReadBlob(tag);
        // Blobs lie in the bunch of the item's own record, which for a backup may be another than
        // that of its children.
        return bunches_->OpenBlob(data_bunch_, found->second.Range);
    }

    // A time of 0 takes the first child of that name in the order of OpenChild, so an own child
    // wins over one referred to. Without a match the result is null.
    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        for (const ChildName& child :
             std::ranges::equal_range(child_names_.Get(), name.FullPath, {}, &ChildName::Name))
            if (name.BackupTime == 0 || name.BackupTime == child.BackupTime)
                return OpenChild(child.Index);
        return nullptr;
    }
    // The function holds the folder, so the enumerator may outlive the caller's pointer to it.
    // This needs a reader that a shared_ptr owns, as both places that make one see to.
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        return MakeTransformingEnumerator(
            MakeContainerEnumerator(std::views::iota(
                size_t{0}, header_.Children.size() + header_.ReferencedChildren.size())),
            [folder = shared_from_this()](size_t index) { return folder->OpenChild(index); });
    }

    uint32_t GetRank() const override { return header_.Rank; }
    ItemUid GetUid() const override { return header_.Uid; }

private:
    struct ChildName {
        String Name;
        int64_t BackupTime;
        size_t Index;
    };

    // Who follows references asks for one child of a folder after the other.
    std::vector<ChildName> SortChildNames() const {
        // names.size() is the index that OpenChild expects, and it runs on through both loops.
        // With 3 own children the first one referred to gets 3, and OpenChild(3) takes
        // ReferencedChildren[0].
        std::vector<ChildName> names;
        for (const ItemDescriptor& child : header_.Children)
            names.push_back({child.Name, child.BackupTime, names.size()});
        for (const ItemUid& child : header_.ReferencedChildren)
            names.push_back(
                {PathBuilder(child.FullPath).GetChild(), child.BackupTime, names.size()});
        // Stable, so that equal names keep the order of their indexes, on which GetChild relies.
        std::ranges::stable_sort(names, {}, &ChildName::Name);
        return names;
    }

    // The item's own children come first, then those that it refers to.
    std::shared_ptr<ItemReader> OpenChild(size_t index) const {
        const int64_t backup_time = header_.Uid.BackupTime;
        if (index >= header_.Children.size())
            return resolver_->Resolve(header_.ReferencedChildren[index - header_.Children.size()],
                                      backup_time);
        const ItemDescriptor& child = header_.Children[index];
        // Checked before the record is read. If 500 has a child at 300 and that one names 500
        // again, the walk ends here with an error. A backup has no path, so the paths start with
        // its children.
        if (path_ && path_->Contains(child.RecordOffset))
            throw Common::Error(Messages::FileCorrupted);
        auto reader = std::make_shared<IncrementalItemReader>(
            bunches_, children_bunch_, children_bunch_,
            bunches_->ReadItem(children_bunch_, child.RecordOffset),
            std::make_shared<RecordPath>(child.RecordOffset, path_), resolver_);
        // The record may come from another backup than this item; the decorator is then given the
        // time of this one.
        if (child.BackupTime == backup_time) return reader;
        return CreateBackupTimeItemReaderDecorator(std::move(reader), backup_time);
    }

    const std::shared_ptr<const BunchCache> bunches_;
    const uint64_t data_bunch_;
    const uint64_t children_bunch_;
    const ItemHeader header_;
    const std::shared_ptr<const RecordPath> path_;
    const std::shared_ptr<LinkResolver> resolver_;
    // Made for GetChild alone; enumerating doesn't need it. The function keeps `this`, so the
    // names are those of this very object.
    const LazyValue<std::vector<ChildName>> child_names_{[this] { return SortChildNames(); }};
};

}  // namespace

std::shared_ptr<ItemReader> CreateRootItemReader(std::shared_ptr<const BunchCache> bunches,
                                                 uint64_t data_bunch, uint64_t children_bunch,
                                                 const ItemDescriptor& backup,
                                                 std::shared_ptr<LinkResolver> resolver) {
    // A statement of its own, because the call below moves `bunches` away and the order of its
    // arguments is not fixed.
    ItemHeader header = bunches->ReadItem(data_bunch, backup.RecordOffset);
    return std::make_shared<IncrementalItemReader>(std::move(bunches), data_bunch, children_bunch,
                                                   std::move(header), nullptr, std::move(resolver));
}

}  // namespace VizOdiziv::Incremental
