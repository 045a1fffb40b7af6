#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/text/utf16.h"

namespace Serialization {

// Makes secrets unreadable at a glance. It is no protection: the key is the same in every
// installation that has none of its own, so treat what comes out like the secret itself. Never
// trace it, send it over TLS alone, store it only where nobody but root can read.
//
// Agents that exchange obscured texts need the same key and vector. Both are settings in
// HKEY_LOCAL_MACHINE\Software\Quorvan\Obscurer, read by every call: "ObscurerKey", of 16 ASCII
// characters, and "ObscurerIV", of 8. When they cannot be read, each operation throws the
// registry's error. Any thread may call.
class Obscurer {
public:
    virtual ~Obscurer() = default;

    // The obscured text is Base64. What cannot be turned back becomes an empty text.
    virtual Common::String ObscureText(const Common::String& text) const = 0;
    virtual Common::String UnobscureText(const Common::String& text) const = 0;

    // As many bytes as are given.
    virtual std::vector<uint8_t> ObscureBytes(const std::vector<uint8_t>& bytes) const = 0;
    virtual std::vector<uint8_t> UnobscureBytes(const std::vector<uint8_t>& bytes) const = 0;
};

std::unique_ptr<Obscurer> CreateBlowfishObscurer();

// For the fields of records that hold a password.
Common::String ObscureProtectedValue(const Common::String& text);
Common::String UnobscureProtectedValue(const Common::String& text);

}  // namespace Serialization
