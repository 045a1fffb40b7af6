#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "core/text/utf16.h"

namespace Common {

struct TypedBinary {
    uint32_t Type = 0;
    std::vector<uint8_t> Data;

    bool operator==(const TypedBinary&) const = default;
};

// What a registry value holds, and its text in a key file, which stands in double quotes there:
//
//     TString            the text
//     TMultiString       the texts with LF between them: an empty one at the end is lost, and an
//                        empty list comes back as one empty text
//     Tdword, Tqword     decimal
//     TBinaryValue       Base64
//     TTypedBinaryValue  the type in 8 hexadecimal digits, ";" and Base64
using RegistryValue = std::variant<String, std::vector<String>, uint32_t, uint64_t,
                                   std::vector<uint8_t>, TypedBinary>;

namespace Registry {

// A value as its element in a key file has it.
struct StoredValue {
    String type;
    String text;

    bool operator==(const StoredValue&) const = default;
};

StoredValue Serialize(const RegistryValue& value);

// Throws InvalidValueType or CannotReadRegistryValue.
RegistryValue Deserialize(const StoredValue& stored);

}  // namespace Registry
}  // namespace Common
