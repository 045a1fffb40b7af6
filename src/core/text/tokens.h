#pragma once

#include <map>
#include <set>

#include "core/text/utf16.h"

namespace Core {

// Takes the pieces of a text in their order: text, token, text, token and so on to a last text.
// The texts between tokens may be empty.
class TokenAnalyzer {
public:
    virtual ~TokenAnalyzer() = default;
    virtual void OnBegin() {}
    virtual void OnToken(const Common::String&) {}
    virtual void OnText(const Common::String& text) = 0;
    virtual void OnEnd() {}
};

struct TokenAnalyzerSettings {
    std::set<Common::String> tokens;
    Common::String escape;  // makes text of the token behind it, and stays in the text itself
};

// Cuts the text at the tokens; where several match, the longest one counts. An empty text has no
// pieces. Throws EmptyToken and NoTokens.
void ParseTokens(const Common::String& text, const std::set<Common::String>& tokens,
                 TokenAnalyzer& consumer);

// The same between OnBegin and OnEnd, with escapes. Without tokens and escape the whole text, an
// empty one too, is one piece. After an exception OnEnd does not come.
void AnalyzeTokens(const Common::String& text, const TokenAnalyzerSettings& settings,
                   TokenAnalyzer& consumer);

// Splits a text at its tokens:
//     Core::ExpressionWriter parts(std::back_inserter(list));
//     Core::AnalyzeTokens(text, {{u","}, u""}, parts);
template <class OutputIterator>
class ExpressionWriter final : public TokenAnalyzer {
public:
    explicit ExpressionWriter(OutputIterator output) : output_(output) {}
    void OnText(const Common::String& text) override { *output_++ = text; }

private:
    OutputIterator output_;
};

// Puts replacements in the place of tokens.
class TokenReplacer final : public TokenAnalyzer {
public:
    void Add(const Common::String& token, const Common::String& replacement);
    TokenAnalyzerSettings GetTokens() const;  // what to analyse the text with
    const Common::String& GetResult() const { return result_; }

    void OnBegin() override { result_.clear(); }
    void OnToken(const Common::String& token) override;
    void OnText(const Common::String& text) override { result_ += text; }

private:
    std::map<Common::String, Common::String> replacements_;
    Common::String result_;
};

}  // namespace Core
