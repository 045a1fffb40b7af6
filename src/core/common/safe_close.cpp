/*
 * Closes descriptors and applies a policy from the environment on EBADF alone; other failures,
 * such as EIO, only reach the caller as the result.
 */
#include "core/common/safe_close.h"

#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <string_view>

namespace Common {
namespace {

enum class Policy { Ignore, Break, Abort };

Policy GetPolicy() {
    // Set once, at the first EBADF, so later changes of the variable have no effect. "break,abort"
    // gives Break, since that word is looked for first.
    static const Policy policy = [] {
        const char* const value = std::getenv("QUORVAN_SAFE_CLOSE");
        const std::string_view words = value ? value : "abort";
        if (words.find("break") != words.npos) return Policy::Break;
        if (words.find("abort") != words.npos) return Policy::Abort;
        return Policy::Ignore;
    }();
    return policy;
}

}  // namespace

int SafeClose(int descriptor) {
    const int result = close(descriptor);
    if (result != 0 && errno == EBADF) {
        if (GetPolicy() == Policy::Break) std::raise(SIGTRAP);
        if (GetPolicy() == Policy::Abort) std::abort();
    }
    return result;
}

}  // namespace Common
