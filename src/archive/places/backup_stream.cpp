/*
 * Wraps stream calls so that a missing stream becomes a normal result instead of an exception.
 */
#include "archive/places/backup_stream.h"

#include "core/file/messages.h"

namespace VizOdiziv {

using Common::Error;
using Common::String;

std::unique_ptr<BackupStream> FindStream(BackupStreamAccessor& accessor, const String& name) try {
    return accessor.OpenStream(name, 0);
} catch (const Error& error) {
    // Other errors go on to the caller, so null means that the stream is missing, not that it
    // couldn't be read.
    if (error.FindByCode(Messages::FileNotFound.code)) return nullptr;
    throw;
}

void DeleteStreamIfThere(BackupStreamAccessor& accessor, const String& name) try {
    accessor.DeleteStream(name);
} catch (const Error& error) {
    if (!error.FindByCode(Messages::FileNotFound.code)) throw;
}

}  // namespace VizOdiziv
