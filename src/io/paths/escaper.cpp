#include "io/paths/escaper.h"

#include <algorithm>
#include <optional>

#include "core/common/error.h"
#include "io/messages.h"
#include "io/paths/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

class StandardEscaper final : public Escaper {
public:
    StandardEscaper(char16_t separator, char16_t escape_character)
        : separator_(separator), escape_(escape_character) {}

    String Escape(std::u16string_view text, size_t position, size_t count) const override {
        const auto part = GetPart(text, position, count);
        String escaped;
        escaped.reserve(part.size());
        for (const char16_t character : part) {
            if (IsSpecial(character)) escaped += escape_;
            escaped += character;
        }
        return escaped;
    }

    String Unescape(std::u16string_view text, size_t position, size_t count) const override {
        const auto part = GetPart(text, position, count);
        String unescaped;
        unescaped.reserve(part.size());
        for (size_t i = 0; i < part.size(); ++i) {
            if (part[i] == escape_) {
                if (++i == part.size()) throw Error(Messages::EscapedStringEndsEarly);
                if (!IsSpecial(part[i])) throw Error(Messages::UnbalancedEscapeSymbol);
            }
            unescaped += part[i];
        }
        return unescaped;
    }

    std::unique_ptr<DataEnumerator<String>> Split(std::u16string_view text,
                                                  char16_t character) const override;

    size_t FindFirstUnescaped(std::u16string_view text, char16_t character,
                              String* before) const override {
        const size_t found = Find(text, character, 0);
        if (before) *before = Unescape(text, 0, found);
        return found;
    }

    size_t FindLastUnescaped(std::u16string_view text, char16_t character,
                             String* after) const override {
        size_t last = kNone;
        for (size_t next = 0; (next = Find(text, character, next)) != kNone; ++next) last = next;
        if (after) *after = Unescape(text, last + 1, kNone);  // kNone + 1 is the start
        return last;
    }

    // Begins at a place that is not inside a pair.
    size_t Find(std::u16string_view text, char16_t character, size_t start) const {
        for (size_t i = start; i < text.size(); ++i) {
            if (text[i] == escape_ && i + 1 < text.size() && IsSpecial(text[i + 1]))
                ++i;
            else if (text[i] == character)
                return i;
        }
        return kNone;
    }

private:
    bool IsSpecial(char16_t character) const {
        return character == separator_ || character == escape_;
    }

    static std::u16string_view GetPart(std::u16string_view text, size_t position, size_t count) {
        return text.substr(std::min(position, text.size()), count);
    }

    char16_t separator_;
    char16_t escape_;
};

class EscaperSplitResult final : public DataEnumerator<String> {
public:
    EscaperSplitResult(const StandardEscaper& escaper, std::u16string_view text, char16_t character)
        : escaper_(escaper), text_(text), character_(character) {
        if (!text.empty()) ReadComponent(0);
    }

    bool IsValid() const override { return component_.has_value(); }

    String GetValue() override {
        if (!IsValid()) throw Error(Messages::InvalidEnumerator);
        return *component_;
    }

    void MoveNext() override {
        if (!IsValid()) throw Error(Messages::InvalidEnumerator);
        if (end_ == Escaper::kNone)
            component_.reset();
        else
            ReadComponent(end_ + 1);
    }

private:
    void ReadComponent(size_t start) {
        const size_t end = escaper_.Find(text_, character_, start);
        component_ = escaper_.Unescape(text_, start, end - start);
        end_ = end;
    }

    const StandardEscaper escaper_;
    const String text_;
    const char16_t character_;
    std::optional<String> component_;
    size_t end_ = Escaper::kNone;  // of the component
};

std::unique_ptr<DataEnumerator<String>> StandardEscaper::Split(std::u16string_view text,
                                                               char16_t character) const {
    return std::make_unique<EscaperSplitResult>(*this, text, character);
}

}  // namespace

std::unique_ptr<Escaper> CreateStandardEscaper(char16_t separator, char16_t escape_character) {
    return std::make_unique<StandardEscaper>(separator, escape_character);
}

}  // namespace VizOdiziv
