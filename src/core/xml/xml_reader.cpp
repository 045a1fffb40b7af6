/*
 * Builds a tree of tags from a file that holds XML as text or in binary form. The lexer looks at
 * the first four bytes, which decide whether the binary reader goes on from there or the lexer is
 * driven tag by tag, with one recursive call for each element. The first fault ends the loading.
 */
#include "core/xml/xml_reader.h"

#include "core/xml/binary_xml.h"
#include "core/xml/xml_lexer.h"

namespace Common {
namespace {

using Token = xml_lexer::Token;

// Reads the rest of an element whose name was read last.
bool ParseTag(xml_tag& tag, xml_lexer& lexer, bool preserve_space, int depth) {
    if (depth > kMaxXmlDepth) return false;
    Token token;
    while ((token = lexer.ReadInTag()) == Token::Attribute) {
        if (tag.Attributes.size() == kMaxXmlAttributes) return false;
        const auto [attribute, is_new] = tag.Attributes.try_emplace(lexer.Name());
        if (!is_new || !lexer.ReadValue()) return false;
        attribute->second = lexer.Text();
        // The flag is a copy for this call, so it reaches the children but not the siblings of the
        // element.
        if (PreservesSpace(attribute->first, attribute->second)) preserve_space = true;
    }
    if (token != Token::TagClose) return token == Token::EmptyTagClose;
    for (;;) {
        token = lexer.ReadContent(preserve_space);
        tag.Text.back() = lexer.Text();
        if (token != Token::StartTag) break;
        xml_tag& child = tag.AddChild(std::make_unique<xml_tag>(lexer.Name()));
        if (!ParseTag(child, lexer, preserve_space, depth + 1)) return false;
    }
    // An end tag needs the same name and may hold nothing else but white space.
    return token == Token::EndTag && lexer.Name() == tag.Name &&
           lexer.ReadInTag() == Token::TagClose;
}

bool ParseDocument(std::unique_ptr<xml_tag>& root, xml_lexer& lexer) {
    if (lexer.ReadOutside() != Token::StartTag) return false;
    root = std::make_unique<xml_tag>(lexer.Name());
    return ParseTag(*root, lexer, false, 1) && lexer.ReadOutside() == Token::End;
}

}  // namespace

bool LoadXml(std::unique_ptr<xml_tag>& root, i_file& in, uint32_t& line, uint32_t& column) {
    root.reset();
    xml_lexer lexer(in);
    const bool complete = lexer.IsBinary() ? ReadBinaryXml(root, in) : ParseDocument(root, lexer);
    lexer.GetPosition(line, column);
    // The lexer takes a read without bytes for the end of the file, so an error of the file itself
    // is asked for here.
    return complete && in.IsOk();
}

}  // namespace Common
