#include "backup/volume_names.h"

#include <algorithm>
#include <cstdio>
#include <limits>

#include "core/text/string_utils.h"

namespace Backup::Utils {
namespace {

using Common::String;

// Where the extension of a file begins, with its "."; without one the end of the name.
size_t FindExtension(const String& name) {
    const size_t found = name.find_last_of(u"./\\");
    return found != name.npos && name[found] == u'.' ? found : name.size();
}

// A number that is too large becomes one that no volume has, and that can still be counted up
// without a meaning of its own.
uint32_t ParseNumber(const String& digits) {
    constexpr uint64_t kMost = std::numeric_limits<uint32_t>::max() - 4;
    uint64_t number = 0;
    for (const char16_t digit : digits) number = std::min(number * 10 + (digit - u'0'), kMost);
    return static_cast<uint32_t>(number);
}

}  // namespace

bool HasExtension(const String& name, const String& suffix) {
    return !suffix.empty() && name.size() >= suffix.size() &&
           Common::EqualsIgnoreCase(name.substr(name.size() - suffix.size()), suffix);
}

bool HasQxfxExtension(const String& name) { return HasExtension(name, u".qxfx"); }
bool IsQxfFile(const String& name) { return HasExtension(name, u".qxf") || HasQxfxExtension(name); }

String GetFileStem(const String& name) { return name.substr(0, FindExtension(name)); }

VolumeFileName ParseVolumeFileName(const String& name) {
    const String stem = GetFileStem(name);
    const size_t start = stem.find_last_not_of(u"0123456789") + 1;  // 0 for digits alone
    const uint32_t number = ParseNumber(stem.substr(start));
    if (!HasQxfxExtension(name)) return {stem.substr(0, start), number};

    const bool is_numbered = start > 0 && stem[start - 1] == u'-' && stem.size() - start >= 4;
    if (!is_numbered) return {stem, 0};
    return {stem.substr(0, start - 1), number == 0 ? 0 : number + 1};
}

VolumeNameGenerator::VolumeNameGenerator(const String& name)
    : base_name_(GetFileStem(name)), extension_(name.substr(base_name_.size())) {
    if (extension_.empty()) return;
    // Digits alone are a name and no number.
    const String base_name = ParseVolumeFileName(name).BaseName;
    if (base_name.find_last_of(u"/\\") + 1 != base_name.size()) base_name_ = base_name;
}

String VolumeNameGenerator::GetVolumeName(uint32_t volume) const {
    char number[16] = "";
    if (volume != 0 && HasQxfxExtension(extension_))
        snprintf(number, sizeof number, "-%04u", volume - 1);
    else if (volume == 0xFFFFFFFD)
        return base_name_;
    else if (volume > 0xFFFFFFFD)
        snprintf(number, sizeof number, "$%u", 0 - volume);
    else if (volume != 0)
        snprintf(number, sizeof number, "%u", volume);
    return base_name_ + Common::AsciiToWide(number) + extension_;
}

}  // namespace Backup::Utils
