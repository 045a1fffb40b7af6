#include "por/access/pattern_writer.h"

#include "por/access/mutable_unit.h"

namespace Por {

MatchTraitPattern Is(const Common::String& type_name) {
    return [type_name](Unit& pattern) {
        if (!pattern.Exists()) pattern = CompositeTag();
        pattern.Trait("Is") = type_name;
    };
}

MatchTraitPattern Is(const char* type_name) { return Is(Common::Utf16FromUtf8(type_name)); }

MatchTraitPattern ValueIncludedInArray(const Common::String& value) {
    return [value](Unit& pattern) {
        pattern = ArrayTag();
        pattern.Trait("ValueIncludedInArray") = value;
    };
}

}  // namespace Por
