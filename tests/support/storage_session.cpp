/*
 * Takes one storage through the steps of a client's session and turns items into text, so that
 * tests can compare what an archive holds with what it should hold. Write sends a tree through
 * WriteItem to the storage's writer; Describe reads it back through the link resolver and
 * DescribeItem. DescribeBackups makes the same kind of text from trees in memory. Commit drops the
 * resolver, which Write, Delete and Describe use, so these must come before it.
 */
#include "support/storage_session.h"

#include <algorithm>

#include "archive/items/readers/null_item_reader.h"
#include "archive/places/stream_names.h"
#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

// Of an archive with one storage.
class Coordinator final : public ItemStorageCoordinator {
public:
    Coordinator(const ItemStorage& storage, uint32_t mode) {
        if (!storage.Writer) return;
        // Points to this object without owning it, as no owning pointer exists while the
        // constructor runs. What keeps the object alive is coordinator_ in StorageSession.
        const std::shared_ptr<ItemStorageCoordinator> self(std::shared_ptr<void>(), this);
        const uint64_t newest = storage.Writer->SetCoordinator(self).value_or(0);
        // With no number yet, or 0, it starts at 1. Otherwise the bool adds one only in a mode
        // that IsOpenMode3 accepts: 4 becomes 5 there and stays 4 elsewhere.
        number_ = newest == 0 ? 1 : newest + IsOpenMode3(mode);
    }
    uint64_t GetSequenceNumber() override { return number_; }

private:
    uint64_t number_ = 0;
};

// The index of the variant's alternative goes in front, so that values of different types differ
// even when their texts are alike.
std::string DescribeValue(const PropertyValueType& value) {
    return std::to_string(value.index()) + ":" + ExtractPropertyValue<std::string>(value);
}

// What "Archive2" adds to the properties of its items.
bool IsOfStorage(const std::string& property) {
    return property == "ItemDirtyState" || property == "IsArchive2DirectoryItem";
}

// Reads until a block is empty, so blocks shorter than asked for do no harm. The hash is sure to
// agree only within one run of the program, so the text is for comparing, not for keeping.
std::string DescribeBlob(RandomAccessInputStream& stream) {
    std::string bytes;
    while (true) {
        const auto block = stream.Read(100'000);
        if (block->GetDataSize() == 0) break;
        bytes.append(reinterpret_cast<const char*>(block->GetData()), block->GetDataSize());
    }
    return std::to_string(bytes.size()) + " bytes " +
           std::to_string(std::hash<std::string>()(bytes));
}

}  // namespace

// Relies on the order of the fields in the class: storage_ comes before coordinator_, and both
// storage_ and finder_ before resolver_, which are made from them. A storage without a reader
// gives the resolver an empty list.
StorageSession::StorageSession(std::shared_ptr<ArchivePlace> place, uint32_t mode,
                               ItemStorage storage)
    : place_(std::move(place)),
      mode_(mode),
      storage_(std::move(storage)),
      coordinator_(std::make_shared<Coordinator>(storage_, mode)),
      resolver_(CreateSessionLinkResolver(storage_.Reader
                                              ? std::vector{storage_.Reader}
                                              : std::vector<std::shared_ptr<ItemStorageReader>>(),
                                          finder_)) {}

StorageSession::~StorageSession() { finder_->Clear(); }

void StorageSession::Write(const TreeItem& backup, const PropertyTree& options) {
    const auto root = storage_.Writer->OpenRoot(options, resolver_);
    // WriteItem closes the backup, so it is complete before the root closes.
    WriteItem(*root->CreateChild(backup.Rank, backup.Uid), backup);
    root->Close();
}

// Needs both a reader and a writer. The result is gathered from the plan and not from the
// argument, so times that the reader left out of the plan are missing from it.
BackupTimes StorageSession::Delete(const BackupTimes& backups) {
    ItemStorageReader& reader = *storage_.Reader;
    const DeletionPlan plan = reader.KeepFullyCoveredChains(reader.GroupByChain(backups));
    storage_.Writer->DeleteBackups(plan, resolver_->GetPropertyNameEncoder());
    BackupTimes deleted;
    for (const auto& [chain, times] : plan) deleted.insert(times.begin(), times.end());
    return deleted;
}

void StorageSession::Commit() {
    resolver_.reset();  // what reads goes
    storage_.Writer->Save();
    const auto deletions = place_->GetDeletionCoordinator();
    deletions->CheckStreamVersion();
    const bool is_update_required = deletions->IsMetadataUpdateRequired();
    if (is_update_required) deletions->StartMetadataUpdate();
    // The writer hears whether a metadata update was started, and closes before the place commits,
    // because its answer goes into that commit.
    const bool is_changed = storage_.Writer->Close(is_update_required);
    // Append mode commits under a new GUID and tells whether anything changed; the other modes
    // give no GUID and always report a change.
    if (IsAppendMode(mode_))
        place_->Commit(NewGuid(), is_changed);
    else
        place_->Commit({}, true);
    place_->Close();
}

std::string StorageSession::Describe() const {
    const auto root = resolver_->GetRoot();
    // The null item is a temporary that lives until the whole return expression is done, so
    // DescribeItem may use it.
    return DescribeItem(root ? *root : *CreateNullItemReader());
}

