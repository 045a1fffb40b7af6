#include "core/registry/item.h"

#include "core/text/string_utils.h"

namespace Common::Registry {

std::unique_ptr<ItemIterator> Item::Find(Sort sort, const String& name) {
    const String wanted = ToUpper(name);
    auto entry = CreateIterator();
    for (; entry->IsValid(); entry->Next()) {
        if (entry->GetSort() != sort) continue;
        const String found = entry->GetName();
        if (found == name || ToUpper(found) == wanted) return entry;
    }
    return nullptr;
}

}  // namespace Common::Registry
