#include "core/registry/item.h"

#include "core/text/case_mapping.h"

namespace Common::Registry {

std::unique_ptr<ItemIterator> Item::Find(Sort sort, const String& name) {
    String wanted = name;
    ToUpperCase(wanted);
    auto entry = CreateIterator();
    for (; entry->IsValid(); entry->Next()) {
        if (entry->GetSort() != sort) continue;
        String found = entry->GetName();
        if (found == name || (ToUpperCase(found) && found == wanted)) return entry;
    }
    return nullptr;
}

}  // namespace Common::Registry
