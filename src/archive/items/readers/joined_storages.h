#pragma once

#include "archive/items/item_storage.h"
#include "archive/items/readers/reference_resolver.h"

namespace VizOdiziv {

// Opens the roots of all storages as one item, with the children of the first storage, then those
// of the next. Of properties and children with the same name the first one is found. Whoever holds
// the result keeps that root open, and what the finder has found; the resolver that the storages
// get doesn't. When no storage has a root, the resolver has none either.
std::shared_ptr<LinkResolver> CreateSessionLinkResolver(
    const std::vector<std::shared_ptr<ItemStorageReader>>& storages,
    std::shared_ptr<ItemByUidFinder> finder);

}  // namespace VizOdiziv
