#include "por/value_type.h"

#include <iterator>

#include "por/visit_unit.h"

namespace Por {

Common::String GetValueTypeName(ValueType type) {
    static constexpr const char* kNames[] = {
        "nil",    "boolean", "byte", "sbyte", "word",   "sword", "dword", "sdword",   "qword",
        "sqword", "double",  "blob", "guid",  "string", "error", "array", "composite"};
    const auto index = static_cast<uint32_t>(type);
    return Common::ToUtf16String(index < std::size(kNames) ? kNames[index]
                                                           : Common::ToString(index).c_str());
}

ValueType Util::GetValueTypeIndex(const View::Unit& unit) {
    return VisitUnit(unit, [](const auto& value) { return TypeOfValue(value); });
}

}  // namespace Por
