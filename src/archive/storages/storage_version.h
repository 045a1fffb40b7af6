#pragma once

#include "archive/places/archive_place.h"

namespace VizOdiziv {

// The version of a storage's layout, which the place keeps in the property "NAME.version".
struct StorageVersion {
    Common::String Storage;  // "SqliteRanked"
    uint8_t Current = 0;     // what is written here, and the newest that is read

    // An archive without the property has the current one.
    uint8_t Read(ArchivePlace& place) const;
    void Write(ArchivePlace& place) const;
    Common::Error MakeUnsupportedError(uint8_t version, Common::Here here = {}) const;
};

}  // namespace VizOdiziv
