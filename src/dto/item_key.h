#pragma once

#include <functional>

#include "por/unit_factory.h"
#include "serialization/record.h"

namespace Vuva::Gxt {

using ItemID = Common::String;

struct ItemKeyTag {
    Common::Guid Name;
    std::string Value;
};

// Names an item: its type, its id in its store, and any number of tags.
struct ItemKey {
    static constexpr Serialization::RecordType kType{"Vuva::Gxt::ItemKey", 1, "PrimaryKey"};

    ItemID LocalID;
    std::string ItemType;

    // For each tag "#", its GUID, "{", its value and "}"; what stands between tags counts for
    // nothing. Where one of these characters belongs to the value it is doubled:
    // "#12345678-9ABC-DEF0-0102-030405060708{a}}b}" has the value "a}b".
    std::string Tags;

    // Hands out the tags in their order, until one is answered with true. A tag whose name is no
    // GUID has the null one; a malformed tag ends the walk.
    void ForEachTag(const std::function<bool(const ItemKeyTag&)>& consume) const;
};

// A composite with the properties "ItemType" and "LocalID" and one for each tag, named by its GUID.
std::unique_ptr<Por::Construction::Unit> BuildItemKeyUnit(const ItemKey& key,
                                                          Por::Construction::UnitFactory& factory);

// Writes that unit.
Serialization::Serializer& Serialize(Serialization::Serializer& serializer, const ItemKey& key);

}  // namespace Vuva::Gxt
