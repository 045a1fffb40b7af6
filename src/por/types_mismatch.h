#pragma once

#include "core/common/error.h"
#include "por/title.h"
#include "por/value_type.h"

// The errors for a unit of the wrong kind. Making one traces the call stack at level 2.
namespace Por::Util::Detail {

Common::Error MakeTypeMismatchError(Common::Here here = {});
Common::Error MakeTypeMismatchError(ValueType expected, ValueType actual, Common::Here here = {});
Common::Error MakePropertyTypeMismatchError(const Title& name, ValueType expected, ValueType actual,
                                            Common::Here here = {});

// The same, thrown as ModuleError.
[[noreturn]] void ThrowTypeMismatchError(Common::Here here = {});
[[noreturn]] void ThrowTypeMismatchError(ValueType expected, ValueType actual,
                                         Common::Here here = {});

}  // namespace Por::Util::Detail
