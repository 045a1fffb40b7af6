#pragma once

#include "core/common/error.h"

namespace Common {

// Runs the step and gives its result. An error that it throws becomes the reason of one with this
// text, raised at the place of the caller; other exceptions pass.
//
//     return Explain(Messages::CannotSplitFilePath, [&] { return Split(path); }, path);
template <class Step, class... Arguments>
decltype(auto) Explain(const RaisedText& text, Step&& step, const Arguments&... arguments) {
    try {
        return std::forward<Step>(step)();
    } catch (const Error& reason) {
        throw Error(text, arguments...).AddReason(reason);
    }
}

// The same for an error without a text.
template <class Step>
decltype(auto) Explain(const ErrorCode& code, Step&& step) {
    try {
        return std::forward<Step>(step)();
    } catch (const Error& reason) {
        throw Error(code).AddReason(reason);
    }
}

}  // namespace Common
