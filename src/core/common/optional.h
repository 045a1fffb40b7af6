#pragma once

#include <optional>
#include <utility>

#include "core/common/error.h"
#include "core/common/messages.h"

namespace Core {

// A value that may be missing. Reading a missing one throws.
template <class Value>
class Optional {
public:
    Optional() = default;
    Optional(Value value) : value_(std::move(value)) {}

    bool IsNull() const { return !value_; }

    // The error names the place of the caller.
    const Value& Get(Common::Here here = {}) const {
        if (IsNull()) throw Common::Error(Common::RaisedText(Messages::OptionalIsNull, here));
        return *value_;
    }
    Value& Get(Common::Here here = {}) {
        return const_cast<Value&>(std::as_const(*this).Get(here));
    }

    // Two missing values are equal.
    bool operator==(const Optional&) const = default;

private:
    std::optional<Value> value_;
};

}  // namespace Core
