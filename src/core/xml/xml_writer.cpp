/*
 * Turns a tree of tags into UTF-8 XML, or has it formatted as binary XML. SaveXml is the way in:
 * XmlFormatter walks the tree depth first, collects the output in a string and passes it to the
 * file in blocks, while EscapeXmlText writes texts and attribute values. Much of the work is about
 * white space, which readers may join: single spaces stand plain or become line breaks next to
 * children, and the rest is escaped or put in CDATA. An Error thrown on the way ends up in the
 * file.
 */
#include "core/xml/xml_writer.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <array>

#include "core/xml/binary_xml.h"
#include "core/xml/xml_lexer.h"

namespace Common {
namespace {

// Characters that no XML text may hold as they are; half a surrogate pair is none at all.
bool IsForbidden(UChar32 c) {
    return (c < ' ' && c != '\t' && c != '\n' && c != '\r') || U_IS_SURROGATE(c) || c == 0xFFFE ||
           c == 0xFFFF;
}

// Does not check the character: callers rule out or replace surrogates first, as their bytes would
// be no valid UTF-8.
void AppendUtf8(std::string& out, UChar32 c) {
    char bytes[U8_MAX_LENGTH];
    size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, c);
    out.append(bytes, length);
}

template <class Visitor>
void ForEachCodePoint(std::u16string_view text, Visitor visit) {
    for (size_t i = 0; i < text.size();) {
        UChar32 c;
        // Moves `i` on by one or two units; an unpaired surrogate comes out as itself, which
        // IsForbidden then finds.
        U16_NEXT(text.data(), i, text.size(), c);
        visit(c);
    }
}

bool FitsCdata(std::u16string_view text) {
    // CDATA is for texts with line breaks, which would otherwise each become "&#10;". Nothing can
    // be escaped inside it, so "]]>", forbidden characters and '\r' rule it out; XML readers turn
    // a bare '\r' into '\n'.
    if (text.find(u'\n') == text.npos || text.find(u"]]>") != text.npos) return false;
    bool fits = true;
    ForEachCodePoint(text, [&](UChar32 c) { fits &= !IsForbidden(c) && c != '\r'; });
    return fits;
}

void AppendCdata(std::string& out, std::u16string_view text) {
    out += "<![CDATA[";
    ForEachCodePoint(text, [&](UChar32 c) {
        // XML readers turn "\r\n" into a single '\n', so the text comes back unchanged.
        if (c == '\n') out += '\r';
        AppendUtf8(out, c);
    });
    out += "]]>";
}

// The ASCII characters that always stand as they are; of spaces only single ones do.
constexpr auto kPlain = [] {
    std::array<bool, 0x80> plain{};
    for (size_t c = ' '; c < plain.size(); ++c)
        plain[c] = c != '<' && c != '>' && c != '&' && c != '"';
    return plain;
}();

// Appends the characters from `i` on that stand as they are, which are nearly all there are. They
// go through a block because a string would check its room for each of them. False when none is
// left to be escaped.
bool AppendPlain(std::string& out, std::u16string_view text, size_t& i, bool& after_space) {
    char block[768];
    size_t size = 0;
    for (; i < text.size(); ++i) {
        const char16_t c = text[i];
        const bool space = c == ' ';
        // From 0xD800 on the caller decides, after putting surrogate pairs together. What goes on
        // here takes at most three bytes.
        if (c < kPlain.size() ? !kPlain[c] : c >= 0xD800) break;
        // "a  b" stops at the second space, which the caller writes as "&#32;". A space at the end
        // stops too, as does one at the start, because EscapeXmlText begins with `after_space`
        // true.
        if (space && (after_space || i + 1 == text.size())) break;
        after_space = space;
        if (size + U8_MAX_LENGTH > sizeof block) {
            out.append(block, size);
            size = 0;
        }
        U8_APPEND_UNSAFE(block, size, c);
    }
    out.append(block, size);
    return i < text.size();
}

constexpr size_t kBlockSize = 32768;

class XmlFormatter {
public:
    XmlFormatter(o_file& file, unsigned flags) : file_(file), flags_(flags) {}

    void Write(const xml_tag& root) {
        if (flags_ & XML_SAVE_BOM) out_ += "\xEF\xBB\xBF";
        if (!(flags_ & XML_SAVE_NO_DECLARATION))
            out_ += "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\r\n";
        WriteTag(root, 0, false);
        out_ += "\r\n";
        WriteBlock();
    }

private:
    void WriteTag(const xml_tag& tag, int depth, bool preserve_space) {
        // Tested only at the start of a tag, so a block can outgrow this size by a long text or
        // many attributes.
        if (out_.size() >= kBlockSize) WriteBlock();
        // Has to come before Text[0] is used, which is sure to exist only when the counts fit. The
        // depth here starts from 0, that of the check from 1.
        CheckXmlTag(tag, depth + 1);
        if (tag.Name == kCommentName && depth > 0) return WriteComment(tag.Text[0]);

        out_ += '<';
        WriteName(tag.Name);
        for (const auto& [name, value] : tag.Attributes) {
            out_ += ' ';
            WriteName(name);
            out_ += "=\"";
            EscapeXmlText(out_, value, XmlPlace::Attribute);
            out_ += '"';
            // Holds for this tag's content and is passed down from there; siblings are not
            // affected, as the flag is a copy.
            if (PreservesSpace(name, value)) preserve_space = true;
        }
        const bool indent = flags_ & XML_SAVE_INDENT && !preserve_space;
        // An indented root without children still gets its end tag on a line of its own: an empty
        // `a` becomes "<a>", a line break and "</a>".
        if (tag.Children.empty() && !(indent && depth == 0)) {
            if (tag.Text[0].empty()) {
                out_ += indent ? " />" : "/>";
                return;
            }
            out_ += '>';
            EscapeXmlText(out_, tag.Text[0], XmlPlace::Content);
        } else {
            out_ += '>';
            WriteContent(tag, depth, indent, preserve_space);
        }
        out_ += "</";
        out_ += tag.Name;
        out_ += '>';
    }

