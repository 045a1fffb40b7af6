#include "por/title.h"

#include <cstring>

namespace Por {

uint64_t Title::GetHash() const {
    uint64_t hash = 0;
    const char* text = GetText();
    do {
        hash ^= static_cast<unsigned char>(*text) + 0x9e3779b9 + (hash << 6) + (hash >> 2);
    } while (*text++);
    return hash;
}

std::strong_ordering Title::operator<=>(const Title& other) const {
    return std::strcmp(GetText(), other.GetText()) <=> 0;
}

}  // namespace Por
