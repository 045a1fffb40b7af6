#include "core/resources/language.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string_view>

namespace Common {
namespace {

std::string ReadLocale(const char* file) {
    char text[32];
    std::ifstream in(file);
    in.seekg(std::string_view("LANG=").size());
    if (in.peek() == '"' || in.peek() == '\'') in.ignore();
    in.read(text, sizeof text);
    if (in.gcount() >= 2) return std::string(text, in.gcount());
    const char* variable = std::getenv("LANG");
    return variable ? variable : "";
}

std::string GetLanguage(std::string_view locale) {
    constexpr std::pair<std::string_view, const char*> kRegions[] = {
        {"zh_TW", "zh_TW"}, {"zh_HK", "zh_TW"}, {"zh_MO", "zh_TW"}, {"zh_Hant", "zh_TW"},
        {"en_UK", "en_GB"}, {"es_MX", "es_MX"}, {"pt_BR", "pt_BR"}, {"en_GB", "en_GB"},
    };
    for (const auto& [start, language] : kRegions)
        if (locale.starts_with(start)) return language;
    return std::string(locale.substr(0, 2));
}

}  // namespace

std::vector<std::string> GetSystemLanguages(const char* locale_file) {
    const std::string language = GetLanguage(ReadLocale(locale_file));
    if (language.size() < 2) return {"en"};
    if (language == "zh_TW") return {language, "zh"};
    if (language == "es") return {language, "es_ES"};
    if (language == "pt_BR") return {language, "pt"};
    return {language};
}

LanguageManager& LanguageManager::Instance() {
    static auto& manager = *new LanguageManager;  // texts are asked for until the very end
    return manager;
}

void LanguageManager::SubscribeLanguageChange(Callback callback) {
    const MutexGuard guard(mutex_);
    if (std::ranges::find(subscribers_, callback) != subscribers_.end()) return;
    subscribers_.push_back(callback);
    callback();
}

void LanguageManager::UnsubscribeLanguageChange(Callback callback) {
    const MutexGuard guard(mutex_);
    std::erase(subscribers_, callback);
}

}  // namespace Common