    // Line breaks stand for spaces next to children, and come back as such.
    void WriteContent(const xml_tag& tag, int depth, bool indent, bool preserve_space) {
        const auto break_line = [&](int tabs) {
            out_ += "\r\n";
            if (indent) out_.append(tabs, '\t');
        };
        for (size_t i = 0; i < tag.Text.size(); ++i) {
            std::u16string_view text = tag.Text[i];
            const bool last = i + 1 == tag.Text.size();
            // A break between a start tag and a child would be no space.
            const bool only_space = i == 0 && text.size() == 1 && !indent;
            bool break_before = indent, break_after = indent;
            // Without indentation, "a " before a child `b` becomes "a", a line break and "<b/>".
            if (!preserve_space && !last && !only_space && text.ends_with(u' ')) {
                text.remove_suffix(1);
                break_after = true;
            }
            // After a child, " x" becomes a line break and "x". A lone space in the last text is
            // left to EscapeXmlText, which writes "&#32;".
            if (!preserve_space && i > 0 && text.size() > 1 && text.starts_with(u' ')) {
                text.remove_prefix(1);
                break_before = true;
            }
            // An empty text gets just the break after it; a second one would leave a blank line.
            if (break_before && !text.empty()) break_line(depth + 1);
            EscapeXmlText(out_, text, XmlPlace::Content);
            // After the last text comes the end tag, which stands one level further out than the
            // children.
            if (break_after) break_line(last ? depth : depth + 1);
            if (!last) WriteTag(*tag.Children[i], depth + 1, preserve_space);
        }
    }

    void WriteName(const std::string& name) {
        if (!IsXmlName(name)) throw Error(Messages::InvalidUsage).With("name", name);
        out_ += name;
    }

    void WriteComment(std::u16string_view text) {
        out_ += "<!-- ";
        ForEachCodePoint(text, [&](UChar32 c) {
            if (c == '\n') out_ += '\r';
            // The opening "<!-- " sees to it that there is a last character, and the space before
            // "-->" parts it from a final '-'.
            if (c == '-' && out_.back() == '-') AppendUtf8(out_, 0x200B);  // "--" would end it
            AppendUtf8(out_, IsForbidden(c) ? 0xFFFD : c);
        });
        out_ += " -->";
    }

    void WriteBlock() {
        // Qualified, because the member Write hides the function for files.
        Common::Write(file_, out_.data(), out_.size());
        out_.clear();
    }

    o_file& file_;
    const unsigned flags_;
    std::string out_;  // not yet in the file
};

}  // namespace

void EscapeXmlText(std::string& out, std::u16string_view text, XmlPlace place) {
    if (place != XmlPlace::Attribute && FitsCdata(text)) return AppendCdata(out, text);
    bool after_space = true;
    // AppendPlain stops at a character that needs a decision; the loop deals with that one and
    // goes back to it.
    for (size_t i = 0; AppendPlain(out, text, i, after_space);) {
        UChar32 c;
        U16_NEXT(text.data(), i, text.size(), c);
        // Only plain spaces count, so the one after an escaped space may stand again: "a   b"
        // becomes "a &#32; b".
        after_space = false;
        if (c <= ' ' || IsForbidden(c))
            out += "&#" + std::to_string(c) + ';';
        else if (c == '<')
            out += "&lt;";
        else if (c == '&')
            out += "&amp;";
        else if (c == '"' && place == XmlPlace::Attribute)
            out += "&quot;";
        else if (c == '>' && place == XmlPlace::Content && text.substr(0, i).ends_with(u"]]>"))
            out += "&gt;";
        else
            AppendUtf8(out, c);
    }
}

void SaveXml(const xml_tag* root, o_file& out, unsigned flags) {
    if (!root) return;
    try {
        if (flags & XML_SAVE_BINARY) {
            // The document is complete in memory before the first byte goes out, so an error in
            // formatting leaves the file without a part of it. The text form is written while the
            // tree is still being walked.
            const std::string document = FormatBinaryXml(*root);
            Write(out, document.data(), document.size());
        } else {
            XmlFormatter(out, flags).Write(*root);
        }
        out.Flush();
    } catch (const Error& error) {
        // Text that is not yet in the file is dropped with the formatter. Exceptions of types
        // other than Error pass on to the caller.
        out.SetError(error);
    }
}

}  // namespace Common
