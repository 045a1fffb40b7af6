/*
 * Prints trace events to the standard error: texts and errors both become one string and go
 * through the same line writer.
 */
#include "console_tracer.h"

#include <cstdio>
#include <ctime>

#include "core/common/error_text.h"
#include "core/text/format.h"

namespace {

void WriteLine(int32_t level, const std::string& text) {
    static const char* const names[] = {"debug", "information", "warning", "error", "critical"};
    // Levels count from 1, so 2 is "information"; 0 or 6 gives "unknown" and not a read outside
    // the array.
    const char* const name = level >= 1 && level <= 5 ? names[level - 1] : "unknown";

    const std::time_t now = std::time(nullptr);
    std::tm local;
    char time[32];
    std::strftime(time, sizeof time, "%F %T", localtime_r(&now, &local));
    std::fprintf(stderr, "%s  %-11s  %s\n", time, name, text.c_str());
}

}  // namespace

void ConsoleTracer::WriteText(void*, int32_t level, uint16_t, uint16_t, const char16_t* text) {
    WriteLine(level, Common::ToString(text));
}

void ConsoleTracer::WriteError(void*, int32_t level, const Common::Error& error) {
    WriteLine(level, Common::ToString(Common::ErrorToText(error)));
}
