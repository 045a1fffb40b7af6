#include "core/text/strict_utf8.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace {

TEST(Utf8, IsRefusedWhereItIsIllFormed) {
    EXPECT_EQ(Common::ConvertFromUtf8("\xC3\xA9"), u"\u00E9");
    EXPECT_EQ(VizOdiziv::ConvertFromUtf8("\xED\xA0\x80"), Common::String(1, 0xD800));
    for (const char* text : {"a\xC0\x80", "\xED\xA0", "\xF4\x90\x80\x80", "\x80", "\xF8"}) {
        EXPECT_EQ(ThrownError([&] { Common::ConvertFromUtf8(text); }).GetCode(), 0xE60004u);
        EXPECT_EQ(ThrownError([&] { VizOdiziv::ConvertFromUtf8(text); }).GetCode(), 0x15D0010u);
    }
}

}  // namespace
