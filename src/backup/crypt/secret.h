#pragma once

#include <openssl/crypto.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "core/text/utf16.h"

namespace Crypto {

// Memory that is cleared before it is given back.
template <class T>
struct ClearingAllocator : std::allocator<T> {
    void deallocate(T* memory, size_t count) {
        OPENSSL_cleanse(memory, count * sizeof(T));
        std::allocator<T>::deallocate(memory, count);
    }
};

// For keys, passwords and what is worked out from them.
template <class T>
using SecretVector = std::vector<T, ClearingAllocator<T>>;
using SecretBytes = SecretVector<uint8_t>;

struct SecretText : SecretVector<char16_t> {
    SecretText() = default;
    explicit SecretText(std::u16string_view text) { assign(text.begin(), text.end()); }
    operator std::u16string_view() const { return {data(), size()}; }
};

inline SecretBytes Utf8FromPassword(std::u16string_view password) {
    std::string text;
    text.reserve(3 * password.size());  // so that it never moves and leaves a copy behind
    Common::ConvertUtf16ToUtf8(text, password.data(), password.size());
    SecretBytes bytes(text.begin(), text.end());
    OPENSSL_cleanse(text.data(), text.size());
    return bytes;
}

}  // namespace Crypto
