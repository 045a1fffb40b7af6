#include "core/registry/tag_item.h"

namespace Common::Registry {

std::unique_ptr<xml_tag> MakeNamedTag(std::string_view tag_name, const String& name) {
    auto tag = std::make_unique<xml_tag>(tag_name);
    tag->SetAttribute(kNameAttribute, name);
    return tag;
}

StoredValue GetStoredValue(const xml_tag& value) {
    return {value.GetAttribute(kTypeAttribute), value.Text[0]};
}

void SetStoredValue(xml_tag& value, const StoredValue& stored) {
    value.SetAttribute(kTypeAttribute, stored.type);
    value.Text[0] = stored.text;
}

void KeyDocument::Change() {
    if (!original) original = std::make_unique<xml_tag>(*current);
}

class TagItem::Iterator final : public ItemIterator {
public:
    explicit Iterator(const TagItem& item) : tag_(item.tag_), document_(item.document_) {}

    void Next() override { ++index_; }
    bool IsValid() override { return index_ < tag_.Children.size(); }
    String GetName() override { return GetTag().GetAttribute(kNameAttribute); }
    Sort GetSort() override { return SortOf(GetTag()); }
    std::unique_ptr<Item> GetItem() override {
        return std::make_unique<TagItem>(GetTag(), document_);
    }
    void Delete() override {
        document_.Change();
        document_.removed.push_back(tag_.RemoveChild(&GetTag()));
    }

private:
    xml_tag& GetTag() { return *tag_.Children[index_]; }

    xml_tag& tag_;
    KeyDocument& document_;
    size_t index_ = 0;
};

std::unique_ptr<ItemIterator> TagItem::CreateIterator() {
    return std::make_unique<Iterator>(*this);
}

std::unique_ptr<Item> TagItem::CreateSubitem(Sort sort, const String& name) {
    int depth = 0;
    for (const xml_tag* tag = &tag_; tag; tag = tag->Parent) ++depth;
    if (depth == kMaxXmlDepth) throw Error(Messages::RegistryNotSupported).With("Key", name);

    document_.Change();
    xml_tag& tag = tag_.AddChild(MakeNamedTag(sort == Sort::VALUE ? kValueTag : kKeyTag, name));
    if (sort == Sort::VALUE) SetStoredValue(tag, {u"TString", u""});
    return std::make_unique<TagItem>(tag, document_);
}

void TagItem::SetValue(const StoredValue& value) {
    document_.Change();
    document_.written.insert(&tag_);
    SetStoredValue(tag_, value);
}

}  // namespace Common::Registry
