/*
 * Cuts the bytes of a URI into components from left to right. One cursor runs over a private copy
 * of the text, and each step starts where the one before it stopped, so the steps must keep the
 * order of the grammar. The end of a component is found among the still escaped bytes and only
 * then is the piece decoded, so an escaped delimiter does not end a component. Faults leave as
 * exceptions.
 */
#include "core/uri/uri_parser.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "core/common/error.h"
#include "core/uri/messages.h"
#include "core/uri/uri_escaping.h"

namespace Common {
namespace {

constexpr int kEnd = -1;

// What a component may hold besides name characters and escapes.
constexpr std::string_view kNoMore = "";
constexpr std::string_view kPasswordMarks = ":";
constexpr std::string_view kPathMarks = ":@/\\";
constexpr std::string_view kQueryMarks = ":@/\\?";

bool IsOneOf(std::string_view characters, int character) {
    return character != kEnd && characters.find(static_cast<char>(character)) != characters.npos;
}

bool IsDigit(int character) { return character >= '0' && character <= '9'; }

// Each byte of a character beyond ASCII counts as a letter, so no such character is cut in two.
// Whether the bytes are valid UTF-8 shows only when UnescapeUri decodes them.
bool IsLetter(int character) {
    return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z') ||
           character >= 0x80;
}

bool IsNameCharacter(int character) {
    return IsLetter(character) || IsDigit(character) || IsOneOf(" -._~!$&'()*+,;=|", character);
}

std::string CharacterName(int character) {
    if (character == kEnd) return "EOF";
    const bool printable = character >= 0x20 && character <= 0x7E;
    char name[8];
    snprintf(name, sizeof name, printable ? "'%c'" : "0x%02X", character);
    return name;
}

[[noreturn]] void ThrowInvalid(const String& reason) {
    throw Error(Messages::UriIsInvalid).With("string", reason);
}

[[noreturn]] void ThrowUnexpected(int character) {
    ThrowInvalid(Format(Messages::UnexpectedUriCharacter, CharacterName(character)));
}

void Expect(char expected, int found) {
    if (found == expected) return;
    ThrowInvalid(
        Format(Messages::ExpectedUriCharacter, CharacterName(expected), CharacterName(found)));
}

class URIParser {
public:
    explicit URIParser(const std::string& text) : text_(text) {}

    UriComponents Parse() {
        ParseScheme();
        const bool has_authority = IsSeparator(position_) && IsSeparator(position_ + 1);
        if (has_authority) {
            position_ += 2;
            ParseUser();
            ParseHost();
            if (Skip(':')) ParsePort();
        }
        if (!has_authority || IsSeparator(position_)) uri_.path = Take(kPathMarks);
        if (Skip('?')) uri_.query = Take(kQueryMarks);
        if (Skip('#')) uri_.fragment = Take(kQueryMarks);
        if (At(position_) != kEnd)
            throw Error(Messages::IncorrectUriSymbol).With("string", String(1, At(position_)));
        return std::move(uri_);
    }

private:
    void ParseScheme() {
        size_t end = IsLetter(At(0)) ? 1 : 0;
        while (end > 0 && (IsLetter(At(end)) || IsDigit(At(end)) || IsOneOf("+-._", At(end))))
            ++end;
        // "c:/dir" stops here with `end` at 1, so a drive letter is no scheme. If the first byte
        // is no letter, `end` is 0 and that byte is the one named.
        if (end < 2) ThrowUnexpected(At(end));
        Expect(':', At(end));
        uri_.scheme = TakeInLowerCase(end);
        ++position_;
    }

