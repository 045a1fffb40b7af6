/*
 * Decodes an error image and tells a stored success, which is the version byte alone, from bytes
 * that yield no record.
 */
#include "core/common/deserialize_error.h"

#include "core/common/error_image.h"
#include "core/common/messages.h"

namespace Common {

Error DeserializeError(const void* image, size_t size) {
    const std::string_view bytes(static_cast<const char*>(image), size);
    const Error error = FromBinary(bytes);
    return error || bytes == ToBinary({}) ? error : Error(Messages::CannotDeserializeError);
}

}  // namespace Common
