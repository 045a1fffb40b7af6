/*
 * Serves the items of a bunch with their properties, blobs and children, out of databases chosen
 * by rank. CreateSqliteHierarchicalItemReader starts with a page of one item; each folder then
 * gives its children as further pages, through an enumerator or by a search for a name. What was
 * queried for a page is cached in it under its mutex, and Find decides how many neighbours a query
 * covers. A chain of ancestors goes down from page to page, and every page of children is compared
 * with it before it is used. References are kept apart from children and go through the bunch's
 * resolver.
 */
#include "archive/storages/ranked/item_reader.h"

#include "archive/places/stream_names.h"
#include "archive/storages/name_hash.h"
#include "archive/storages/ranked/item_reading_database.h"
#include "archive/storages/ranked/messages.h"
#include "archive/storages/ranked/schema.h"
#include "core/file/messages.h"
#include "io/enumerators.h"

// A query costs as much as ten of its rows. So children are read in pages of neighbours, and what
// one of them is asked for is read for the others, too. The readers of a page stand in it, and each
// keeps it: what was read ahead goes with the last of them.
namespace VizOdiziv {
namespace {

// Also the sign of the end: ChildrenEnumerator takes a page of children with fewer items for the
// last one of its database.
constexpr size_t kPageSize = 100;
constexpr size_t kNamesAtOnce = 1000;

// Between items that are further apart stand too many of others.
constexpr uint64_t kMaxIdDistance = 4;

// The items above others. In a damaged database one may be below itself, and a walk would not end.
class Ancestors {
public:
    Ancestors(const ItemLocation& item, std::shared_ptr<Ancestors> above)
        : item_(item), above_(std::move(above)) {
        // Starts with the lowest ids of the whole chain above, then lowers the one of this item's
        // database. If the chain has 50 there and this item is 40, it becomes 40. Databases
        // without an ancestor keep the highest number, so Contain leaves at once for nearly any
        // id.
        if (above_)
            lowest_ids_ = above_->lowest_ids_;
        else
            lowest_ids_.fill(~uint64_t{0});
        uint64_t& lowest = lowest_ids_[item.DatabaseRank];
        lowest = std::min(lowest, item.ItemId);
    }
    // Folders may be deeper than the stack, so no destructor runs inside that of the one below.
    ~Ancestors() {
        // The copy keeps the next one up alive while the one below it is destroyed. That
        // destructor sees a count of 2 and stops its own loop, so the nesting stays flat however
        // long the chain is. A count above 1 here means that somebody else still needs the rest.
        for (auto next = std::move(above_); next && next.use_count() == 1;)
            next = std::shared_ptr(next->above_);
    }

    // Expects items that are not empty and ascend by id: the last one is taken for the highest,
    // and the search is binary. With a lowest ancestor of 40, a page with the ids 10 to 30 is done
    // after one comparison.
    bool Contain(uint32_t database_rank, const std::vector<ChildRecord>& items) const {
        // Items are written before their folders, so mostly there is nothing to search.
        if (items.back().ItemId < lowest_ids_[database_rank]) return false;
        for (const Ancestors* next = this; next; next = next->above_.get())
            if (next->item_.DatabaseRank == database_rank &&
                std::ranges::binary_search(items, next->item_.ItemId, {}, &ChildRecord::ItemId))
                return true;
        return false;
    }

private:
    const ItemLocation item_;
    // Not const, since the destructor moves it out.
    std::shared_ptr<Ancestors> above_;
    std::array<uint64_t, kLastDataRank + 1> lowest_ids_;  // by database
};

// The children of a folder by their names, of which no index of the database knows. Thousands of
// folders may be open, so it keeps only hashes of these.
class ChildNames {
public:
    struct Child {
        // Narrows the search only; whoever finds a child by it must still compare the name itself.
        uint32_t NameHash = 0;
        uint32_t DatabaseRank = 0;
        uint64_t Row = 0;  // the id of an item in its database, or the row of a reference
    };

    void Add(const Common::String& name, uint32_t database_rank, uint64_t row) {
        children_.push_back({HashName(name), database_rank, row});
    }
    // Has to run after the last Add and before the first Find, which searches by halves. The sort
    // is stable, so that children with the same hash stay in the order of their adding.
    void Sort() {
        std::ranges::stable_sort(children_, {}, &Child::NameHash);
        children_.shrink_to_fit();
    }

