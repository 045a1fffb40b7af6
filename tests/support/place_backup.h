#pragma once

#include <string>

#include "archive/places/archive_place.h"

// Backups as small as they can be: each writes the stream "new" anew and goes on with "log".
namespace VizOdiziv {

void WriteStream(Common::rio_file& stream, const std::string& text);  // and ends it
std::string ReadStream(ArchivePlace& place, const Common::String& name);

void WriteBackup(ArchivePlace& place, const std::string& text);
void CommitBackup(ArchivePlace& place);

// The last backup's text. Throws when it isn't whole.
std::string ReadBackup(ArchivePlace& place);

}  // namespace VizOdiziv
