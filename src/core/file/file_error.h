#pragma once

#include <string>

#include "core/common/error.h"

namespace Common {

// The error of a system call that has just failed, from errno: the text that all file objects give
// for that errno, or else `failure`. The C library's error is its reason. Paths become the
// parameter "path", or "path1" and "path2".
Error MakeFileError(const RaisedText& failure, const std::string& path = {},
                    const std::string& second_path = {});

// Whether a read may have failed at a bad sector, or a damaged inode. A network error can look like
// one, so one failure alone doesn't tell.
bool MayBeBadSector(const Error& error);

}  // namespace Common
