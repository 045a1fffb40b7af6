#pragma once

#include <compare>
#include <cstdint>
#include <string>

#include "core/text/utf16.h"

struct LittleEndian;

namespace Common {

// The agent shares interfaces over this type, so its full name counts.
template <class ByteOrder>
struct GuidTemplate;

// An identifier of 16 bytes, which are stored and sent as they lie in memory. GUIDs sort like their
// texts: "12345678-9ABC-DEF0-0102-030405060708".
template <>
struct GuidTemplate<LittleEndian> {
    // Makes this a new random GUID (version 4). False, and no change, without random bytes.
    bool Generate();

    std::string ToString() const;

    // Reads the text form, in either case, and ignores what follows it. False, and no change, for
    // any other text; a null one is a safe assertion as well.
    bool FromString(const char* text);
    bool FromString(const String& text) { return FromString(Utf8FromUtf16(text).c_str()); }

    auto operator<=>(const GuidTemplate&) const = default;

    uint32_t Data1 = 0;
    uint16_t Data2 = 0;
    uint16_t Data3 = 0;
    uint8_t Data4[8] = {};
};

using Guid = GuidTemplate<LittleEndian>;
static_assert(sizeof(Guid) == 16);

inline std::string ToString(const Guid& guid) { return guid.ToString(); }
inline bool IsGuidNotNull(const Guid& guid) { return guid != Guid(); }

// The GUID that a text names; all zero when it names none. ToGuid (core/text/to_guid.h) throws
// then.
template <class Text>
Guid ParseGuidOrNull(const Text& text) {
    Guid guid;
    guid.FromString(text);
    return guid;
}

}  // namespace Common
