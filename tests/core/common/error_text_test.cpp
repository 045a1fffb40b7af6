#include "core/common/error_text.h"

#include <gtest/gtest.h>

#include <sstream>

namespace Common {
namespace {

TEST(ErrorText, TellsEveryRecordWithItsPlaceAndParameters) {
    const Here here("some/file.cpp", "Function", 7);
    const Error error = Error(ErrorCode(0xAB, here), "two\nlines")
                            .With("path", "/\xC3\xA9")
                            .With("wide", u"a\nb")
                            .With("size\nforged", 255)
                            .AddReason(Error(ErrorCode(2, here)));
    const std::string id = (std::ostringstream() << std::hex << error.GetLocation().id).str();
    const std::string place =
        "\n| line: 0x" + id + "\n| file: some/file.cpp:7\n| function: Function";
    const std::string module = "\n| $module: hostdeck_agent_lxa64_28500";
    const std::string outermost = "Error 0xab: two\n| lines" + place +
                                  "\n| path: /\xC3\xA9\n| wide: a\n| b\n| size\n| forged: 0xff" +
                                  module;
    const std::string reason = "\n|\n| error 0x2" + place + module;

    EXPECT_EQ(Utf8FromUtf16(Format(u"{0}", error)), outermost + reason);
    EXPECT_EQ(ErrorToText({}), u"Success");
}

TEST(ErrorText, LeavesNothingInATextThatATerminalWouldObey) {
    const std::pair<String, String> cases[] = {
        {u"a\tb\nc\r\nd", u"a\tb\n| c\r\n| d"},
        {u"error\rfine\r\r\n\r", u"error?fine?\r\n| ?"},
        {String(u"\0\b\x1B[2J\x1F \x7F\x80\x9B", 11), u"???[2J? ???"},
        {u"~\u00A0\u00C0\u011B\u0434\u65E5\U0001F600",
         u"~\u00A0\u00C0\u011B\u0434\u65E5\U0001F600"},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(Indent(text), shown) << Utf8FromUtf16(shown);
}

}  // namespace
}  // namespace Common
