#pragma once

#include <string>
#include <string_view>

#include "core/common/error.h"

// The bytes in which errors cross processes (little-endian; a text ends with a zero byte):
//
//     1                          version
//     for each record, the outermost first:
//         code (4)  location id (8)  message, in UTF-8
//         for each parameter: name, type, value
//             'A' 8-bit text    'W' UTF-16 text, in UTF-8    'N' number (8)
//         0
//
// The place where a record was raised travels as its parameters "$file", "$func" and "$line".
namespace Common {

std::string ToBinary(const Error& error);

// Takes bytes of any origin: a flaw ends the chain before the record that has it. The records keep
// all that the image tells, the "$module" of their writer included.
Error FromBinary(std::string_view image);

// The same for an image that must be whole: one that can't be read gives CannotDeserializeError, so
// that it is not taken for success.
Error DeserializeError(const void* image, size_t size);

}  // namespace Common
