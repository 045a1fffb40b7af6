#include "core/common/trace_limit.h"

#include <map>
#include <mutex>
#include <utility>

#include "core/common/tracing.h"

namespace Common {
namespace {

// How many entries of this minute there were, by level and source.
struct Counts {
    std::mutex mutex;
    std::map<std::pair<int32_t, std::string>, size_t> entries;
};

Counts& GetCounts() {
    static auto& counts = *new Counts;  // threads trace until the very end
    return counts;
}

// A usual request has many texts, but no errors.
size_t GetLimit(int32_t level) { return level < 3 ? 500 : 20; }

constexpr size_t kLongestText = 8192;

}  // namespace

thread_local const std::string* TraceLimit::source_ = nullptr;

TraceLimit::TraceLimit(const std::string& source) { source_ = &source; }

bool TraceLimit::Admits(int32_t level) {
    if (!source_) return true;
    const std::lock_guard lock(GetCounts().mutex);
    return ++GetCounts().entries[{level, *source_}] <= GetLimit(level);
}

String TraceLimit::Shorten(const String& text) {
    return source_ ? text.substr(0, kLongestText) : text;
}

void TraceLimit::StartMinute() {
    std::unique_lock lock(GetCounts().mutex);
    const auto entries = std::exchange(GetCounts().entries, {});
    lock.unlock();
    for (const auto& [key, count] : entries)
        if (const auto& [level, source] = key; count > GetLimit(level))
            TraceText(level,
                      Format(u"{0} more entries for '{1}'", count - GetLimit(level), source));
}

}  // namespace Common
