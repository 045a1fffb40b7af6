#pragma once

#include <boost/container/flat_map.hpp>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/common/guid.h"
#include "core/common/source_location.h"

namespace VizOdiziv {

// The value of a property. Its index is part of stored formats; the narrow text is UTF-8.
using PropertyValueType =
    std::variant<uint64_t, Common::String, bool, std::vector<uint8_t>, Common::Guid, std::string>;

// The properties of an item, or named options: tree["Size"] = uint64_t{5}. It is a sorted vector,
// since most have few entries and every listing copies them; so a change invalidates references,
// and many entries in no order go in together, by the constructor for a range.
using PropertyTree = boost::container::flat_map<std::string, PropertyValueType, std::less<>>;

// All properties of an item by their rank. Those above the last stored one are computed, mostly as
// rank 0x10000.
using PropertySets = std::map<uint32_t, PropertyTree>;
constexpr uint32_t kLastStoredRank = 255, kComputedPropertiesRank = 0x10000;

// The value as another type: uint64_t, uint32_t, an enumeration, bool, or one of those above.
// Numbers and flags become decimal texts and back, bytes become what they hold in memory. Throws
// PropertyNotConvertible where there is no such value, and what the conversions of UTF-8 and GUIDs
// throw.
template <class Value>
Value ExtractPropertyValue(const PropertyValueType& value, Common::Here here = {});

template <class Value>
requires std::is_enum_v<Value> Value ExtractPropertyValue(const PropertyValueType& value,
                                                          Common::Here here = {}) {
    return static_cast<Value>(ExtractPropertyValue<uint32_t>(value, here));
}

// Throws RequiredPropertyMissing.
const PropertyValueType& GetTreeProperty(const PropertyTree& tree, std::string_view name,
                                         Common::Here here = {});

template <class Value>
Value GetTreeProperty(const PropertyTree& tree, std::string_view name, Common::Here here = {}) {
    return ExtractPropertyValue<Value>(GetTreeProperty(tree, name, here), here);
}

// Nothing when there is no such property.
template <class Value>
std::optional<Value> FindTreeProperty(const PropertyTree& tree, std::string_view name,
                                      Common::Here here = {}) {
    const auto found = tree.find(name);
    if (found == tree.end()) return {};
    return ExtractPropertyValue<Value>(found->second, here);
}

// Values of different types are equal, or one goes before the other, after the conversion of one to
// the type of the other: the number 5 equals the text "5". A GUID has no order with a number or a
// flag, and a text beside it that is none throws. So mixed values may have no consistent order.
bool AreEqualPropertyValues(const PropertyValueType& left, const PropertyValueType& right);
bool ComparePropertyValues(const PropertyValueType& left, const PropertyValueType& right);  // less

}  // namespace VizOdiziv
