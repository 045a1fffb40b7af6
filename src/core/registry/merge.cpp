#include "core/registry/merge.h"

#include <algorithm>
#include <map>

#include "core/text/string_utils.h"

namespace Common::Registry {
namespace {

// The versions of one key or value, each null where there is none.
struct MergeItem {
    const xml_tag* original = nullptr;
    const xml_tag* current = nullptr;
    const xml_tag* on_disk = nullptr;

    bool IsRemovedHere() const { return original && !current; }
    bool IsRemovedOnDisk() const { return original && !on_disk; }
    bool IsNew() const { return !original && !on_disk; }
};

// By their names in upper case: readers don't tell them apart by case, either.
std::map<String, MergeItem> CollectMergeItems(Sort sort, const MergeItem& parents) {
    std::map<String, MergeItem> items;
    for (const auto version : {&MergeItem::original, &MergeItem::current, &MergeItem::on_disk}) {
        if (!(parents.*version)) continue;
        for (const auto& child : (parents.*version)->Children)
            if (SortOf(*child) == sort)
                items[ToUpper(child->GetAttribute(kNameAttribute))].*version = child.get();
    }
    return items;
}

std::unique_ptr<xml_tag> MakeTag(std::string_view tag_name, const xml_tag& named_like) {
    return MakeNamedTag(tag_name, named_like.GetAttribute(kNameAttribute));
}

void Merge(const MergeItem& parents, const std::set<const xml_tag*>& written, xml_tag& result) {
    for (const auto& [id, value] : CollectMergeItems(Sort::VALUE, parents)) {
        const bool is_set_here = written.contains(value.current) || value.IsNew();
        const xml_tag* chosen = is_set_here ? value.current : value.on_disk;
        if (chosen && !value.IsRemovedHere())
            SetStoredValue(result.AddChild(MakeTag(kValueTag, *chosen)), GetStoredValue(*chosen));
    }
    for (const auto& [id, key] : CollectMergeItems(Sort::KEY, parents)) {
        if (key.IsRemovedHere()) continue;
        auto merged = MakeTag(kKeyTag, key.on_disk ? *key.on_disk : *key.current);
        Merge(key, written, *merged);
        // A key that another writer removed comes back only with what was set in it since.
        if (!key.IsRemovedOnDisk() || !merged->Children.empty()) result.AddChild(std::move(merged));
    }
    std::ranges::sort(result.Children, {}, [](const auto& child) {
        return std::pair(SortOf(*child) == Sort::KEY, child->GetAttribute(kNameAttribute));
    });
}

}  // namespace

void MergeXml(const KeyDocument& document, const xml_tag* on_disk, xml_tag& result) {
    Merge({document.original.get(), document.current.get(), on_disk}, document.written, result);
}

}  // namespace Common::Registry
