/*
 * Gathers the rest of a file in blocks of 4096 bytes until a read gives nothing, fails or passes
 * the limit, and can turn the bytes into UTF-16.
 */
#include "core/file/read_all_text.h"

namespace Common {

std::string ReadAllBytes(i_file& file, size_t most) {
    std::string bytes;
    char block[4096];
    size_t count = 0;
    do {
        file.Read(block, sizeof block, count);
        bytes.append(block, count);
    } while (count != 0 && file.IsOk() && bytes.size() <= most);
    return bytes;
}

Error ReadAllText(i_file& file, String& text) {
    if (file.HasError()) return file.TakeError();
    text = Utf16FromUtf8(ReadAllBytes(file));
    return file.TakeError();
}

}  // namespace Common