    // In the order in which they were added. Others may have the same hash.
    auto Find(const Common::String& name) const {
        return std::ranges::equal_range(children_, HashName(name), {}, &Child::NameHash);
    }

private:
    std::vector<Child> children_;
};

struct ItemPage;

// Lives as an element of its page's Items and is handed out as a pointer that shares the page's
// ownership. Its const methods fill caches, in the page and in itself, so they take the page's
// mutex.
class SqliteHierarchicalItemReader final : public ItemReader {
public:
    SqliteHierarchicalItemReader(ItemPage& page, ChildRecord record)
        : page_(page), record_(std::move(record)) {}

    std::vector<uint32_t> GetPropertyRanks() const override;
    std::vector<BlockInfo> GetBlobs() const override;
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override;
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override;
    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override;
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override;
    uint32_t GetRank() const override { return record_.Rank; }
    ItemUid GetUid() const override { return record_.Uid; }

    // Unique only within one database; together with the page's DatabaseRank it makes the
    // location.
    uint64_t GetItemId() const { return record_.ItemId; }
    ItemLocation GetLocation() const;
    std::vector<uint32_t> GetChildRanks() const;
    std::shared_ptr<Ancestors> MakeAncestors() const;  // of the children
    std::shared_ptr<ItemPage> ReadChildren(const std::shared_ptr<Ancestors>& ancestors,
                                           uint32_t database_rank, uint64_t after,
                                           size_t limit) const;
    bool HasReferences() const;
    std::vector<ReferenceRecord> ReadReferences(uint64_t after, size_t limit) const;
    std::shared_ptr<ItemReader> OpenReference(const ReferenceRecord& reference) const;

private:
    template <class Records, class Read>
    auto Find(Records& known, Read read) const;
    std::span<const BlobOfItem> FindBlobs() const;
    void ReadChildNames(ChildNames& names) const;
    void ReadReferenceNames(ChildNames& names) const;
    using KnownNames = std::shared_ptr<const ChildNames>;  // null until a child is searched there
    KnownNames GetNames(KnownNames& known,
                        void (SqliteHierarchicalItemReader::*read)(ChildNames&) const) const;

    ItemPage& page_;  // holds this reader
    const ChildRecord record_;
    mutable KnownNames child_names_, reference_names_;
};

// Neighbours in one database, and what was read of them.
struct ItemPage : std::enable_shared_from_this<ItemPage> {
    ItemPage(std::shared_ptr<BunchItems> bunch, uint32_t database_rank,
             std::shared_ptr<Ancestors> above, std::vector<ChildRecord> items)
        : Bunch(std::move(bunch)), DatabaseRank(database_rank), Above(std::move(above)) {
        // After this constructor Items stays as it is: Open hands out pointers to its elements,
        // and GetNeighbours gets an index from an element's address.
        Items.reserve(items.size());
        for (ChildRecord& item : items) Items.emplace_back(*this, std::move(item));
    }
    // The readers of a copy would still refer to the page for which they were made.
    ItemPage(const ItemPage&) = delete;

    // The pointer leads to the reader but counts for the page, so the page must itself be owned by
    // a shared_ptr.
    std::shared_ptr<ItemReader> Open(size_t index) { return {shared_from_this(), &Items[index]}; }
    std::shared_ptr<ItemReadingDatabase> GetDatabase() const {
        return Bunch->GetDatabase(DatabaseRank);
    }

    // The items around this one of which the records are not known yet, and are worth reading.
    ItemIdRange GetNeighbours(const SqliteHierarchicalItemReader& item,
                              const ItemIdRange& known) const;

    const std::shared_ptr<BunchItems> Bunch;
    const uint32_t DatabaseRank;
    const std::shared_ptr<Ancestors> Above;
    std::vector<SqliteHierarchicalItemReader> Items;

