#include "core/text/decimal.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace Common {

uint64_t ParseDecimal(const String& text) {
    return std::strtoull(WideToAscii(text.c_str()).c_str(), nullptr, 10);
}

uint64_t ParseDecimal(const char* text, size_t size) {
    return std::strtoull(std::string(text, strnlen(text, std::min<size_t>(size, 63))).c_str(),
                         nullptr, 10);
}

}  // namespace Common
