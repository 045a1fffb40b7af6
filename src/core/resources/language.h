#pragma once

#include <string>
#include <vector>

#include "core/threads/mutex.h"

namespace Common {

// The languages of a locale, the preferred one first: "pt_BR" and "pt" for "pt_BR.UTF-8". The
// locale is the value in the first line of the file ("LANG=de_DE", perhaps in quotes), or else that
// of the environment variable LANG. Without either they are "en" alone.
std::vector<std::string> GetSystemLanguages(const char* locale_file = "/etc/i18n");

// The languages of the user interface, as the system has them when they are first asked for.
class LanguageManager {
public:
    using Callback = void (*)();

    static LanguageManager& Instance();

    const std::vector<std::string>& GetLanguages() const { return languages_; }

    // Calls the callback now, unless it is subscribed already, and keeps other threads that
    // subscribe waiting meanwhile. That is its only call: the languages never change.
    void SubscribeLanguageChange(Callback callback);
    void UnsubscribeLanguageChange(Callback callback);

private:
    const std::vector<std::string> languages_ = GetSystemLanguages();
    Mutex mutex_;  // re-entrant: a callback may subscribe others
    std::vector<Callback> subscribers_;
};

}  // namespace Common
