/*
 * Brings texts and errors to the agent's tracer in two ways. TraceError and TraceText go there
 * directly, while the TraceCommon functions and TraceTextMessage pass through the registered
 * logics, of which Bind leads to the same tracer. On both ways TraceLimit is asked just before the
 * write, so events that the threshold holds back don't use up a source's allowance.
 */
#include "core/common/tracing.h"

#include <atomic>
#include <set>

#include "core/common/error_text.h"
#include "core/common/safe_assert.h"
#include "core/common/trace_limit.h"

namespace Common {
namespace {

// Atomic, because threads compare with it while another may set it.
std::atomic<int32_t> g_threshold = 2;

std::set<TraceLogic*>& Logics() {
    static auto& logics = *new std::set<TraceLogic*>;  // threads trace until the very end
    return logics;
}

template <class Event>
void Trace(int32_t level, const Event& event) {
    // The set is walked without a lock, so a change to it during the walk could break the
    // iterator. With the threshold 2, an event of level 1 reaches just the logics that ignore the
    // threshold.
    for (TraceLogic* logic : Logics())
        if (logic->IgnoresThreshold() || g_threshold <= level) event(*logic);
}

// Failed assertions go the same way.
[[maybe_unused]] const bool g_traces_assertions = [] {
    // Installed during static initialization, without a call from elsewhere. An assertion that
    // fails while no logic is registered is written nowhere.
    SetSafeAssertHandler([](int32_t level, uint16_t id1, uint16_t id2, const char* text) {
        TraceTextMessage(level, id1, id2, text);
    });
    return true;
}();

// The one way of a text into the agent's log.
void WriteTextToAgent(int32_t level, uint32_t id1, uint32_t id2, const String& text) {
    // Asked first, so that a refused entry costs no work on its text. The text is shortened before
    // it is indented, and the identifiers keep their low 16 bits: 0x10005 becomes 5.
    if (TraceLimit::Admits(level))
        Logging_GetTracer()->WriteText(nullptr, level, static_cast<uint16_t>(id1),
                                       static_cast<uint16_t>(id2),
                                       Indent(TraceLimit::Shorten(text)).c_str());
}

}  // namespace

bool TraceError(int32_t level, const Error& error) {
    if (!error) return false;
    // Must come before Admits, which counts by level: a level 0 becomes 4 and so falls under the
    // limit of 20 instead of 500.
    if (level < 1 || level > 5) level = 4;
    if (TraceLimit::Admits(level)) Logging_GetTracer()->WriteError(nullptr, level, error);
    return true;
}

void TraceText(int32_t level, const String& text) { WriteTextToAgent(level, 0, 0, text); }

void RegisterTraceLogic(TraceLogic& logic) { Logics().insert(&logic); }

void UnregisterTraceLogic(TraceLogic& logic) { Logics().erase(&logic); }

void SetTraceLevelThreshold(int32_t level) { g_threshold = level; }

int32_t GetTraceLevelThreshold() { return g_threshold; }

void TraceCommonMessage(int32_t level, uint32_t id1, uint32_t id2, const String& text) {
    Trace(level, [&](TraceLogic& logic) { logic.WriteText(level, id1, id2, text); });
}

void TraceTextMessage(int32_t level, uint32_t id1, uint32_t id2, const char* text) {
    TraceCommonMessage(level, id1, id2, AsciiToWide(text));
}

void TraceCommonError(int32_t level, const Error& error) {
    Trace(level, [&](TraceLogic& logic) { logic.WriteError(level, error); });
}

}  // namespace Common

namespace Logging {
namespace {

Bind* g_bound = nullptr;

}  // namespace

Bind::Bind() {
    if (g_bound) return;
    g_bound = this;
    Common::RegisterTraceLogic(*this);
}

Bind::~Bind() {
    // The end of a Bind that never registered leaves the registered one in place. When that one
    // ends, no other existing Bind takes over.
    if (g_bound != this) return;
    g_bound = nullptr;
    Common::UnregisterTraceLogic(*this);
}

void Bind::WriteText(int32_t level, uint32_t id1, uint32_t id2, const Common::String& text) {
    Common::WriteTextToAgent(level, id1, id2, text);
}

void Bind::WriteError(int32_t level, const Common::Error& error) {
    if (Common::TraceLimit::Admits(level)) Logging_GetTracer()->WriteError(nullptr, level, error);
}

}  // namespace Logging
