#include "dto/item_key.h"

#include "por/memory/default_unit_factory.h"
#include "por/traits_and_properties.h"
#include "serialization/por_serializer.h"

namespace Vuva::Gxt {
namespace {

// The marker where it isn't doubled, from the position on.
size_t FindUnescaped(const std::string& text, char marker, size_t position) {
    for (;;) {
        position = text.find(marker, position);
        if (position == text.npos || position + 1 == text.size() || text[position + 1] != marker)
            return position;
        position += 2;
    }
}

std::string CollapseDoubledMarkers(const std::string& text) {
    std::string collapsed;
    for (size_t i = 0; i < text.size(); ++i) {
        collapsed += text[i];
        const bool is_marker = text[i] == '#' || text[i] == '{' || text[i] == '}';
        if (is_marker && i + 1 < text.size() && text[i + 1] == text[i]) ++i;
    }
    return collapsed;
}

}  // namespace

void ItemKey::ForEachTag(const std::function<bool(const ItemKeyTag&)>& consume) const {
    for (size_t end = 0;;) {
        const size_t name = FindUnescaped(Tags, '#', end);
        if (name == Tags.npos) return;
        const size_t value = Tags.find('{', name);  // no GUID has one
        if (value == Tags.npos) return;
        end = FindUnescaped(Tags, '}', value + 1);
        if (end == Tags.npos) return;
        const ItemKeyTag tag{
            Common::ParseGuidOrNull(Tags.substr(name + 1, value - name - 1).c_str()),
            CollapseDoubledMarkers(Tags.substr(value + 1, end - value - 1))};
        if (consume(tag)) return;
    }
}

std::unique_ptr<Por::Construction::Unit> BuildItemKeyUnit(const ItemKey& key,
                                                          Por::Construction::UnitFactory& factory) {
    using namespace Por::Util;
    auto unit = factory.CreateComposite();
    AddStringProperty(*unit, "ItemType", Common::AsciiToWide(key.ItemType.c_str()), factory);
    AddStringProperty(*unit, "LocalID", key.LocalID, factory);
    AddNilTrait(*unit, "PrimaryKey", factory);
    AddStringTrait(*unit, "Is", u"Vuva::Gxt::ItemKey", factory);
    key.ForEachTag([&](const ItemKeyTag& tag) {
        AddStringProperty(*unit, tag.Name.ToString(), Common::AsciiToWide(tag.Value.c_str()),
                          factory);
        return false;
    });
    return unit;
}

Serialization::Serializer& Serialize(Serialization::Serializer& serializer, const ItemKey& key) {
    Por::Serialization::WriteUnit(serializer,
                                  BuildItemKeyUnit(key, Por::Util::GetDefaultUnitFactory()).get());
    return serializer;
}

}  // namespace Vuva::Gxt
