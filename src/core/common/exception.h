#pragma once

#include "core/common/error.h"

namespace Common {

// Throws a copy of the error unless it is success.
void ThrowIfError(const Error& error);

// A failed internal check; the expression is its parameter "Expression".
//
//     CheckExpression(size != 0, "size");
Error MakeExpressionTestError(const char* expression, Here here = {});
[[noreturn]] void ThrowExpressionTestFailure(const char* expression, Here here = {});
inline void CheckExpression(bool passed, const char* expression, Here here = {}) {
    if (!passed) ThrowExpressionTestFailure(expression, here);
}

// The records of the first error, then those of the second as its innermost reasons. Neither error
// changes.
Error AppendErrorChain(const Error& first, const Error& second);

// Inside an exception handler: the exception as the innermost reason of `outer`, or by itself.
// Exceptions other than Error and std::bad_alloc continue.
Error ConvertCurrentExceptionToError(const Error& outer = {});

// The code of an error that stands for an exception of another library.
constexpr uint32_t kForeignExceptionCode = 0xFFF3;

// The same for exceptions of every type, with the text of their what(): for destructors and worker
// loops, which may let nothing out. Only the cancellation of the thread continues.
Error ConvertAnyExceptionToError(const Error& outer = {});

// Makes a call and gives what it throws.
template <class Call>
Error CatchError(const Call& call) {
    try {
        call();
        return {};
    } catch (...) {
        return ConvertAnyExceptionToError();
    }
}

}  // namespace Common