    std::mutex Mutex;  // for all below, and the names of the items' children
    // Each of these caches holds one range of ids at a time. Find replaces it as a whole, so going
    // back and forth between distant items queries again.
    RecordsOfItems<RankRecord> PropertyRanks, ChildRanks;
    RecordsOfItems<BlobOfItem> Blobs;
    std::array<PropertiesOfItems, kLastDataRank + 1> Properties;  // by their databases
    // The last such range that HasReferences found. It can reach far beyond this page's items.
    ItemIdRange ItemsWithoutReferences;
};

// Widens from the item to both sides while the gaps are small. Of the ids 10, 12, 15 and 30, item
// 12 gets the range 10 to 15, since 30 is 15 away from its neighbour. If the known range ends at
// 10, it gets 12 to 15.
ItemIdRange ItemPage::GetNeighbours(const SqliteHierarchicalItemReader& item,
                                    const ItemIdRange& known) const {
    // The difference is unsigned, so the left item must have the lower id.
    const auto is_near = [](const auto& left, const auto& right) {
        return right.GetItemId() - left.GetItemId() <= kMaxIdDistance;
    };
    // A walk in order needs nothing that lies behind it.
    const uint64_t passed = known.Last < item.GetItemId() ? known.Last : 0;
    size_t first = &item - Items.data(), last = first;
    while (first > 0 && is_near(Items[first - 1], Items[first]) &&
           Items[first - 1].GetItemId() > passed)
        --first;
    while (last + 1 < Items.size() && is_near(Items[last], Items[last + 1])) ++last;
    return {Items[first].GetItemId(), Items[last].GetItemId()};
}

// Walks through the pages of one database after the other, then through the references.
class ChildrenEnumerator final : public ItemReaderEnumerator {
public:
    ChildrenEnumerator(std::shared_ptr<const SqliteHierarchicalItemReader> folder,
                       std::vector<uint32_t> database_ranks, bool has_references)
        : folder_(std::move(folder)),
          ancestors_(folder_->MakeAncestors()),
          database_ranks_(std::move(database_ranks)),
          has_references_(has_references) {
        // Reads the first page at once, so IsValid can be asked right away, and an error of that
        // read comes out of the constructor.
        ReadNext();
    }

    bool IsValid() const override { return position_ < GetPageSize(); }
    std::shared_ptr<ItemReader> GetValue() override {
        Detail::EnsureIsValid(IsValid());
        return page_ ? page_->Open(position_) : folder_->OpenReference(references_[position_]);
    }
    void MoveNext() override {
        Detail::EnsureIsValid(IsValid());
        // The next page replaces this one, but readers that were given out keep theirs alive.
        if (++position_ == GetPageSize()) ReadNext();
    }

private:
    size_t GetPageSize() const { return page_ ? page_->Items.size() : references_.size(); }

    // Leaves next_rank_ on the same database as long as that gives pages. 250 children come as
    // 100, 100 and 50, and the short page saves a further query; 200 need a third one, which finds
    // nothing. When all databases are through, page_ is null, and this is how GetValue and
    // GetPageSize know that references follow.
    void ReadNext() {
        position_ = 0;
        for (; next_rank_ < database_ranks_.size(); ++next_rank_, page_ = nullptr) {
            if (page_ && page_->Items.size() < kPageSize) continue;  // it was the last one
            const uint64_t last = page_ ? page_->Items.back().GetItemId() : 0;
            page_ = folder_->ReadChildren(ancestors_, database_ranks_[next_rank_], last, kPageSize);
            if (page_) return;
        }
        // references_ is still empty here, so the enumerator becomes invalid.
        if (!has_references_) return;
        // Goes on after the last row that was read. A read that finds nothing leaves references_
        // empty, and that ends the walk.
        references_ =
            folder_->ReadReferences(references_.empty() ? 0 : references_.back().Row, kPageSize);
    }

