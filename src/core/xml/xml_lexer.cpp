/*
 * Cuts XML text into tokens, reading the file block by block as the caller asks for more. Three
 * pointers into one buffer mark the current token, the next byte and the end; Fill drops what lies
 * before the token, adds a block and moves the pointers along. Names and character data are
 * collected in two strings that the next call may overwrite. Whether a space counts depends on
 * what stood before it, so that flag lives on from call to call.
 */
#include "core/xml/xml_lexer.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <array>

namespace Common {
namespace {

constexpr size_t kBlockSize = 32768;

enum : uint8_t { kSpace = 1, kNameStart = 2, kNamePart = 4, kPlain = 8, kCdataPlain = 16 };

// What each byte may be; those beyond ASCII are plain, and some control characters are nothing.
constexpr auto kCharacters = [] {
    // The zero byte gets no class. The zero that ends the buffer therefore stops every loop that
    // tests for one, without a comparison with the end.
    std::array<uint8_t, 256> classes{};
    // A space is plain only in CDATA. Elsewhere ReadRun has to see what follows before it may copy
    // one.
    for (int c = ' '; c < 0x100; ++c) classes[c] = kCdataPlain | (c == ' ' ? 0 : kPlain);
    classes['<'] = classes['&'] = kCdataPlain;
    for (const char c : {'\t', '\n', '\r', ' '}) classes[c] |= kSpace;
    for (const char c : {'\t', '\n'}) classes[c] |= kCdataPlain;
    for (int c = 'a'; c <= 'z'; ++c) classes[c] |= kNameStart | kNamePart;
    for (int c = 'A'; c <= 'Z'; ++c) classes[c] |= kNameStart | kNamePart;
    for (const char c : {'_', ':'}) classes[c] |= kNameStart | kNamePart;
    for (int c = '0'; c <= '9'; ++c) classes[c] |= kNamePart;
    for (const char c : {'.', '-'}) classes[c] |= kNamePart;
    return classes;
}();

bool Is(char c, uint8_t classes) { return kCharacters[static_cast<unsigned char>(c)] & classes; }
bool IsAscii(char c) { return static_cast<signed char>(c) >= 0; }

void AppendCodePoint(String& out, UChar32 c) {
    if (c > 0xFFFF) out += U16_LEAD(c);
    out += c > 0xFFFF ? U16_TRAIL(c) : static_cast<char16_t>(c);
}

}  // namespace

bool IsXmlName(std::string_view name) {
    return !name.empty() && Is(name[0], kNameStart) &&
           std::all_of(name.begin(), name.end(), [](char c) { return Is(c, kNamePart); });
}

xml_lexer::xml_lexer(i_file& in) : in_(in) {
    token_ = cursor_ = end_ = buffer_.data();
    // A read may give fewer bytes than asked for, so this goes on until there are four or the file
    // ends.
    while (buffer_.size() < 4 && Fill(4 - buffer_.size())) {
    }
    binary_ = buffer_ == "BXML";
    if (!binary_) Accept("\xEF\xBB\xBF");
}

void xml_lexer::Position::Pass(std::string_view bytes) {
    for (size_t end; (end = bytes.find('\n')) != bytes.npos; bytes.remove_prefix(end + 1)) {
        ++line;
        column = 1;
    }
    // A tab leads to the next multiple of 8, counted from 0. For "ab" and a tab from column 1, (0
    // + 2) | 7 is 7, and the next column is 9.
    for (size_t end; (end = bytes.find('\t')) != bytes.npos; bytes.remove_prefix(end + 1))
        column = ((column - 1 + end) | 7) + 2;
    column += bytes.size();
}

void xml_lexer::GetPosition(uint32_t& line, uint32_t& column) const {
    Position position = buffer_start_;
    position.Pass({buffer_.data(), token_});
    line = position.line;
    column = position.column;
}

// Reads more of the file behind the buffer, which then begins with the current token.
bool xml_lexer::Fill(size_t size) {
    if (at_end_) return false;
    buffer_start_.Pass({buffer_.data(), token_});
    // Kept as an offset because erasing and resizing may move the bytes. For the same reason no
    // caller may hold a pointer into the buffer across Peek, Accept or Fill.
    const size_t cursor = cursor_ - token_;
    buffer_.erase(0, token_ - buffer_.data());

    const size_t kept = buffer_.size();
    buffer_.resize(kept + size);
    size_t count = 0;
    in_.Read(buffer_.data() + kept, size, count);
    buffer_.resize(kept + count);
    at_end_ = count == 0;

    token_ = buffer_.data();
    cursor_ = token_ + cursor;
    end_ = token_ + buffer_.size();
    return !at_end_;
}

// The next byte; zero at the end.
inline char xml_lexer::Peek() {
    if (cursor_ == end_) Fill(kBlockSize);
    return *cursor_;
}

inline bool xml_lexer::Accept(std::string_view bytes) {
    // The bytes looked for may lie across two blocks. The cursor moves only when all of them
    // match.
    while (static_cast<size_t>(end_ - cursor_) < bytes.size() && Fill(kBlockSize)) {
    }
    if (!std::string_view(cursor_, end_).starts_with(bytes)) return false;
    cursor_ += bytes.size();
    return true;
}

// The next token begins behind white space.
void xml_lexer::StartToken() {
    token_ = cursor_;
    while (Is(Peek(), kSpace)) token_ = ++cursor_;
}

xml_lexer::Token xml_lexer::ReadOutside() {
    for (;;) {
        StartToken();
        if (Peek() != '<') return cursor_ == end_ ? Token::End : Token::Error;
        const Token token = ReadMarkup();
        if (token != Token::Skipped) return token;
    }
}

xml_lexer::Token xml_lexer::ReadContent(bool preserve_space) {
    text_.clear();
    if (preserve_space) drop_space_ = false;
    for (;;) {
        if (!ReadText('<', preserve_space) || Peek() != '<') return Token::Error;
        // With the flag set, the last character of a text that is not empty is a collapsed space.
        // This must be asked before ReadMarkup changes the flag. The space goes only before an end
        // tag: in "a <b/>" it stays.
        const bool after_space = drop_space_ && !text_.empty();
        const Token token = ReadMarkup();
        if (token == Token::EndTag && after_space) text_.pop_back();
        if (token == Token::Cdata && !ReadCdata()) return Token::Error;
        if (token != Token::Cdata && token != Token::Skipped) return token;
    }
}

xml_lexer::Token xml_lexer::ReadInTag() {
    StartToken();
    if (Accept(">")) return Token::TagClose;
    if (Accept("/>")) {
        // The content around an empty element goes on, so a space right behind it counts. After
        // ">" the flag stays as the tag's name or last value left it.
        drop_space_ = false;
        return Token::EmptyTagClose;
    }
    return ReadName() ? Token::Attribute : Token::Error;
}

bool xml_lexer::ReadValue() {
    StartToken();
    if (!Accept("=")) return false;
    while (Is(Peek(), kSpace)) ++cursor_;
    const char quote = Peek();
    if (quote != '"' && quote != '\'') return false;
    ++cursor_;

    text_.clear();
    drop_space_ = true;
    if (!ReadText(quote, false) || Peek() != quote) return false;
    ++cursor_;
    // Together with the flag set before reading, this trims both ends: " a  b " becomes "a b".
    if (drop_space_ && !text_.empty()) text_.pop_back();
    drop_space_ = true;
    return true;
}

// Reads what begins with "<".
xml_lexer::Token xml_lexer::ReadMarkup() {
    ++cursor_;
    switch (Peek()) {
        case '/':
            ++cursor_;
            drop_space_ = false;
            return ReadName() ? Token::EndTag : Token::Error;
        case '?':
            ++cursor_;
            return SkipPast("?>");
        case '!':
            if (Accept("!--")) return SkipPast("-->");
            if (Accept("![CDATA[")) return Token::Cdata;
            if (Accept("!DOCTYPE") && Is(Peek(), kSpace)) return SkipPast(">");
            return Token::Error;
        default:
            drop_space_ = true;
            return ReadName() ? Token::StartTag : Token::Error;
    }
}

xml_lexer::Token xml_lexer::SkipPast(std::string_view end) {
    const bool document_type = end == ">";
    for (;; ++cursor_) {
        // The token moves along, so Fill can drop what was skipped and a long comment takes no
        // more room than a short one.
        token_ = cursor_;
        if (Accept(end)) return Token::Skipped;
        const char c = Peek();
        if (cursor_ == end_) return Token::End;
        if (!Is(c, kCdataPlain | kSpace)) return Token::Error;
        if (document_type && c == '[') return Token::Error;  // declarations are not supported
    }
}

bool xml_lexer::ReadName() {
    if (!Is(Peek(), kNameStart)) return false;
    name_.clear();
    // The name is collected piece by piece, as it may go on in the next block. Each piece is
    // copied before Fill moves the buffer.
    do {
        const char* begin = cursor_;
        while (Is(*cursor_, kNamePart)) ++cursor_;
        name_.append(begin, cursor_);
    } while (cursor_ == end_ && Fill(kBlockSize));
    return true;
}

// Reads character data up to `stop` or to what cannot be part of it.
bool xml_lexer::ReadText(char stop, bool preserve_space) {
    for (;;) {
        token_ = cursor_;
        const char c = Peek();
        if (Is(c, kSpace)) {
            ++cursor_;
            if (preserve_space) {
                text_ += c;
            } else if (!drop_space_) {
                text_ += u' ';
                drop_space_ = true;
            }
            continue;
        }
        if (c == stop || (c != '&' && !Is(c, kPlain))) return true;
        if (!(c == '&' ? ReadReference() : ReadRun(kPlain, stop))) return false;
        // This also holds for a space written as "&#32;", which is neither merged with others nor
        // trimmed.
        drop_space_ = false;
    }
}

bool xml_lexer::ReadCdata() {
    drop_space_ = false;
    for (;;) {
        token_ = cursor_;
        if (Accept("]]>")) return true;
        const char c = Peek();
        // A carriage return is dropped. One "]" at a time is taken as text, so "]]]>" gives "]"
        // and then the end.
        if (c == '\r' || c == ']') {
            ++cursor_;
            if (c == ']') text_ += c;
        } else if (!Is(c, kCdataPlain) || !ReadRun(kCdataPlain, ']')) {
            return false;
        }
    }
}

// Reads characters of these classes, and single spaces between them.
bool xml_lexer::ReadRun(uint8_t characters, char stop) {
    char16_t block[256];  // a string would check its room for each character
    size_t size = 0;
    for (;;) {
        const char c = *cursor_;
        // A single space is copied when plain text follows, so "a b" is one run. In "a  b" the run
        // ends at the first space, and ReadText merges the two. The byte after a space can be read
        // even at the end of the buffer, where it is the closing zero.
        const char needed = c == ' ' && !Is(c, characters) ? cursor_[1] : c;
        if (!Is(needed, characters) || needed == stop) break;
        if (size + U16_MAX_LENGTH > std::size(block)) {
            text_.append(block, size);
            size = 0;
        }
        if (IsAscii(c)) {
            block[size++] = c;
            ++cursor_;
            continue;
        }
        // Fill keeps the bytes from the token on, so the token must begin at this character. It is
        // also the position reported if the character is bad.
        token_ = cursor_;
        while (end_ - cursor_ < U8_MAX_LENGTH && Fill(kBlockSize)) {
        }
        int32_t length = 0;
        UChar32 code;
        U8_NEXT(cursor_, length, end_ - cursor_, code);
        if (code < 0 || code == 0xFFFE || code == 0xFFFF) return false;
        U16_APPEND_UNSAFE(block, size, code);
        cursor_ += length;
    }
    text_.append(block, size);
    return true;
}

bool xml_lexer::ReadReference() {
    constexpr std::pair<std::string_view, char16_t> kEntities[] = {
        {"&lt;", '<'}, {"&gt;", '>'}, {"&amp;", '&'}, {"&quot;", '"'}, {"&apos;", '\''}};
    for (const auto& [reference, c] : kEntities) {
        if (Accept(reference)) {
            text_ += c;
            return true;
        }
    }
    if (!Accept("&#")) return false;
    const int8_t radix = Accept("x") ? 16 : 10;
    if (u_digit(static_cast<unsigned char>(Peek()), radix) < 0) return false;
    UChar32 code = 0;
    // The value stops at one above the largest code point. However many digits follow, it cannot
    // overflow, and it stays too large to pass the check below.
    for (int digit; (digit = u_digit(static_cast<unsigned char>(Peek()), radix)) >= 0; ++cursor_)
        code = std::min(code * radix + digit, UCHAR_MAX_VALUE + 1);
    if (code > UCHAR_MAX_VALUE || !Accept(";")) return false;
    AppendCodePoint(text_, code);
    return true;
}

}  // namespace Common
