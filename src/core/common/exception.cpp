/*
 * Throws errors, joins chains of them and turns the exception being handled into an Error. Both
 * converters rethrow that exception to learn its type, then use AppendErrorChain to put it behind
 * the caller's outer error. They must run inside a handler, because a rethrow without a current
 * exception terminates the process.
 */
#include "core/common/exception.h"

#include <exception>
#include <new>

#include "core/common/error_record.h"
#include "core/common/messages.h"

namespace Common {
namespace {

// Puts copies of the records before the chain, the first record innermost.
Error PutReversedBefore(Error chain, const Error& records) {
    for (Error record = records; record; record = record.GetReason())
        chain = Error(record).AddReason(chain);
    return chain;
}

}  // namespace

void ThrowIfError(const Error& error) {
    if (error) throw Error(error);
}

Error MakeExpressionTestError(const char* expression, Here here) {
    return Error(RaisedText(Messages::ExpressionTestFailed, here)).With("Expression", expression);
}

void ThrowExpressionTestFailure(const char* expression, Here here) {
    // Passing `here` on keeps the place of the failed check in the error instead of this line.
    throw MakeExpressionTestError(expression, here);
}

Error AppendErrorChain(const Error& first, const Error& second) {
    // Reversing twice restores the order. With first A, B and second C, the inner call gives B, A
    // and the outer one A, B, C. When first is success, neither loop runs and second comes back as
    // it is.
    return PutReversedBefore(second, PutReversedBefore({}, first));
}

Error ConvertCurrentExceptionToError(const Error& outer) {
    try {
        throw;
    } catch (const Error& error) {
        return AppendErrorChain(outer, error);
    } catch (const std::bad_alloc&) {
        return AppendErrorChain(outer, Error(GetOutOfMemoryErrorRecord()));
    }
}

Error ConvertAnyExceptionToError(const Error& outer) {
    try {
        // Types that the inner function doesn't catch leave its rethrow and arrive at the handlers
        // below.
        return ConvertCurrentExceptionToError(outer);
    } catch (const std::exception& exception) {
        const String text = Utf16FromUtf8(exception.what());
        return AppendErrorChain(outer, Error(kForeignExceptionCode, text));
    } catch (...) {
        // A thread's cancellation, which is no object. Swallowing it would end the process.
        if (!std::current_exception()) throw;
        return AppendErrorChain(outer, Error(kForeignExceptionCode));
    }
}

}  // namespace Common
