/*
 * Joins the roots of several storages into one and ties that root to a finder and a link resolver.
 * The resolver is made first, since the roots are opened with it, and learns of the joined root
 * afterwards. Lookups on the joined root ask the members in the order of the storages, so earlier
 * ones take precedence.
 */
#include "archive/items/readers/joined_storages.h"

#include <algorithm>

#include "archive/items/readers/item_by_uid_finder.h"
#include "core/common/tracing.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

using Members = std::vector<std::shared_ptr<ItemReader>>;

class GroupedItemReader final : public ItemReader {
public:
    explicit GroupedItemReader(Members members) : members_(std::move(members)) {}

    std::vector<uint32_t> GetPropertyRanks() const override {
        std::set<uint32_t> ranks;
        for (const auto& member : members_) {
            const auto added = member->GetPropertyRanks();
            ranks.insert(added.begin(), added.end());
        }
        return {ranks.begin(), ranks.end()};
    }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        properties.clear();
        for (const auto& member : members_) {
            PropertyTree added;
            TryReadItemProperties(*member, rank, added);
            // Merging adds only names that are still missing: members with {x: 1} and {x: 2, y: 3}
            // give {x: 1, y: 3}.
            properties.merge(added);
        }
    }
    bool HasProperties(uint32_t rank) const override {
        return std::ranges::any_of(members_,
                                   [=](const auto& member) { return member->HasProperties(rank); });
    }
    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        for (const auto& member : members_)
            if (auto child = member->GetChild(name)) return child;
        return nullptr;
    }
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        return MakeGroupUnwindingEnumerator(MakeTransformingEnumerator(
            MakeContainerEnumerator(members_),
            [](const auto& member) { return std::shared_ptr(member->GetChildren()); }));
    }
    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return {}; }

private:
    const Members members_;
};

std::shared_ptr<ItemReader> OpenGroupedRoot(
    const std::vector<std::shared_ptr<ItemStorageReader>>& storages,
    const std::shared_ptr<LinkResolver>& resolver) {
    // Each root goes in at the front, so that storages opened as C, B, A still end up as A, B, C.
    Members roots;
    // From the end: "SqliteRanked" comes last and needs its own numbers for property names, while
    // older storages make do with any.
    for (const auto& storage : storages | std::views::reverse)
        if (auto root = storage->OpenRoot(resolver)) roots.insert(roots.begin(), std::move(root));
    if (roots.empty()) return nullptr;
    // A single root is returned itself and keeps its own rank and uid, which a group would replace
    // by 0 and an empty one.
    if (roots.size() == 1) return roots.front();
    return std::make_shared<GroupedItemReader>(std::move(roots));
}

}  // namespace

std::shared_ptr<LinkResolver> CreateSessionLinkResolver(
    const std::vector<std::shared_ptr<ItemStorageReader>>& storages,
    std::shared_ptr<ItemByUidFinder> finder) {
    struct Session {
        const std::shared_ptr<ItemByUidFinder> finder;
        std::shared_ptr<ItemReader> root;
        std::shared_ptr<LinkResolver> resolver;  // goes first

        // Runs before the members go, so the finder is cleared while root and resolver still
        // exist. An exception leaving a destructor would end the program, hence the wrapper.
        ~Session() {
            Common::TraceExceptionOf([this] { finder->Clear(); });
        }
    };
    const auto session = std::make_shared<Session>(std::move(finder));
    session->resolver = std::make_shared<LinkResolver>(session->finder);
    session->root = OpenGroupedRoot(storages, session->resolver);
    session->resolver->SetRoot(session->root);
    // Points to the resolver but owns the whole session. The storages got the plain pointer
    // instead: with this one, the readers below the root would keep their own session alive in a
    // circle.
    return {session, session->resolver.get()};
}

}  // namespace VizOdiziv
