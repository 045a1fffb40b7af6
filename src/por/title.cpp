#include "por/title.h"

namespace Por {

uint64_t Title::GetHash() const {
    uint64_t hash = 0;
    const char* text = GetText();
    do {
        hash ^= static_cast<unsigned char>(*text) + 0x9e3779b9 + (hash << 6) + (hash >> 2);
    } while (*text++);
    return hash;
}

}  // namespace Por
