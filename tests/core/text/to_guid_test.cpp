#include "core/text/to_guid.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace Common {
namespace {

TEST(ToGuid, TakesAGuidAndNothingElse) {
    const std::string text = "01234567-89AB-CDEF-0123-456789ABCDEF";
    EXPECT_EQ(ToGuid(text).ToString(), text);
    EXPECT_EQ(ToGuid(u"01234567-89ab-cdef-0123-456789abcdef").ToString(), text);

    for (const std::string& bad : {
             std::string(),
             '{' + text + '}',
             text + ' ',
             ' ' + text,
             text.substr(1),
             std::string("01234567 89AB CDEF 0123 456789ABCDEF"),
             std::string("01234567-89AB-CDEF-0123-456789ABCDEG"),
             std::string("0x234567-89AB-CDEF-0123-456789ABCDEF"),
         }) {
        const Error error = ThrownError([&] { ToGuid(bad); });
        EXPECT_EQ(error.GetCode(), 0xE60005u) << bad;
        EXPECT_EQ(error.GetMessage(),
                  u"Failed to convert string '" + AsciiToWide(bad.c_str()) + u"' to GUID.");
    }
}

TEST(IsGuidText, TakesBracesAndSpaces) {
    const std::string text = "01234567 89AB-cdef-0123-456789ABCDEF";
    EXPECT_TRUE(IsGuidText(text.c_str()));
    EXPECT_TRUE(IsGuidText(('{' + text + '}').c_str()));
    for (const std::string& bad : {std::string(), std::string("{"), '{' + text, text + '}',
                                   text + '0', text.substr(1), "G" + text.substr(1)})
        EXPECT_FALSE(IsGuidText(bad.c_str())) << bad;
}

}  // namespace
}  // namespace Common
