#pragma once

#include <memory>

#include "core/file/dir.h"

namespace Common {

// Shows a zip archive as a read-only directory without folders: "a/b" is the name of a member, and
// names are found whatever their case and with either slash. Null when the file holds no sound
// archive. The archive is the section ".zip" of an ELF file, or else the last one in the file, with
// anything before it.
//
// A member is read once, from start to end. Reading its last byte also checks its checksum, so
// damage is stored as an error by then. Members of one archive may be read by several threads.
std::unique_ptr<i_dir> OpenZipDirectory(std::unique_ptr<ri_file> archive);

}  // namespace Common
