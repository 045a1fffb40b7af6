/*
 * Keeps an XML tree in the shape in which texts and children alternate, so that there is one text
 * more than there are children. Inserting a child adds an empty text, and removing one joins the
 * two texts beside it. Parents own their children, which point back to them, so a copy has to set
 * these links anew. CheckXmlTag tests the shape and limits of a single tag.
 */
#include "core/xml/xml_tag.h"

#include <algorithm>

#include "core/common/error.h"
#include "core/common/safe_assert.h"
#include "core/file/messages.h"

namespace Common {

xml_tag::xml_tag(const xml_tag& other)
    : Name(other.Name), Attributes(other.Attributes), Text(other.Text) {
    Children.reserve(other.Children.size());
    for (const auto& child : other.Children) {
        Children.push_back(std::make_unique<xml_tag>(*child));
        Children.back()->Parent = this;
    }
}

xml_tag& xml_tag::AddChild(std::unique_ptr<xml_tag> child) {
    return InsertChild(Text.size(), std::move(child));
}

xml_tag& xml_tag::InsertChild(size_t text_position, std::unique_ptr<xml_tag> child) {
    child->Parent = this;
    Text.emplace(Text.begin() + text_position);
    // Text {a, b} with child X: position 1 gives a, new, empty, X, b; position 2 gives a, X, b,
    // new, empty. Positions 0 and 1 both put the child first and differ in the side of it that the
    // empty text is on. The position must not exceed the old Text.size().
    const size_t index = text_position ? text_position - 1 : 0;
    return **Children.insert(Children.begin() + index, std::move(child));
}

std::unique_ptr<xml_tag> xml_tag::RemoveChild(const xml_tag* child) {
    const auto place = std::find_if(Children.begin(), Children.end(),
                                    [=](const auto& other) { return other.get() == child; });
    if (place == Children.end()) return nullptr;

    const auto before = Text.begin() + (place - Children.begin());
    const auto after = before + 1;
    // "a " and " b" become "a b"; "a " before an empty last text becomes "a"; an empty first text
    // before " b" leaves "b". With "a " and "b" the space stays, since it parts the words.
    const bool at_end = after->empty() && after + 1 == Text.end();
    if (before->ends_with(u' ') && (after->starts_with(u' ') || at_end))
        before->pop_back();
    else if (before->empty() && before == Text.begin() && after->starts_with(u' '))
        after->erase(0, 1);
    *before += *after;
    Text.erase(after);

    // Taken out first, because erasing the slot would destroy the child.
    std::unique_ptr<xml_tag> removed = std::move(*place);
    Children.erase(place);
    return removed;
}

xml_tag* xml_tag::FindChild(std::string_view name) const {
    for (const auto& child : Children)
        if (child->Name == name) return child.get();
    return nullptr;
}

String xml_tag::GetAttribute(std::string_view name, const String& default_value) const {
    const auto attribute = Attributes.find(name);
    // The default stands in only for a missing attribute; an empty one is returned empty.
    return attribute == Attributes.end() ? default_value : attribute->second;
}

void xml_tag::SetAttribute(std::string_view name, String value) {
    Attributes.insert_or_assign(std::string(name), std::move(value));
}

void CheckXmlTag(const xml_tag& tag, int depth) {
    SAFE_ASSERT(tag.Text.size() == (tag.Children.size() + 1));
    // Depth 1000 and 1000 attributes still pass. The children are not looked at, so a writer has
    // to call this for each tag it reaches.
    if (tag.Text.size() != tag.Children.size() + 1 || depth > kMaxXmlDepth ||
        tag.Attributes.size() > kMaxXmlAttributes)
        throw Error(Messages::InvalidUsage).With("tag", tag.Name);
}

}  // namespace Common