    // A name is a user only when an "@" follows, with or without a password before it. That of a
    // Windows domain has one backslash; several, or one behind "\\", are separators.
    void ParseUser() {
        const bool may_have_domain = text_.compare(position_ - 2, 2, "//") == 0;
        const size_t user_end = FindEnd(position_, may_have_domain ? "\\" : kNoMore);
        // The first ":" ends the user, and the run behind it may hold more of them: "//a:b:c@h"
        // has the user "a".
        const size_t end = At(user_end) == ':'
                               ? FindEnd(user_end + 1, may_have_domain ? ":\\" : kPasswordMarks)
                               : user_end;
        // Without an "@" the cursor has not moved, and ParseHost reads the same bytes again. In
        // "//host:80/" the run behind the ":" ends at "/", so "host" is no user.
        if (At(end) != '@' ||
            std::count(text_.begin() + position_, text_.begin() + user_end, '\\') > 1)
            return;
        uri_.user = TakeTo(user_end);
        position_ = end + 1;
    }

    void ParseHost() {
        size_t end = position_;
        char numbers[4][4];
        int length = 0;  // set only when all four numbers are there
        // The length is stored only after the fourth number, so "1.2.3" leaves it 0 and is read as
        // a name. Three digits and the closing zero just fill each array. "1.2.3.1234" gives
        // length 9, and its last digit is left for Parse to refuse.
        std::sscanf(text_.c_str() + position_, "%3[0-9].%3[0-9].%3[0-9].%3[0-9]%n", numbers[0],
                    numbers[1], numbers[2], numbers[3], &length);
        if (length > 0) {
            end += length;
            // The reason is the name of the check.
            for (int i = 0; i < 4; ++i)
                if (std::atoi(numbers[i]) > 255)
                    ThrowInvalid(Format(u" IsIPV4Octet(octet{0}->getText()) ", i + 1));
        } else if (At(position_) == '[') {
            Expect(']', At(position_ + 1));
            end += 2;
        } else {
            end = FindEnd(position_, kNoMore);
            if (At(end) == '%') ThrowUnexpected(At(position_));
        }
        uri_.host = TakeInLowerCase(end);
    }

    void ParsePort() {
        const size_t begin = position_;
        while (IsDigit(At(position_))) ++position_;
        const std::string digits = text_.substr(begin, position_ - begin);
        // No digits give 0, so "//host:" has port 0 and not kNoPort.
        uri_.port = static_cast<uint32_t>(std::strtol(digits.c_str(), nullptr, 10));
    }

    int At(size_t position) const {
        // Without the cast a byte 0xFF could equal kEnd. Positions behind the text give kEnd, so
        // looking ahead needs no check of the length.
        return position < text_.size() ? static_cast<unsigned char>(text_[position]) : kEnd;
    }

    bool IsSeparator(size_t position) const { return IsOneOf("/\\", At(position)); }

    bool Skip(char character) {
        if (At(position_) != character) return false;
        ++position_;
        return true;
    }

    // Where a run of name characters, escapes and `marks` ends. A "%" there has no two digits.
    size_t FindEnd(size_t position, std::string_view marks) const {
        while (true) {
            if (IsNameCharacter(At(position)) || IsOneOf(marks, At(position)))
                ++position;
            else if (At(position) == '%' && std::isxdigit(At(position + 1)) &&
                     std::isxdigit(At(position + 2)))
                position += 3;
            else
                return position;
        }
    }

    String Take(std::string_view marks) {
        const size_t end = FindEnd(position_, marks);
        // Names the first byte that is no hexadecimal digit: "g" for "%4g", "z" for "%zz", the end
        // for "%4".
        if (At(end) == '%') ThrowUnexpected(At(std::isxdigit(At(end + 1)) ? end + 2 : end + 1));
        return TakeTo(end);
    }

    String TakeTo(size_t end) {
        const size_t begin = std::exchange(position_, end);
        return UnescapeUri(text_.substr(begin, end - begin));
    }

    // An escaped letter keeps its case.
    String TakeInLowerCase(size_t end) {
        for (size_t i = position_; i < end; ++i)
            if (text_[i] >= 'A' && text_[i] <= 'Z') text_[i] += 'a' - 'A';
        return TakeTo(end);
    }

    std::string text_;
    size_t position_ = 0;
    UriComponents uri_;
};

}  // namespace

UriComponents ParseUriComponents(const std::string& text) { return URIParser(text).Parse(); }

}  // namespace Common
