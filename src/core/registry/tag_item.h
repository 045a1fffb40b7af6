#pragma once

#include <set>

#include "core/registry/item.h"
#include "core/xml/xml_tag.h"

// A key file:
//
//     <registry name="Net">                                  the key
//         <value name="Port" type="Tdword">"9876"</value>    its values, by name
//         <key name="Proxy">                                 its subkeys, by name
//             ...                                            values, then subkeys, of any depth
//
// People write key files, too: any element but "value" is a key, unless a "key" has its name. It
// becomes a "key" when the file is saved, since other programs may drop all else. What has no name
// has an empty one.
namespace Common::Registry {

inline constexpr char kRegistryTag[] = "registry";
inline constexpr char kKeyTag[] = "key";
inline constexpr char kValueTag[] = "value";
inline constexpr char kNameAttribute[] = "name";
inline constexpr char kTypeAttribute[] = "type";

inline Sort SortOf(const xml_tag& tag) { return tag.Name == kValueTag ? Sort::VALUE : Sort::KEY; }

std::unique_ptr<xml_tag> MakeNamedTag(std::string_view tag_name, const String& name);
StoredValue GetStoredValue(const xml_tag& value);
void SetStoredValue(xml_tag& value, const StoredValue& stored);

// The document of a key file that somebody works on, and what was done to it since it was saved.
struct KeyDocument {
    void Change();  // to be called before every change

    std::unique_ptr<xml_tag> current;
    std::unique_ptr<xml_tag> original;  // before the first change; null without one
    std::set<const xml_tag*> written;   // the values that were set
    // Kept until the document is saved: a new value could get an address that is in `written`.
    std::vector<std::unique_ptr<xml_tag>> removed;
};

// An element of a key file, as a key or value.
class TagItem final : public Item {
public:
    TagItem(xml_tag& tag, KeyDocument& document) : tag_(tag), document_(document) {}

    std::unique_ptr<ItemIterator> CreateIterator() override;
    std::unique_ptr<Item> CreateSubitem(Sort sort, const String& name) override;
    StoredValue GetValue() override { return GetStoredValue(tag_); }
    void SetValue(const StoredValue& value) override;

private:
    class Iterator;

    xml_tag& tag_;
    KeyDocument& document_;
};

}  // namespace Common::Registry
