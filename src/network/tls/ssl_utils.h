#pragma once

#include <openssl/crypto.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "backup/crypt/openssl.h"
#include "core/common/error.h"

namespace Network {

// Empties the thread's list of OpenSSL errors into a chain, and traces it: the newest error comes
// first, `base` is the innermost reason. Without such errors it is `base` alone.
Common::Error RaiseSslError(Common::Error base, Common::Here here = {});

inline void FreeBytes(uint8_t* bytes) { OPENSSL_free(bytes); }

// What one of OpenSSL's i2d functions writes; empty when it fails.
template <class Object>
std::vector<uint8_t> EncodeDer(int (*write)(const Object*, uint8_t**), const Object* object) {
    uint8_t* data = nullptr;
    const int size = write(object, &data);
    const Crypto::OpenSslPointer<uint8_t, FreeBytes> owner(data);
    return {data, data + std::max(size, 0)};
}

}  // namespace Network