// For time 100 the blobs hold the text "backup 100", TotalSize is 100, and a property is itself
// named "backup 100". The backup uses ranks 0 and 1, its file ranks 0 and 2.
TreeItem MakeBackup(int64_t time) {
    const std::string text = "backup " + std::to_string(time);
    const auto blob = [&](uint32_t rank) {
        return std::vector<BlobData>{{{1, rank}, ToBuffer(text.data(), text.size())}};
    };
    const PropertyTree properties{{"TotalSize", uint64_t(time)}, {text, true}};
    return {.Uid = SessionUid(time),
            .Properties = {{0, properties}, {1, properties}},
            .Blobs = blob(1),
            .Children = {{.Uid = {u"file", 0, time},
                          .Properties = {{0, properties}, {2, properties}},
                          .Blobs = blob(2)}}};
}

// Goes depth first: properties, blobs, children, then Close, so a child that gets a writer of its
// own is closed before its parent.
void WriteItem(ItemWriter& writer, const TreeItem& item) {
    for (const auto& [rank, properties] : item.Properties) writer.WriteProperties(rank, properties);
    for (const BlobData& blob : item.Blobs) {
        // In pieces, unless it is short.
        if (blob.Data->GetDataSize() < 100) {
            writer.WriteBlob(blob);
            continue;
        }
        const auto stream = writer.CreateBlob(blob.Tag);
        // The second piece takes the odd byte: 101 bytes go as 50 and 51.
        const uint64_t half = blob.Data->GetDataSize() / 2;
        stream->Write(ToBuffer(blob.Data->GetData(), half));
        stream->Write(ToBuffer(blob.Data->GetData() + half, blob.Data->GetDataSize() - half));
        stream->Close();
    }
    for (const TreeItem& child : item.Children) {
        // A reference passes only its uid. A child with no children and at most one blob goes in a
        // single AddChild, as the file of MakeBackup does; any other gets a writer and is written
        // by recursion.
        if (child.IsReference)
            writer.AddChildReference(child.Uid);
        else if (child.Children.empty() && child.Blobs.size() < 2)
            writer.AddChild({child.Rank, child.Uid, child.Properties,
                             child.Blobs.empty() ? std::nullopt : std::optional(child.Blobs[0])});
        else
            WriteItem(*writer.CreateChild(child.Rank, child.Uid), child);
    }
    writer.Close();
}

// Gives a line for the item, lines indented by two for properties and blobs, then the children,
// indented by four. Ranks, blobs and children are sorted, so the order in which a storage lists
// them doesn't show.
std::string DescribeItem(const ItemReader& item) {
    const ItemUid uid = item.GetUid();
    std::string text = Common::Utf8FromUtf16(uid.FullPath) + " type " +
                       std::to_string(uid.ItemType) + " time " + std::to_string(uid.BackupTime) +
                       " rank " + std::to_string(item.GetRank()) + "\n";
    std::vector<uint32_t> ranks = item.GetPropertyRanks();
    std::ranges::sort(ranks);
    for (const uint32_t rank : ranks) {
        if (rank == kComputedPropertiesRank) continue;
        for (const auto& [name, value] : ReadItemProperties(item, rank))
            if (!IsOfStorage(name))
                text +=
                    "  " + std::to_string(rank) + " " + name + "=" + DescribeValue(value) + "\n";
    }
    std::vector<BlockInfo> blobs = item.GetBlobs();
    std::ranges::sort(blobs, {}, &BlockInfo::Tag);
    for (const BlockInfo& blob : blobs)
        text += "  blob " + std::to_string(blob.Tag) + " rank " + std::to_string(blob.Rank) + " " +
                DescribeBlob(*item.ReadBlob(blob.Tag)) + "\n";

    std::vector<std::string> children;
    for (const auto child = item.GetChildren(); child->IsValid(); child->MoveNext())
        children.push_back(DescribeItem(*child->GetValue()));
    // Sorts whole texts, so the lines of a child stay together below its first.
    std::ranges::sort(children);
    for (const std::string& child : children)
        for (size_t start = 0; start < child.size();) {
            // Each text ends in a newline, so the search succeeds and the last end equals the
            // size. Without that newline npos + 1 would be 0 and the loop would never finish. Each
            // level indents the lines again, so grandchildren stand eight deep.
            const size_t end = child.find('\n', start) + 1;
            text += "    " + child.substr(start, end - start);
            start = end;
        }
    return text;
}

// Puts the backups under a root in an ItemTree and reads them through the kind of resolver that a
// session has, so the text can be compared with that of StorageSession::Describe.
std::string DescribeBackups(const std::vector<TreeItem>& backups) {
    const auto finder = std::make_shared<ItemByUidFinder>();
    TreeItem root;
    root.Children = backups;
    const auto tree = std::make_shared<ItemTree>(std::move(root));
    const auto resolver = CreateSessionLinkResolver({tree}, finder);
    const std::string text = DescribeItem(*resolver->GetRoot());
    finder->Clear();
    return text;
}

std::string DescribeBackups(const BackupTimes& times) {
    std::vector<TreeItem> backups;
    for (const int64_t time : times) backups.push_back(MakeBackup(time));
    return DescribeBackups(backups);
}

}  // namespace VizOdiziv
