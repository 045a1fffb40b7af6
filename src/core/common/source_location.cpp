#include "core/common/source_location.h"

#include <string_view>

namespace Common {
namespace {

// FNV-1a: the same on every machine and in every build.
uint64_t HashText(std::string_view text) {
    uint64_t hash = 0xcbf29ce484222325;
    for (unsigned char byte : text) hash = (hash ^ byte) * 0x100000001b3;
    return hash;
}

}  // namespace

SourceLocation::SourceLocation(const Here& here)
    : id(HashText(here.file) + here.line),
      file(here.file),
      function(here.function),
      line(here.line) {}

}  // namespace Common
