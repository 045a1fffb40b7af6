#pragma once

#include <boost/container/flat_map.hpp>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/text/utf16.h"

namespace Common {

// An XML element with its subtree; the root owns the document.
//
// Texts and children alternate, and a text is always there, if only an empty one:
// Text[0] Children[0] Text[1] Children[1] ... Text.back(). The operations below keep it so.
struct xml_tag {
    explicit xml_tag(std::string_view name) : Name(name) {}
    xml_tag(const xml_tag& other);  // copies the subtree; the copy has no parent
    xml_tag& operator=(const xml_tag&) = delete;

    // Each gives the child in its place. The new text beside it is empty.
    xml_tag& AddChild(std::unique_ptr<xml_tag> child);
    // Puts the child after the text `text_position - 1`, or first of all for 0.
    xml_tag& InsertChild(size_t text_position, std::unique_ptr<xml_tag> child);

    // Gives the child back, or null when it is none. The texts around it are joined, without the
    // space that only kept it apart.
    std::unique_ptr<xml_tag> RemoveChild(const xml_tag* child);

    // The first child of that name, or null.
    xml_tag* FindChild(std::string_view name) const;

    String GetAttribute(std::string_view name, const String& default_value = {}) const;
    void SetAttribute(std::string_view name, String value);

    std::string Name;  // kCommentName makes a comment of Text[0]; readers skip comments
    boost::container::flat_map<std::string, String, std::less<>> Attributes;
    std::vector<std::unique_ptr<xml_tag>> Children;
    std::vector<String> Text{1};
    xml_tag* Parent = nullptr;
};

constexpr std::string_view kCommentName = "!--";

// Nothing beyond these limits is read or written: whatever walks a document calls itself for each
// level, and a new attribute moves those behind it.
constexpr int kMaxXmlDepth = 1000;
constexpr size_t kMaxXmlAttributes = 1000;

// Throws an error for a tag that cannot be written at this depth; that of the root is 1.
void CheckXmlTag(const xml_tag& tag, int depth);

}  // namespace Common
