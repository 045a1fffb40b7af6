#define OPENSSL_SUPPRESS_DEPRECATED  // what replaces it needs OpenSSL's legacy provider
#include "serialization/obscurer.h"

#include <openssl/blowfish.h>

#include <cstring>

#include "core/common/exception.h"
#include "core/registry/registry.h"
#include "core/text/base64.h"

namespace Serialization {
namespace {

using Common::String;
using Bytes = std::vector<uint8_t>;

// Stands before every obscured text, and is dropped unread.
constexpr std::u16string_view kMarker = u"protected: ";
static_assert(kMarker.size() == 11);

// Of exactly that size: cut, or filled up with zeros.
std::string ReadSetting(const String& name, const String& standard, size_t size) {
    String value;
    const Common::Error error = Common::RegistryReadValue(
        Common::HKEY_LOCAL_MACHINE, u"Software\\Quorvan\\Obscurer", name, value);
    if (Common::IsEntryMissing(error))
        value = standard;
    else
        Common::ThrowIfError(error);
    std::string bytes = Common::WideToAscii(value.c_str());
    bytes.resize(size);
    return bytes;
}

Bytes BlowfishCfb64Crypt(const Bytes& input, int direction) {
    std::string key = ReadSetting(u"ObscurerKey", u"E27A1D05B3c8f6e1", 16);
    std::string vector = ReadSetting(u"ObscurerIV", u"E27A1D05", 8);
    key += '\0';  // a part of the key

    BF_KEY schedule;
    BF_set_key(&schedule, key.size(), reinterpret_cast<const uint8_t*>(key.data()));
    int position = 0;
    Bytes output(input.size());
    BF_cfb64_encrypt(input.data(), output.data(), input.size(), &schedule,
                     reinterpret_cast<uint8_t*>(vector.data()), &position, direction);
    return output;
}

class BlowfishObscurer final : public Obscurer {
public:
    String ObscureText(const String& text) const override {
        const String marked = String(kMarker) + text;
        Bytes bytes(marked.size() * sizeof(char16_t));
        std::memcpy(bytes.data(), marked.data(), bytes.size());
        return Common::Base64Encode(ObscureBytes(bytes));
    }

    String UnobscureText(const String& text) const override {
        constexpr size_t kMarkerBytes = kMarker.size() * sizeof(char16_t);
        // Each unit counts as its low byte.
        const auto obscured = Common::Base64Decode(std::string(text.begin(), text.end()));
        if (!obscured || obscured->size() <= kMarkerBytes || obscured->size() % sizeof(char16_t))
            return {};
        const Bytes bytes = UnobscureBytes(*obscured);
        String clear((bytes.size() - kMarkerBytes) / sizeof(char16_t), 0);
        std::memcpy(clear.data(), bytes.data() + kMarkerBytes, bytes.size() - kMarkerBytes);
        return clear;
    }

    Bytes ObscureBytes(const Bytes& bytes) const override {
        return BlowfishCfb64Crypt(bytes, BF_ENCRYPT);
    }
    Bytes UnobscureBytes(const Bytes& bytes) const override {
        return BlowfishCfb64Crypt(bytes, BF_DECRYPT);
    }
};

}  // namespace

std::unique_ptr<Obscurer> CreateBlowfishObscurer() { return std::make_unique<BlowfishObscurer>(); }

String ObscureProtectedValue(const String& text) { return BlowfishObscurer().ObscureText(text); }
String UnobscureProtectedValue(const String& text) {
    return BlowfishObscurer().UnobscureText(text);
}

}  // namespace Serialization
