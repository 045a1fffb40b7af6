#include "core/resources/language.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cstdio>
#include <fstream>

namespace Common {
namespace {

TEST(Language, FollowsTheLocale) {
    const std::string file = testing::TempDir() + "language_test_locale";
    const char* variable = getenv("LANG");
    const std::string saved = variable ? variable : "";
    const struct {
        const char* file_content;  // no file without one
        const char* variable;
        std::vector<std::string> languages;
    } cases[] = {
        {"LANG=de_DE.UTF-8\nSUPPORTED=fr\n", "es_ES", {"de"}},
        {"LANG=\"pt_BR.UTF-8\"\n", "es_ES", {"pt_BR", "pt"}},
        {"LANG='de_DE'\n", "es_ES", {"de"}},
        {"LANG=e", "es_ES.UTF-8", {"es", "es_ES"}},
        {nullptr, "es_MX", {"es_MX"}},
        {nullptr, "pt_BR.UTF-8", {"pt_BR", "pt"}},
        {nullptr, "zh_CN", {"zh"}},
        {nullptr, "zh_HK.Big5", {"zh_TW", "zh"}},
        {nullptr, "en_UK.UTF-8", {"en_GB"}},
        {nullptr, "C", {"en"}},
        {nullptr, nullptr, {"en"}},
    };
    for (const auto& c : cases) {
        if (c.file_content) std::ofstream(file) << c.file_content;
        c.variable ? setenv("LANG", c.variable, 1) : unsetenv("LANG");
        EXPECT_EQ(GetSystemLanguages(file.c_str()), c.languages) << c.languages.front();
        std::remove(file.c_str());
    }
    variable ? setenv("LANG", saved.c_str(), 1) : unsetenv("LANG");
}

int g_calls = 0;

void CountCall() {
    ++g_calls;
    LanguageManager::Instance().SubscribeLanguageChange(CountCall);
}

TEST(Language, CallsASubscriberOnce) {
    LanguageManager& manager = LanguageManager::Instance();
    manager.SubscribeLanguageChange(CountCall);
    manager.SubscribeLanguageChange(CountCall);
    EXPECT_EQ(g_calls, 1);
    manager.UnsubscribeLanguageChange(CountCall);
    manager.SubscribeLanguageChange(CountCall);
    EXPECT_EQ(g_calls, 2);
    manager.UnsubscribeLanguageChange(CountCall);
}

}  // namespace
}  // namespace Common
