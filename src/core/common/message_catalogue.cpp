#include "core/common/message_catalogue.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <iterator>
#include <vector>

namespace Common {
namespace {
const std::vector<char>& Catalogue() {
    static const auto& bytes = *new std::vector<char>([] {
        std::ifstream in(INTERIM_CATALOGUE, std::ios::binary);
        return std::vector<char>(std::istreambuf_iterator<char>(in), {});
    }());
    return bytes;
}
}  // namespace

const char16_t* GetMessageText(MessageId id) {
    const int saved = errno;
    const char* entry = Catalogue().data() + static_cast<uint32_t>(id);
    uint32_t distance;
    std::memcpy(&distance, entry, 4);
    errno = saved;
    return reinterpret_cast<const char16_t*>(entry + distance);
}

bool IsCatalogueText(const void* text) {
    return text >= Catalogue().data() && text < Catalogue().data() + Catalogue().size();
}

}  // namespace Common
