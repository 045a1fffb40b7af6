#pragma once

#include <cstddef>

#include "core/common/error.h"

namespace Common {

// The error of a stored image (error_image.h). An image that can't be read gives
// CannotDeserializeError, so that it is not taken for success.
Error DeserializeError(const void* image, size_t size);

}  // namespace Common
