#include "core/registry/merge.h"

#include <map>

namespace Common::Registry {
namespace {

// The versions of one key or value, each null where there is none.
struct MergeItem {
    const xml_tag* original = nullptr;
    const xml_tag* current = nullptr;
    const xml_tag* on_disk = nullptr;

    bool IsRemovedHere() const { return original && !current; }
    bool IsRemovedOnDisk() const { return original && !on_disk; }
};

std::map<String, MergeItem> CollectMergeItems(std::string_view tag_name, const MergeItem& parents) {
    std::map<String, MergeItem> items;
    for (const auto version : {&MergeItem::original, &MergeItem::current, &MergeItem::on_disk}) {
        if (!(parents.*version)) continue;
        for (const auto& child : (parents.*version)->Children) {
            const auto name = child->Attributes.find(kNameAttribute);
            if (child->Name != tag_name || name == child->Attributes.end()) continue;
            // Of two with one name the first counts, as for readers.
            const xml_tag*& entry = items[name->second].*version;
            if (!entry) entry = child.get();
        }
    }
    return items;
}

void Merge(const MergeItem& parents, const std::set<const xml_tag*>& written, xml_tag& result) {
    for (const auto& [name, value] : CollectMergeItems(kValueTag, parents)) {
        const xml_tag* chosen = written.contains(value.current) ? value.current : value.on_disk;
        if (chosen && !value.IsRemovedHere())
            SetStoredValue(result.AddChild(MakeNamedTag(kValueTag, name)), GetStoredValue(*chosen));
    }
    for (const auto& [name, key] : CollectMergeItems(kKeyTag, parents)) {
        if (key.IsRemovedHere()) continue;
        auto merged = MakeNamedTag(kKeyTag, name);
        Merge(key, written, *merged);
        // A key that another writer removed comes back only with what was set in it since.
        if (!key.IsRemovedOnDisk() || !merged->Children.empty()) result.AddChild(std::move(merged));
    }
}

}  // namespace

void MergeXml(const KeyDocument& document, const xml_tag* on_disk, xml_tag& result) {
    Merge({document.original.get(), document.current.get(), on_disk}, document.written, result);
}

}  // namespace Common::Registry
