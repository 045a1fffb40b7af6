#include "core/text/tokens.h"

#include <algorithm>
#include <utility>

#include "core/common/error.h"
#include "core/text/messages.h"

namespace Core {
namespace {

using Common::String;

// Hands escaped tokens on as a part of the text around them.
class EscapementAwareAnalyzer final : public TokenAnalyzer {
public:
    EscapementAwareAnalyzer(const String& escape, TokenAnalyzer& consumer)
        : escape_(escape), consumer_(consumer) {}

    void OnToken(const String& token) override {
        if (escaped_ || token == escape_) {
            pending_ += token;
            escaped_ = !escaped_;
            return;
        }
        HandOnText();
        consumer_.OnToken(token);
    }

    void OnText(const String& text) override {
        if (text.empty()) return;
        pending_ += text;
        escaped_ = false;
    }

    void HandOnText() { consumer_.OnText(std::exchange(pending_, {})); }

private:
    const String& escape_;
    TokenAnalyzer& consumer_;
    String pending_;
    bool escaped_ = false;  // the text so far ends with an escape
};

}  // namespace

void ParseTokens(const String& text, const std::set<String>& tokens, TokenAnalyzer& consumer) {
    if (tokens.empty()) throw Common::Error(Messages::NoTokens);
    if (tokens.contains(u"")) throw Common::Error(Messages::EmptyToken);
    if (text.empty()) return;

    size_t piece = 0;
    for (size_t position = 0; position < text.size();) {
        // From the last token on, since a token sorts behind those that it begins with.
        const auto token = std::find_if(tokens.rbegin(), tokens.rend(), [&](const String& token) {
            return text.compare(position, token.size(), token) == 0;
        });
        if (token == tokens.rend()) {
            ++position;
            continue;
        }
        consumer.OnText(text.substr(piece, position - piece));
        consumer.OnToken(*token);
        piece = position += token->size();
    }
    consumer.OnText(text.substr(piece));
}

void AnalyzeTokens(const String& text, const TokenAnalyzerSettings& settings,
                   TokenAnalyzer& consumer) {
    consumer.OnBegin();
    if (!settings.escape.empty()) {
        std::set<String> tokens = settings.tokens;
        tokens.insert(settings.escape);
        EscapementAwareAnalyzer analyzer(settings.escape, consumer);
        ParseTokens(text, tokens, analyzer);
        if (!text.empty()) analyzer.HandOnText();
    } else if (!settings.tokens.empty()) {
        ParseTokens(text, settings.tokens, consumer);
    } else {
        consumer.OnText(text);
    }
    consumer.OnEnd();
}

void TokenReplacer::Add(const String& token, const String& replacement) {
    replacements_[token] = replacement;
}

TokenAnalyzerSettings TokenReplacer::GetTokens() const {
    TokenAnalyzerSettings settings;
    for (const auto& [token, replacement] : replacements_) settings.tokens.insert(token);
    return settings;
}

void TokenReplacer::OnToken(const String& token) {
    const auto found = replacements_.find(token);
    result_ += found == replacements_.end() ? token : found->second;
}

}  // namespace Core
