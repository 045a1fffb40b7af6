/*
 * Reports failed checks as the environment asks. The first report reads the settings, which then
 * hold for the whole process. SafeAssertFailed sends the message and then the call stack through
 * Report, to the log and the handler, and only afterwards stops in a debugger or aborts, so that
 * the report is out before the process ends.
 */
#include "core/common/safe_assert.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <new>
#include <sstream>
#include <string>
#include <string_view>

#include "core/common/stack_trace.h"

namespace Common {
namespace {

// kOff has all bits set, so it must be compared as a whole before single actions are tested.
constexpr uint64_t kBreak = 0x1, kDebug = 0x2, kLog = 0x4, kEvent = 0x8, kMessageBox = 0x10,
                   kAbort = 0x20, kStack = 0x40, kOff = ~uint64_t{0};

struct Settings {
    uint64_t actions = kDebug | kLog | kEvent | kStack;
    FILE* log = stderr;
};

SafeAssertHandler* g_handler = nullptr;

uint64_t ParseActions(const std::string& value) {
    char* end;
    const uint64_t number = std::strtoull(value.c_str(), &end, 16);
    // "44" is read as 0x44, log and stack, and so is "log stack" by the words below. A value of
    // zero or with other characters after the digits is treated as words.
    if (number != 0 && *end == '\0') return number;

    const std::map<std::string_view, uint64_t> known = {
        {"break", kBreak},       {"debug", kDebug}, {"log", kLog},    {"event", kEvent},
        {"msgbox", kMessageBox}, {"abort", kAbort}, {"stack", kStack}};
    uint64_t actions = 0;
    std::istringstream words(value.substr(0, 127));
    for (std::string word; words >> word;) {
        const auto action = known.find(word);
        if (action == known.end()) return kOff;
        actions |= action->second;
    }
    return actions;
}

FILE* OpenLog() {
    const char* const variable = std::getenv("QUORVAN_SAFE_ASSERT_LOGFILE");
    const std::string_view name = variable ? variable : "stderr";
    if (name == "stderr") return stderr;
    if (name == "stdout") return stdout;
    // `variable` can't be null here, since a missing one has become "stderr" above. A file that
    // can't be opened gives the standard error too.
    FILE* const file = std::fopen(variable, "ae");
    return file ? file : stderr;
}

Settings ReadSettings() {
    const char* const value = std::getenv("QUORVAN_SAFE_ASSERT");
    if (!value || !*value) return {};
    const uint64_t actions = ParseActions(value);
    // The log file is opened, and so created, only when the log action is chosen.
    if (actions == kOff || !(actions & kLog)) return {actions};
    return {actions, OpenLog()};
}

void Report(const Settings& settings, const char* text) {
    if (settings.actions & kLog) {
        std::fprintf(settings.log, "%s\n", text);
        std::fflush(settings.log);  // the process may be about to abort
    }
    if (settings.actions & kEvent && g_handler) g_handler(5, 0, 27, text);
}

bool IsDebuggerAttached() {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;)
        if (word == "TracerPid:") return status >> word && word != "0";
    return false;
}

}  // namespace

int SafeAssertFailed(const char* expression, const char* file, int line) {
    static const Settings settings = ReadSettings();
    if (settings.actions == kOff) return 0;

    char text[540];
    // A longer message is cut to 539 characters.
    std::snprintf(text, sizeof text, "Assertion failed: %s, file %s, line %d", expression, file,
                  line);
    try {
        Report(settings, text);
        if (settings.actions & kStack) {
            std::string stack;
            const std::vector<std::string> frames = DumpStackTrace();
            for (size_t i = 2; i < frames.size(); ++i)  // without the dump and this function
                stack += (i == 2 ? "" : "\n") + frames[i];
            Report(settings, stack.c_str());
        }
    } catch (const std::bad_alloc&) {
        // Destructors report too: without memory the report ends here.
    }

    // SIGTRAP would by default end a process that has no debugger, hence the test. After a stop
    // the function returns, so abort is not reached even when it is chosen too.
    if (settings.actions & (kBreak | kMessageBox) && IsDebuggerAttached()) {
        std::raise(SIGTRAP);
        return 0;
    }
    if (settings.actions & kAbort) std::abort();
    return 1;
}

void SetSafeAssertHandler(SafeAssertHandler* handler) { g_handler = handler; }

}  // namespace Common
