#pragma once

#include <cstdint>
#include <string>

#include "core/text/utf16.h"

namespace Common {

// Keeps outsiders from filling the agent's log. While it lives, all that its thread traces with
// core/common/tracing.h counts as the source's, which may write so much a minute; of the rest the
// log tells only how much it was, and of a long text only its beginning.
class TraceLimit {
public:
    explicit TraceLimit(const std::string& source);  // which outlives it
    ~TraceLimit() { source_ = nullptr; }
    TraceLimit(const TraceLimit&) = delete;
    TraceLimit& operator=(const TraceLimit&) = delete;

    static void StartMinute();  // for all sources, by whoever makes such objects

    static bool Admits(int32_t level);  // whether this thread may write one more entry
    static String Shorten(const String& text);

private:
    static thread_local const std::string* source_;
};

}  // namespace Common
