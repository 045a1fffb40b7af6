#include "backup/tape_names.h"

#include <gtest/gtest.h>

#include <ctime>

#include "backup/messages.h"
#include "core/common/error.h"
#include "support/thrown_error.h"

namespace Backup::Utils {
namespace {

using Common::String;

String Format(const String& pattern) {
    return FormatTapeSetName(pattern, {u"web[Date]1", u"machine", u"full"});
}

TEST(TapeSetName, ReplacesVariablesAndDates) {
    EXPECT_EQ(Format(u""), u"");
    EXPECT_EQ(Format(u"plain % text"), u"plain % text");
    EXPECT_EQ(Format(u"[Resource Name]-[Resource Type]-[Backup Type]"), u"web[Date]1-machine-full");
    EXPECT_EQ(Format(u"[%300d]"), u"") << "more than 255 bytes";

    const auto now = [](const char* format) {
        const std::time_t time = std::time(nullptr);
        char text[256];
        std::strftime(text, sizeof text, format, std::localtime(&time));
        return Common::Utf16FromUtf8(text);
    };
    const struct {
        String pattern;
        const char* format;
    } cases[] = {
        {u"[Day]/[Month Num]/[Year]", "%d/%m/%Y"},
        {u"[Weekday] [Weekday Num] [Week] [Month]", "%A %w %W %B"},
        {u"[Date] [Date] [%H:%M]", "%Y-%m-%d %Y-%m-%d %H:%M"},
    };
    for (const auto& c : cases) {
        String before, name;
        do {  // again when the minute has changed in between
            before = now(c.format);
            name = Format(c.pattern);
        } while (before != now(c.format));
        EXPECT_EQ(name, before);
    }
}

TEST(TapeSetName, RefusesMalformedPatterns) {
    const struct {
        String pattern, text;
    } cases[] = {
        {u"a]b", u"There is no opening bracket '[' in ']b'."},
        {u"x[a[b]", u"There is no closing bracket ']' in '[a[b]'."},
        {u"[Date] [Year", u"There is no closing bracket ']' in '[Year'."},
        {u"[day] [", u"The tape set name contains unknown variable '[day]'."},
        {u"[%Y\u00E4]", u"The tape set name contains unknown variable '[%Y\u00E4]'."},
        {u"[]", u"The tape set name contains unknown variable '[]'."},
    };
    for (const auto& c : cases) {
        const Common::Error error = ThrownError([&] { Format(c.pattern); });
        EXPECT_EQ(error.GetCode(), 0x430099u);
        EXPECT_EQ(error.GetMessage(), c.text);
    }
}

TEST(TapeLocation, IsTakenApart) {
    const String id(36, u'a'), other_id(36, u'b');
    const struct {
        String query;
        TapeLocationParts parts;
    } cases[] = {
        {u"srv", {u"SRV", u"", u"", u"", u""}},
        {u"srv\\lib", {u"srv", u"\\lib", u"", u"ID", u""}},
        {u"srv\\lib\\" + id, {u"srv", u"\\lib\\", id, u"ID", u""}},
        {u"srv\\lib\\" + id + u"\\" + other_id, {u"srv", u"\\lib\\", id, u"ID", other_id}},
        {u"srv\\" + id, {u"srv", u"", id, u"ID", u""}},
    };
    for (const auto& c : cases) {
        const auto parts = SplitTapeLocation(Common::Uri(u"tape:/?" + c.query + u"#id"));
        EXPECT_EQ(parts.Head, c.parts.Head);
        EXPECT_EQ(parts.Path, c.parts.Path);
        EXPECT_EQ(parts.FirstId, c.parts.FirstId);
        EXPECT_EQ(parts.Fragment, c.parts.Fragment);
        EXPECT_EQ(parts.SecondId, c.parts.SecondId);
    }
}

}  // namespace
}  // namespace Backup::Utils
