#pragma once

#include <cstdint>

#include "agent/tracer.h"
#include "core/common/error.h"
#include "core/common/exception.h"

// Writes to the agent's log, on any thread. The levels are those of agent/tracer.h.
namespace Common {

// Writes an error; a level that does not exist counts as 4. False for success, which is not
// written.
bool TraceError(int32_t level, const Error& error);

inline void TraceErrorAtLevel1(const Error& error) { TraceError(1, error); }
inline void TraceErrorAtLevel2(const Error& error) { TraceError(2, error); }
inline void TraceErrorAtLevel3(const Error& error) { TraceError(3, error); }
inline void TraceErrorAtLevel4(const Error& error) { TraceError(4, error); }

// Makes a call whose failure concerns nobody but the log.
template <class Call>
void TraceExceptionOf(const Call& call, int32_t level = 1) {
    try {
        call();
    } catch (...) {
        TraceError(level, ConvertAnyExceptionToError());
    }
}

void TraceText(int32_t level, const String& text);

// The values take the places "{0}", "{1}" and so on in the text.
template <class... Values>
void TraceTextAtLevel1(const String& text, const Values&... values) {
    TraceText(1, Format(text, values...));
}
template <class... Values>
void TraceTextAtLevel2(const String& text, const Values&... values) {
    TraceText(2, Format(text, values...));
}
template <class... Values>
void TraceTextAtLevel4(const String& text, const Values&... values) {
    TraceText(4, Format(text, values...));
}

// ---- Events that go to whoever has registered: in the module, the agent's log ----

// Receives the events from the threshold on, or all. Two identifiers tell the kind of a text.
class TraceLogic {
public:
    virtual ~TraceLogic() = default;
    virtual void WriteText(int32_t level, uint32_t id1, uint32_t id2, const String& text) = 0;
    virtual void WriteError(int32_t level, const Error& error) = 0;
    virtual bool IgnoresThreshold() const { return false; }
};

// Not while other threads trace: at the start of the process and at its end.
void RegisterTraceLogic(TraceLogic& logic);
void UnregisterTraceLogic(TraceLogic& logic);

// For logics that ask for it. Logging::Bind hands all to the agent, which picks what it logs.
void SetTraceLevelThreshold(int32_t level);  // 2 at the start
int32_t GetTraceLevelThreshold();

void TraceCommonMessage(int32_t level, uint32_t id1, uint32_t id2, const String& text);
void TraceTextMessage(int32_t level, uint32_t id1, uint32_t id2, const char* text);  // plain ASCII
void TraceCommonError(int32_t level, const Error& error);

}  // namespace Common

namespace Logging {

// While it lives, the agent's log receives those events too, whatever the threshold. Of several
// only the first registers, so that each event is written once.
class Bind final : public Common::TraceLogic {
public:
    Bind();
    ~Bind() override;

    void WriteText(int32_t level, uint32_t id1, uint32_t id2, const Common::String& text) override;
    void WriteError(int32_t level, const Common::Error& error) override;
    bool IgnoresThreshold() const override { return true; }
};

}  // namespace Logging
