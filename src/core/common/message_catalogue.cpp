#include "core/common/message_catalogue.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/resources/language.h"
#include "core/resources/module_resources.h"

namespace Common {
namespace {

// The bytes of "hostdeck_agent.msg", as tools/compile_messages.py lays them out. They stay for
// good: errors point to their texts, also while the process exits.
std::atomic<const std::string*> g_catalogue;

uint32_t ReadNumber(const std::string& catalogue, size_t offset) {
    uint32_t number;
    std::memcpy(&number, catalogue.data() + offset, sizeof number);
    return number;
}

void LoadMessageCatalogue() {
    constexpr uint32_t kFormat = 2648;
    auto* catalogue = new std::string(LoadModuleResource("hostdeck_agent.msg"));
    if (catalogue->size() < 8 || ReadNumber(*catalogue, 0) != catalogue->size() ||
        ReadNumber(*catalogue, 4) != kFormat) {
        std::fputs("The message catalogue hostdeck_agent.msg is missing or damaged.\n", stderr);
        std::abort();
    }
    g_catalogue = catalogue;
}

// Loading asks for texts itself, of errors on its way. So the loader is a subscriber, which is
// called once: its own thread goes on without a text, and others wait.
const std::string* GetCatalogue() {
    if (!g_catalogue) {
        const int saved = errno;
        LanguageManager::Instance().SubscribeLanguageChange(LoadMessageCatalogue);
        errno = saved;
    }
    return g_catalogue;
}

}  // namespace

const char16_t* GetMessageText(MessageId id) {
    const std::string* catalogue = GetCatalogue();
    if (!catalogue) return nullptr;
    const auto entry = static_cast<uint32_t>(id);
    return reinterpret_cast<const char16_t*>(catalogue->data() + entry +
                                             ReadNumber(*catalogue, entry));
}

bool IsCatalogueText(const void* text) {
    const std::string* catalogue = g_catalogue;
    return catalogue && text >= catalogue->data() && text < catalogue->data() + catalogue->size();
}

}  // namespace Common
