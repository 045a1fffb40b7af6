#include "core/common/source_location.h"

#include <mutex>
#include <new>
#include <set>
#include <string>
#include <string_view>

namespace Common {
namespace {

// FNV-1a: the same on every machine and in every build.
uint64_t HashText(std::string_view text) {
    uint64_t hash = 0xcbf29ce484222325;
    for (unsigned char byte : text) hash = (hash ^ byte) * 0x100000001b3;
    return hash;
}

std::string_view WithoutEnding(std::string_view file) { return file.substr(0, file.rfind('.')); }

}  // namespace

SourceLocation::SourceLocation(const Here& here) : function(here.function), line(here.line) {
    const std::string_view name = WithoutEnding(here.file);
    id = HashText(name) + here.line;
    file = InternText(name.data(), name.size());
}

const char* InternText(const char* text, size_t size) {
    // Never destroyed: errors are raised until the very end of the process.
    static auto& mutex = *new std::mutex;
    static auto& texts = *new std::set<std::string, std::less<>>;

    const std::lock_guard lock(mutex);
    const std::string_view wanted(text, size);
    try {
        auto found = texts.find(wanted);
        if (found == texts.end()) found = texts.emplace(wanted).first;
        return found->c_str();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

}  // namespace Common
