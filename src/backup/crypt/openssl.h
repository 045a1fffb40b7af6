#pragma once

#include <openssl/err.h>

#include <memory>
#include <new>

#include "backup/error_codes.h"
#include "core/common/error.h"
#include "core/file/messages.h"

namespace Crypto {

template <class Object, auto kFree>
struct OpenSslDeleter {
    void operator()(Object* object) const { kFree(object); }
};

// An object of OpenSSL that goes with its owner.
template <class Object, auto kFree>
using OpenSslPointer = std::unique_ptr<Object, OpenSslDeleter<Object, kFree>>;

inline Common::Error MakeOpenSslError(const char* function, int result, Common::Here here = {}) {
    return Common::Error({VizOdiziv::kOpenSslFailed, here}, function).With("result", result);
}

// For calls that fail only when the library lacks memory or an algorithm.
inline void CheckOpenSsl(int result, const char* function, Common::Here here = {}) {
    if (result <= 0) throw MakeOpenSslError(function, result, here);
}

// Makes a call that throws, and gives its error. OpenSSL's own list of errors stays as it was:
// other users of this thread, such as TLS connections, would take what is new there for theirs.
template <class Call>
Common::Error ReturnError(const Call& call) {
    struct ErrorMark {
        ErrorMark() { ERR_set_mark(); }
        ~ErrorMark() { ERR_pop_to_mark(); }
    } const mark;
    try {
        call();
        return {};
    } catch (const Common::Error& error) {
        return error;
    } catch (const std::bad_alloc&) {
        return Common::Error(Messages::OutOfMemory);
    }
}

}  // namespace Crypto
