#include "archive/items/readers/reference_resolver.h"

#include "archive/items/messages.h"
#include "archive/items/property_name_encoder.h"
#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/item_reader_decorators.h"
#include "archive/items/readers/reference_properties.h"

namespace VizOdiziv {
namespace {

// Looking for an item resolves the references on the way to it. Those of a damaged archive may lead
// round in a circle, which has to end before the stack does.
constexpr int kMaxNesting = 500;
thread_local int nesting = 0;

struct NestingScope {
    NestingScope() { ++nesting; }
    ~NestingScope() { --nesting; }
};

}  // namespace

LinkResolver::LinkResolver(const std::shared_ptr<ItemByUidFinder>& finder)
    : finder_(finder), encoder_(std::make_shared<PropertyNameEncoder>()) {}

std::shared_ptr<ItemReader> LinkResolver::Find(const ItemUid& uid) const {
    const NestingScope scope;
    const auto root = GetRoot();
    const auto finder = finder_.lock();
    if (!root || !finder || nesting > kMaxNesting)
        throw Common::Error(Messages::ItemNotResolved, uid.FullPath);
    return finder->Find(root, uid);
}

std::shared_ptr<ItemReader> LinkResolver::Resolve(const ItemUid& uid, int64_t backup_time) const {
    auto item = Find(uid);
    if (!item) throw Common::Error(Messages::ItemNotResolved, uid.FullPath);
    PropertyTree computed;
    if (!ReadActualUid(*item)) SetActualUid(uid, computed);
    MarkAsReference(computed);
    item = CreateAttributesOverridingItemReader(std::move(item), kComputedPropertiesRank,
                                                std::move(computed));
    if (item->GetUid().BackupTime == backup_time) return item;
    return CreateBackupTimeItemReaderDecorator(std::move(item), backup_time);
}

}  // namespace VizOdiziv