    const std::shared_ptr<const SqliteHierarchicalItemReader> folder_;
    const std::shared_ptr<Ancestors> ancestors_;
    const std::vector<uint32_t> database_ranks_;
    const bool has_references_;
    size_t next_rank_ = 0;            // where the next page comes from
    std::shared_ptr<ItemPage> page_;  // null among references
    std::vector<ReferenceRecord> references_;
    size_t position_ = 0;
};

// Reads what isn't known yet. Under the page's lock.
template <class Records, class Read>
auto SqliteHierarchicalItemReader::Find(Records& known, Read read) const {
    // Callers must hold the lock until they are done with the result, since the next read replaces
    // the records in `known`.
    const uint64_t id = GetItemId();
    if (!known.Items.Contains(id)) {
        try {
            // The old range is still in `known` here and tells GetNeighbours what has been passed.
            known = read(page_.GetNeighbours(*this, known.Items));
        } catch (const Common::Error&) {
            known = {};  // the damage may be a neighbour's
        }
        // Also reached when the read for the neighbours worked but did not cover this item. An
        // error now concerns this item alone and goes to the caller. For item 12, a failed read of
        // 10 to 15 is followed by one of 12 to 12.
        if (!known.Items.Contains(id)) known = read({id, id});
    }
    return known.Find(id);
}

ItemLocation SqliteHierarchicalItemReader::GetLocation() const {
    return {GetItemId(), page_.DatabaseRank};
}

std::vector<uint32_t> SqliteHierarchicalItemReader::GetPropertyRanks() const {
    const std::lock_guard guard(page_.Mutex);
    std::vector<uint32_t> ranks;
    for (const RankRecord& record : Find(page_.PropertyRanks, [&](const ItemIdRange& items) {
             return page_.GetDatabase()->ReadPropertyRanks(items);
         }))
        ranks.push_back(record.Rank);
    return ranks;
}

std::vector<uint32_t> SqliteHierarchicalItemReader::GetChildRanks() const {
    const std::lock_guard guard(page_.Mutex);
    std::vector<uint32_t> ranks;
    for (const RankRecord& record : Find(page_.ChildRanks, [&](const ItemIdRange& items) {
             return page_.GetDatabase()->ReadChildRanks(items);
         })) {
        // The rank chooses a database and later indexes lowest_ids_, which ends at kLastDataRank,
        // so a higher one would reach past the array.
        if (record.Rank > kLastDataRank) throw Common::Error(Messages::FileCorrupted);
        ranks.push_back(record.Rank);
    }
    return ranks;
}

// One query can answer for many items. If item 12 is asked for and the next with references is 40,
// the range 12 to 39 is noted, and item 15 needs no query. If there is no next one, the range goes
// up to the highest id.
bool SqliteHierarchicalItemReader::HasReferences() const {
    const std::lock_guard guard(page_.Mutex);
    if (page_.ItemsWithoutReferences.Contains(GetItemId())) return false;
    const auto next = page_.GetDatabase()->FindItemWithReferences(GetItemId());
    if (next == GetItemId()) return true;
    page_.ItemsWithoutReferences = {GetItemId(), next ? *next - 1 : ~uint64_t{0}};
    return false;
}

void SqliteHierarchicalItemReader::ReadProperties(uint32_t rank, PropertyTree& properties) const {
    // Properties may stand in another database than their item. The mapping depends on whether the
    // item is in database 0, and the result chooses both the cache and the database to read.
    const uint32_t database_rank =
        page_.DatabaseRank == 0 ? SessionItemRankMapping(rank) : RegularItemRankMapping(rank);
    const std::lock_guard guard(page_.Mutex);
    // A reference, so that after Find its Names are those that belong to the records, even if both
    // were only just read.
    PropertiesOfItems& known = page_.Properties[database_rank];
    const auto all = Find(known, [&](const ItemIdRange& items) {
        return page_.Bunch->GetDatabase(database_rank)
            ->ReadProperties(items, page_.DatabaseRank, page_.Bunch->GetEncoder());
    });
    // Relies on the item's records being in the order of their ranks.
    const auto found = std::ranges::equal_range(all, rank, {}, &PropertyRecord::Rank);
    if (found.empty()) return ItemReader::ReadProperties(rank, properties);  // throws

    // Cleared only now, so a query that throws leaves the caller's tree as it was.
    properties.clear();
    properties.reserve(found.size());
    for (const PropertyRecord& record : found) {
        // Text stays UTF-8 in the cache and is converted anew for each caller; other values are
        // passed on as they are.
        const auto* const text = std::get_if<std::string>(&record.Value);
        properties.emplace_hint(
            properties.end(), known.Names[record.Name],
            text ? PropertyValueType(Common::Utf16FromUtf8(*text)) : record.Value);
    }
}

std::vector<BlockInfo> SqliteHierarchicalItemReader::GetBlobs() const {
    const std::lock_guard guard(page_.Mutex);
    std::vector<BlockInfo> blobs;
    for (const BlobOfItem& blob : FindBlobs()) blobs.push_back({blob.Tag, blob.Blob.Rank});
    return blobs;
}

std::shared_ptr<RandomAccessInputStream> SqliteHierarchicalItemReader::ReadBlob(uint8_t tag) const {
    std::optional<BlobRecord> found;
    {
        const std::lock_guard guard(page_.Mutex);
        // If a tag occurs twice, the first blob wins. The record is copied, since the span must
        // not be used without the lock, and the stream is made after that is released.
        for (const BlobOfItem& blob : FindBlobs())
            if (blob.Tag == tag && !found) found = blob.Blob;
    }
    if (!found) return ItemReader::ReadBlob(tag);  // throws
    return CreateStreamOverPositionalReader(page_.Bunch->GetBlobReader(),
                                            GetRankBlobStreamName(found->Rank), found->Range);
}

// The caller holds the page's mutex, which is not recursive, so this must not take it again.
std::span<const BlobOfItem> SqliteHierarchicalItemReader::FindBlobs() const {
    return Find(page_.Blobs,
                [&](const ItemIdRange& items) { return page_.GetDatabase()->ReadBlobs(items); });
}

// Puts this item on top of the chain above its page. Thus a folder that contains itself is noticed
// as soon as its children are read.
std::shared_ptr<Ancestors> SqliteHierarchicalItemReader::MakeAncestors() const {
    return std::make_shared<Ancestors>(GetLocation(), page_.Above);
}

// Null where there are no more.
std::shared_ptr<ItemPage> SqliteHierarchicalItemReader::ReadChildren(
    const std::shared_ptr<Ancestors>& ancestors, uint32_t database_rank, uint64_t after,
    size_t limit) const {
    auto items = page_.Bunch->GetDatabase(database_rank)->ReadChildren(GetLocation(), after, limit);
    // Must come before the search among the ancestors, which looks at the last item.
    if (items.empty()) return nullptr;
    // One child without a row fails the whole page, with the id of that child in the error.
    for (const ChildRecord& item : items)
        if (!item.HasRow) throw Common::Error(Messages::ItemNotInDatabase, item.ItemId);
    if (ancestors->Contain(database_rank, items)) throw Common::Error(Messages::FileCorrupted);
    // The chain becomes the new page's Above, from which its items make their own.
    return std::make_shared<ItemPage>(page_.Bunch, database_rank, ancestors, std::move(items));
}

// References are looked up in the folder's own database, unlike children, which may be spread over
// several.
std::vector<ReferenceRecord> SqliteHierarchicalItemReader::ReadReferences(uint64_t after,
                                                                          size_t limit) const {
    return page_.GetDatabase()->ReadReferences(GetItemId(), after, limit);
}

std::shared_ptr<ItemReader> SqliteHierarchicalItemReader::OpenReference(
    const ReferenceRecord& reference) const {
    return page_.Bunch->GetResolver().Resolve(reference.Uid, record_.Uid.BackupTime);
}

std::unique_ptr<ItemReaderEnumerator> SqliteHierarchicalItemReader::GetChildren() const {
    auto database_ranks = GetChildRanks();
    const bool has_references = HasReferences();
    if (database_ranks.empty() && !has_references) return ItemReader::GetChildren();  // none
    // Shares the page's ownership, so the folder lives as long as the enumerator, even if the
    // caller drops its reader.
    return std::make_unique<ChildrenEnumerator>(
        std::shared_ptr<const SqliteHierarchicalItemReader>(page_.shared_from_this(), this),
        std::move(database_ranks), has_references);
}

// Goes through the candidates with the same hash, reads each one back and compares its real name.
// Children come before references, and the result is null if neither match.
std::shared_ptr<ItemReader> SqliteHierarchicalItemReader::GetChild(const ItemUid& name) const {
    const auto is_found = [&](const Common::String& found_name, const ItemUid& uid) {
        // A BackupTime of 0 in the wanted name accepts any, and then the first match in the order
        // of databases and rows is taken.
        return found_name == name.FullPath &&
               (name.BackupTime == 0 || name.BackupTime == uid.BackupTime);
    };
    const auto children = GetNames(child_names_, &SqliteHierarchicalItemReader::ReadChildNames);
    for (const ChildNames::Child& child : children->Find(name.FullPath)) {
        // Reads one child after the id before it: for row 12, the first after 11. Should another
        // one come back, the comparison of names below sorts it out.
        const auto page = ReadChildren(MakeAncestors(), child.DatabaseRank, child.Row - 1, 1);
        if (!page) continue;
        auto item = page->Open(0);
        const ItemUid uid = item->GetUid();
        if (is_found(uid.FullPath, uid)) return item;
    }

    // Who follows a reference has found the item by now. In an old backup all the others in the
    // folder are references, too.
    if (!HasReferences()) return nullptr;
    const auto references =
        GetNames(reference_names_, &SqliteHierarchicalItemReader::ReadReferenceNames);
    for (const ChildNames::Child& child : references->Find(name.FullPath)) {
        // The same way of reading a single row as for children, here by the row of the reference.
        const auto reference = ReadReferences(child.Row - 1, 1);
        if (!reference.empty() && is_found(reference[0].Name, reference[0].Uid))
            return OpenReference(reference[0]);
    }
    return nullptr;
}

// Each search in the database would go through the whole folder.
SqliteHierarchicalItemReader::KnownNames SqliteHierarchicalItemReader::GetNames(
    KnownNames& known, void (SqliteHierarchicalItemReader::*read)(ChildNames&) const) const {
    {
        // The lock is given up before the names are read, because reading them takes it again
        // through GetChildRanks, and a std::mutex would block its own thread. So two threads may
        // both read the names; the later one replaces the list, and the earlier keeps its own by
        // the shared_ptr.
        const std::lock_guard guard(page_.Mutex);
        if (known) return known;
    }
    const auto names = std::make_shared<ChildNames>();
    (this->*read)(*names);
    // Sorted before it is published, as from then on other threads search it without a lock.
    names->Sort();
    const std::lock_guard guard(page_.Mutex);
    return known = names;
}

void SqliteHierarchicalItemReader::ReadChildNames(ChildNames& names) const {
    for (const uint32_t rank : GetChildRanks()) {
        const auto database = page_.Bunch->GetDatabase(rank);
        // A new limit for each database, measured by that database.
        Data::ListLimit list_limit = database->MakeListLimit();
        std::vector<ChildRecord> children;
        do {
            // Each round goes on after the last id of the one before. 2500 children take rounds of
            // 1000, 1000 and 500, and the short one ends the loop.
            const uint64_t last = children.empty() ? 0 : children.back().ItemId;
            children = database->ReadChildren(GetLocation(), last, kNamesAtOnce);
            for (const ChildRecord& child : children) {
                list_limit.Add(child.Uid.FullPath.size());
                // A child without a row counts for the limit but can't be found by name.
                // GetChildren, in contrast, throws when it comes to one.
                if (child.HasRow) names.Add(child.Uid.FullPath, rank, child.ItemId);
            }
        } while (children.size() == kNamesAtOnce);
    }
}

void SqliteHierarchicalItemReader::ReadReferenceNames(ChildNames& names) const {
    const auto database = page_.GetDatabase();
    Data::ListLimit list_limit = database->MakeListLimit();
    std::vector<ReferenceRecord> references;
    do {
        // The argument is evaluated before the assignment, so back() still belongs to the previous
        // round.
        references = ReadReferences(references.empty() ? 0 : references.back().Row, kNamesAtOnce);
        for (const ReferenceRecord& reference : references) {
            list_limit.Add(reference.Name.size());
            names.Add(reference.Name, page_.DatabaseRank, reference.Row);
        }
    } while (references.size() == kNamesAtOnce);
}

}  // namespace

// An archive without a version is treated as version 0 when it is decided whether property names
// are encoded.
BunchItems::BunchItems(std::shared_ptr<BunchProvider> bunches, uint64_t bunch,
                       std::shared_ptr<LinkResolver> resolver,
                       std::optional<uint32_t> archive_version)
    : bunches_(std::move(bunches)),
      bunch_(bunch),
      resolver_(std::move(resolver)),
      has_encoded_names_(HasEncodedPropertyNames(archive_version.value_or(0))) {}

// Null if names are not encoded; ReadProperties hands the result to the database either way.
const PropertyNameEncoder* BunchItems::GetEncoder() const {
    return has_encoded_names_ ? resolver_->GetPropertyNameEncoder().get() : nullptr;
}

std::shared_ptr<ItemReader> CreateSqliteHierarchicalItemReader(std::shared_ptr<BunchItems> bunch,
                                                               uint64_t item_id, uint32_t rank,
                                                               const ItemUid& uid) {
    // This record is made from the arguments and not read from a database, so whether the item has
    // a row is not checked here.
    std::vector<ChildRecord> backup{{.ItemId = item_id, .Rank = rank, .Uid = uid}};
    // The backup is the only item of its page, in database 0 and with nothing above it. The reader
    // returned by Open keeps the page once this temporary pointer is gone.
    return std::make_shared<ItemPage>(std::move(bunch), 0, nullptr, std::move(backup))->Open(0);
}

}  // namespace VizOdiziv
