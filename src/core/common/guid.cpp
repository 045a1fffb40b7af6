/*
 * Creates random GUIDs and converts them to and from text. Generate and FromString both fill a
 * local GUID and assign it only after success, so a failure leaves the object as it was.
 */
#include "core/common/guid.h"

#include <cstdio>

#include "core/common/random.h"
#include "core/common/safe_assert.h"

namespace Common {

bool Guid::Generate() {
    Guid random;
    if (!GetRandomBytes(&random, sizeof random, false)) return false;
    // The version takes the top four bits: 0x9ABC becomes 0x4ABC.
    random.Data3 = (random.Data3 & 0x0FFF) | 0x4000;
    // The variant takes the top two bits: 0xDE becomes 0x9E.
    random.Data4[0] = (random.Data4[0] & 0x3F) | 0x80;
    *this = random;
    return true;
}

std::string Guid::ToString() const {
    // 32 digits, 4 hyphens and the final null.
    char text[37];
    std::snprintf(text, sizeof text, "%08X-%04hX-%04hX-%02X%02X-%02X%02X%02X%02X%02X%02X", Data1,
                  Data2, Data3, Data4[0], Data4[1], Data4[2], Data4[3], Data4[4], Data4[5],
                  Data4[6], Data4[7]);
    return text;
}

bool Guid::FromString(const char* text) {
    SAFE_ASSERT(text);
    Guid guid;
    uint8_t* const last = guid.Data4;
    // The assertion above only reports, so null must be tested again before sscanf reads the text.
    if (!text || std::sscanf(text, "%8X-%4hX-%4hX-%2hhX%2hhX-%2hhX%2hhX%2hhX%2hhX%2hhX%2hhX",
                             &guid.Data1, &guid.Data2, &guid.Data3, last, last + 1, last + 2,
                             last + 3, last + 4, last + 5, last + 6, last + 7) != 11)
        return false;
    *this = guid;
    return true;
}

}  // namespace Common
