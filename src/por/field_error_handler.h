#pragma once

#include "por/title.h"
#include "por/value_type.h"

namespace Por {

// Is told when a field of a data-transfer object cannot be read. It throws, or returns and lets the
// reader have the field's fail-safe value.
class ErrorHandler : public Interface {
public:
    virtual void PropertyNotFound(const Title& name) = 0;
    virtual void PropertyTypeMismatch(const Title& name, ValueType expected, ValueType actual) = 0;
    virtual void PropertyProcessingError(const Title& name, const Common::Error& error) = 0;
};

}  // namespace Por
