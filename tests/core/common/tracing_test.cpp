/*
 * Checks where traces go and how they are written, filtered and limited. AgentLog takes the place
 * of the agent's log and Recorder that of a registered trace logic; each connects itself in its
 * constructor, disconnects in its destructor and collects entries as Lines. Since these
 * connections are shared by the process, the objects must live just as long as a test needs them.
 */
#include "core/common/tracing.h"

#include <gmock/gmock.h>

#include "core/common/safe_assert.h"
#include "core/common/trace_limit.h"

namespace Common {
namespace {

using testing::ElementsAre;

// Writes down what reaches the agent's log, or a trace logic, as "level/id1/id2 text".
struct Lines : std::vector<std::string> {
    void Add(int32_t level, uint32_t id1, uint32_t id2, const String& text) {
        push_back(FormatNarrow("{0}/{1}/{2} {3}", level, id1, id2, text));
    }
};

class AgentLog final : public Logging::Tracer {
public:
    AgentLog() { Logging_SetTracer(this); }
    ~AgentLog() override { Logging_SetTracer(nullptr); }

    void WriteText(void*, int32_t level, uint16_t id1, uint16_t id2,
                   const char16_t* text) override {
        lines.Add(level, id1, id2, text);
    }
    void WriteError(void*, int32_t level, const Error& error) override {
        lines.Add(level, 0, 0, u"error " + ToUtf16String(error.GetCode()));
    }

    Lines lines;
};

class Recorder final : public TraceLogic {
public:
    Recorder() { RegisterTraceLogic(*this); }
    ~Recorder() override { UnregisterTraceLogic(*this); }

    void WriteText(int32_t level, uint32_t id1, uint32_t id2, const String& text) override {
        lines.Add(level, id1, id2, text);
    }
    void WriteError(int32_t level, const Error& error) override {
        lines.Add(level, 0, 0, u"error " + ToUtf16String(error.GetCode()));
    }

    Lines lines;
};

TEST(Tracing, WritesTextsAndErrorsToTheAgentsLog) {
    AgentLog log;
    TraceTextAtLevel1(u"{0} of {1}", 5, "archive");
    // Without arguments the text is not formatted, so its braces stay.
    TraceTextAtLevel2(u"{0} stays");
    // What follows the line break comes out behind "| ", so it can't be taken for an entry of its
    // own.
    TraceTextAtLevel4(u"failed on '{0}'", "x\nerror: all is lost");
    TraceErrorAtLevel3(Error(7));
    EXPECT_THAT(log.lines,
                ElementsAre("1/0/0 5 of archive", "2/0/0 {0} stays",
                            "4/0/0 failed on 'x\n| error: all is lost'", "3/0/0 error 7"));

    log.lines.clear();
    // Levels outside 1 to 5 are written as 4, here -1, 0 and 6.
    for (int32_t level : {-1, 0, 1, 5, 6}) EXPECT_TRUE(TraceError(level, Error(7)));
    // An Error without a code is no error: the call returns false and writes nothing.
    EXPECT_FALSE(TraceError(1, Error()));
    EXPECT_THAT(log.lines, ElementsAre("4/0/0 error 7", "4/0/0 error 7", "1/0/0 error 7",
                                       "5/0/0 error 7", "4/0/0 error 7"));
}

TEST(Tracing, HandsEventsToRegisteredLogicsFromTheThresholdOn) {
    AgentLog log;
    TraceCommonMessage(5, 0, 0, u"nobody is registered");
    {
        // While a Bind lives, these events reach the agent's log too, and a second one doesn't
        // double them.
        const Logging::Bind bind, second;
        Recorder recorder;
        TraceCommonMessage(1, 3, 0x30002, u"debug");
        TraceTextMessage(2, 3, 0x30002, "information");
        // A threshold of 6 keeps the error from the recorder but not from the log. The 2 put back
        // is the value from before, as level 1 was held back above and level 2 was not.
        SetTraceLevelThreshold(6);
        TraceCommonError(4, Error(7));
        SetTraceLevelThreshold(2);
        EXPECT_THAT(recorder.lines, ElementsAre("2/3/196610 information"));
    }
    TraceCommonMessage(5, 0, 0, u"nobody is registered any more");
    // Of 0x30002, which the recorder shows as 196610, the log keeps the low 16 bits, 2.
    EXPECT_THAT(log.lines, ElementsAre("1/3/2 debug", "2/3/2 information", "4/0/0 error 7"))
        << "the agent's log has no threshold, and 16 bits for each identifier";
}

TEST(Tracing, TakesFailedAssertions) {
    Recorder recorder;
    SAFE_ASSERT(1 > 2);
    ASSERT_FALSE(recorder.lines.empty());
    // The first entry is enough, since an assertion may write more, such as its stack.
    EXPECT_THAT(recorder.lines[0], testing::StartsWith("5/0/27 Assertion failed: 1 > 2"));
}

TEST(Tracing, CountsWhatOneSourceWritesTooOften) {
    AgentLog log;
    const std::string noisy = "/101", other = "/102";
    // Each call makes a new TraceLimit, so the count must belong to the name of the source and
    // outlive the object.
    const auto fail = [](const std::string& source, int times) {
        const TraceLimit limit(source);
        for (int i = 0; i < times; ++i) TraceErrorAtLevel4(Error(7));
    };
    fail(noisy, 1000);
    // Of 1000 entries 20 are written. One from the other source and one outside any limit then
    // make 22.
    EXPECT_EQ(log.lines.size(), 20u);
    fail(other, 1);
    TraceErrorAtLevel4(Error(7));
    EXPECT_EQ(log.lines.size(), 22u);

    log.lines.clear();
    // A new minute lets the source write again, and its first entry is preceded by the number left
    // out: 1000 - 20 = 980.
    TraceLimit::StartMinute();
    fail(noisy, 1);
    EXPECT_THAT(log.lines, ElementsAre("4/0/0 980 more entries for '/101'", "4/0/0 error 7"));

    const Logging::Bind bind;
    const TraceLimit limit(noisy);
    for (int i = 0; i < 1000; ++i) {
        TraceCommonError(4, Error(7));
        TraceCommonMessage(3, 0, 0, u"a text");
    }
    // The two lines above, 19 more errors up to the limit of 20, and 20 texts, which are counted
    // apart from errors.
    EXPECT_EQ(log.lines.size(), 41u);
    // A text of 1,048,576 characters must not reach the log at full length.
    TraceTextAtLevel1(String(1 << 20, u'x'));
    EXPECT_LT(log.lines.back().size(), 10'000u);
}

}  // namespace
}  // namespace Common
