#include "core/text/tokens.h"

#include <gtest/gtest.h>

#include <iterator>
#include <vector>

#include "support/thrown_error.h"

namespace Core {
namespace {

using Common::String;

// Writes down its calls: texts in quotes, tokens in brackets.
class Recorder final : public TokenAnalyzer {
public:
    void OnBegin() override { calls += u'<'; }
    void OnToken(const String& token) override { calls += u'[' + token + u']'; }
    void OnText(const String& text) override { calls += u'\'' + text + u'\''; }
    void OnEnd() override { calls += u'>'; }

    String calls;
};

TEST(Tokens, CutATextWithItsEscapes) {
    const struct {
        String text;
        TokenAnalyzerSettings settings;
        String calls;
    } cases[] = {
        {u"a,b", {{u","}, u""}, u"<'a'[,]'b'>"},
        {u",,", {{u","}, u""}, u"<''[,]''[,]''>"},
        {u"", {{u","}, u""}, u"<>"},
        {u"", {}, u"<''>"},
        {u"a,b", {}, u"<'a,b'>"},
        {u"xabaa", {{u"a", u"ab"}, u""}, u"<'x'[ab]''[a]''[a]''>"},
        {u"xab", {{u"abc"}, u""}, u"<'xab'>"},

        {u"a^,b", {{u","}, u"^"}, u"<'a^,b'>"},
        {u"a^^,b", {{u","}, u"^"}, u"<'a^^'[,]'b'>"},
        {u"a,b,", {{u","}, u"^"}, u"<'a'[,]'b'[,]''>"},
        {u"a^b,^", {{u","}, u"^"}, u"<'a^b'[,]'^'>"},
        {u"", {{u","}, u"^"}, u"<>"},
        {u"a^b", {{}, u"^"}, u"<'a^b'>"},
    };
    for (const auto& c : cases) {
        Recorder recorder;
        AnalyzeTokens(c.text, c.settings, recorder);
        EXPECT_EQ(recorder.calls, c.calls) << Common::Utf8FromUtf16(c.text);
    }
}

TEST(Tokens, MustNotBeEmpty) {
    Recorder recorder;
    EXPECT_EQ(ThrownError([&] { ParseTokens(u"a", {}, recorder); }).GetCode(), 0xE60002u);
    const TokenAnalyzerSettings settings{{u"", u","}, u""};
    EXPECT_EQ(ThrownError([&] { AnalyzeTokens(u"a", settings, recorder); }).GetCode(), 0xE60001u);
    EXPECT_EQ(recorder.calls, u"<") << "no end after an error";
}

TEST(Tokens, SplitATextIntoAList) {
    std::vector<String> parts;
    ExpressionWriter writer(std::back_inserter(parts));
    AnalyzeTokens(u"a,,b", {{u","}, u""}, writer);
    EXPECT_EQ(parts, (std::vector<String>{u"a", u"", u"b"}));
}

TEST(Tokens, AreReplaced) {
    TokenReplacer replacer;
    replacer.Add(u"[Day]", u"5");
    replacer.Add(u"[Year]", u"old");
    replacer.Add(u"[Year]", u"[Day]");
    for (int run = 0; run < 2; ++run) {
        AnalyzeTokens(u"x[Year]-[Day][day]", replacer.GetTokens(), replacer);
        EXPECT_EQ(replacer.GetResult(), u"x[Day]-5[day]") << "replacements are not scanned again";
    }
    AnalyzeTokens(u"a,b", {{u","}, u""}, replacer);
    EXPECT_EQ(replacer.GetResult(), u"a,b") << "a token without replacement stays";
}

}  // namespace
}  // namespace Core
