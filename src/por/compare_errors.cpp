#include "por/compare_errors.h"

#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Por::Util {
namespace {

// The longer text is first; texts of one length sort by their bytes in memory.
std::strong_ordering CompareWideTexts(std::u16string_view a, std::u16string_view b) {
    if (a.size() != b.size()) return b.size() <=> a.size();
    return std::memcmp(a.data(), b.data(), a.size() * sizeof(char16_t)) <=> 0;
}

// The larger number is first, then narrow texts, then wide ones.
std::strong_ordering CompareParameter(const char* name, const Common::Error& a,
                                      const Common::Error& b) {
    const char16_t* wide_a = a.GetWideParameter(name);
    const char16_t* wide_b = b.GetWideParameter(name);
    if (wide_a && wide_b) return CompareWideTexts(wide_a, wide_b);
    if (wide_a || wide_b) return !!wide_a <=> !!wide_b;

    const char* text_a = a.GetAnsiParameter(name);
    const char* text_b = b.GetAnsiParameter(name);
    if (text_a && text_b) return std::strcmp(text_a, text_b) <=> 0;
    if (text_a || text_b) return !!text_a <=> !!text_b;

    return static_cast<int64_t>(b.GetNumberParameter(name)) <=>
           static_cast<int64_t>(a.GetNumberParameter(name));
}

std::strong_ordering CompareParameters(const Common::Error& a, const Common::Error& b) {
    const char* names_a = a.GetParameterNames();
    const char* names_b = b.GetParameterNames();
    if (!names_a || !names_b) return !!names_a <=> !!names_b;

    while (true) {
        const char* end_a = std::strchr(names_a, ',');
        const char* end_b = std::strchr(names_b, ',');
        if (!end_a || !end_b) return !!end_a <=> !!end_b;

        const std::string name(names_a, end_a);
        auto order = name <=> std::string_view(names_b, end_b);
        if (order == 0) order = CompareParameter(name.c_str(), a, b);
        if (order != 0) return order;
        names_a = end_a + 1;
        names_b = end_b + 1;
    }
}

}  // namespace

// Peers send chains of any length, so this must not recurse.
std::strong_ordering CompareErrors(const Common::Error& a, const Common::Error& b) {
    std::vector<std::pair<Common::Error, Common::Error>> levels;
    for (auto level = std::pair(a, b);;
         level = {level.first.GetReason(), level.second.GetReason()}) {
        const auto order = level.first.GetCode() <=> level.second.GetCode();
        if (order != 0) return order;
        if (level.first.GetCode() == 0) break;
        levels.push_back(level);
    }
    for (auto level = levels.rbegin(); level != levels.rend(); ++level)
        if (const auto order = CompareParameters(level->first, level->second); order != 0)
            return order;
    return std::strong_ordering::equal;
}

}  // namespace Por::Util
