#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/file/file.h"
#include "core/text/utf16.h"

namespace Common {

// An ASCII letter, "_" or ":", then also digits, "." and "-". No other names can be read.
bool IsXmlName(std::string_view name);

// The attribute that keeps the white space of an element and of all within it.
inline bool PreservesSpace(std::string_view name, std::u16string_view value) {
    return name == "xml:space" && value == u"preserve";
}

// Takes XML text apart. The caller knows what may stand next and asks for it; after a failure it
// must not ask again, and the position is that of the fault.
class xml_lexer {
public:
    enum class Token {
        End,
        Error,
        StartTag,  // "<" and a name
        EndTag,    // "</" and a name
        Attribute,
        TagClose,
        EmptyTagClose,
        Cdata,    // only within the lexer, and around the root element, where it is a fault
        Skipped,  // only within the lexer: a comment or the like
    };

    // Takes the first four bytes of the file and no more before the next call, so that binary XML
    // can be read on from there.
    explicit xml_lexer(i_file& in);
    bool IsBinary() const { return binary_; }

    // Around the root element: a start tag or the end.
    Token ReadOutside();

    // Within an element: its character data up to the next tag, then that tag's name. White space
    // counts as one space and as none at the ends of the content, unless it is to be preserved.
    Token ReadContent(bool preserve_space);

    // After the name of a tag: the name of the next attribute, or the end of the tag.
    Token ReadInTag();

    // After the name of an attribute: "=" and the quoted value.
    bool ReadValue();

    const std::string& Name() const { return name_; }
    const String& Text() const { return text_; }

    // Where the last token begins, from 1.
    void GetPosition(uint32_t& line, uint32_t& column) const;

private:
    struct Position {
        void Pass(std::string_view bytes);
        uint32_t line = 1, column = 1;
    };

    bool Fill(size_t size);
    char Peek();
    bool Accept(std::string_view bytes);
    void StartToken();

    Token ReadMarkup();
    Token SkipPast(std::string_view end);
    bool ReadName();
    bool ReadText(char stop, bool preserve_space);
    bool ReadCdata();
    bool ReadRun(uint8_t characters, char stop);
    bool ReadReference();

    i_file& in_;
    bool binary_ = false;
    bool at_end_ = false;

    std::string buffer_;  // a zero byte ends it, which no text may hold
    const char* token_;   // these three point into the buffer
    const char* cursor_;
    const char* end_;
    Position buffer_start_;

    std::string name_;
    String text_;
    bool drop_space_ = true;  // after a start tag or quote, and after a space
};

}  // namespace Common
