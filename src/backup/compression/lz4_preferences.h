/*
 * Makes the settings for LZ4 frames: blocks of at most 64 KB, a content checksum on request, the
 * library's defaults elsewhere.
 */
#pragma once

#include <lz4frame.h>

namespace VizOdiziv {

// Those of all LZ4 streams.
inline LZ4F_preferences_t MakeLz4Preferences(bool has_checksum) {
    LZ4F_preferences_t preferences{};
    preferences.frameInfo.blockSizeID = LZ4F_max64KB;
    preferences.frameInfo.contentChecksumFlag =
        has_checksum ? LZ4F_contentChecksumEnabled : LZ4F_noContentChecksum;
    return preferences;
}

}  // namespace VizOdiziv
