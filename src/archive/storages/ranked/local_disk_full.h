#pragma once

#include "core/common/error.h"

// The disk here that holds the local copies of the databases is full. What happens when the
// archive's is stands in archive/places/locations/error_callbacks.h.
namespace VizOdiziv {

bool IsSqliteFullError(const Common::Error& error);

// A full disk, wherever it stands in the chain, as MetadataVolumeFull with the folder of the
// databases' local copies; other errors as they are. What has been through here stays.
Common::Error ProcessSqliteRankedStorageError(const Common::Error& error);

// What a function throws that works on the copies comes out like that.
auto UseLocalCopy(const auto& function) {
    try {
        return function();
    } catch (const Common::Error& error) {
        throw ProcessSqliteRankedStorageError(error);
    }
}

}  // namespace VizOdiziv
