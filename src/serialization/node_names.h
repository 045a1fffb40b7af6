#pragma once

#include <string_view>

// The names under which records write the parts of containers, pointers, optional values and
// polymorphic objects, and the traits in which unit trees keep what these names said.
namespace Serialization {

inline constexpr char kItem[] = "item";
inline constexpr char kPointerMark[] = "ptr_mark";
inline constexpr char kPointerValue[] = "ptr_value";
inline constexpr char kClassId[] = "ClassID";
inline constexpr char kObject[] = "Object";
inline constexpr char kIsNull[] = "is_null";
inline constexpr char kIsInit[] = "is_init";
inline constexpr char kValue[] = "value";

enum class NodeName {
    Container,     // "vector", "map" ...; holds an Item for each element
    Item,          //
    RawPointer,    // holds a PointerMark, which tells it from others, and a PointerValue
    PointerMark,   //
    PointerValue,  //
    SmartPointer,  // "shared_ptr" or "auto_ptr"; holds a ClassId and an object of any other name
    ClassId,       // also beside an Object in a record
    Object,        //
    Optional,      // "optional" ...; holds a State and a Value
    State,         // "is_null" or "is_init"
    Value,         //
    Other,         // a field
};

NodeName GetNodeName(std::string_view name);

namespace TraitNames {

inline constexpr char kVersion[] = "Version";
inline constexpr char kIsContainer[] = "IsContainer";  // the name of the container's node
inline constexpr char kIsReference[] = "IsReference";  // that of the pointer's
inline constexpr char kIsOptional[] = "IsOptional";    // that of the optional value's
inline constexpr char kIsPolymorph[] = "IsPolymorph";  // the class id
inline constexpr char kIsRecursive[] = "IsRecursive";  // holds an optional value for another one
inline constexpr char kIsEmpty[] = "IsEmpty";          // stands for no unit

}  // namespace TraitNames
}  // namespace Serialization
