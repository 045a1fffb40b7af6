#include "core/file/read_all_text.h"

namespace Common {

Error ReadAllText(i_file& file, String& text) {
    if (file.HasError()) return file.TakeError();

    std::string bytes;
    char block[4096];
    size_t count = 0;
    do {
        file.Read(block, sizeof block, count);
        bytes.append(block, count);
    } while (count != 0 && file.IsOk());
    text = Utf16FromUtf8(bytes);
    return file.TakeError();
}

}  // namespace Common
