#pragma once

#include "core/file/file.h"
#include "core/text/utf16.h"

namespace Common {

// The bytes up to the end of a file or to an error, which stays in the file. Of a longer one than
// `most` a little more than that.
std::string ReadAllBytes(i_file& file, size_t most = SIZE_MAX);

// Reads the rest of a file as UTF-8. On an error, which it takes from the file, the text is what
// came before; an error that the file held already leaves the text alone.
Error ReadAllText(i_file& file, String& text);

}  // namespace Common
