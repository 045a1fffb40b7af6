#include "core/registry/registry_value.h"

#include <algorithm>
#include <charconv>
#include <concepts>
#include <string_view>

#include "core/common/error.h"
#include "core/registry/messages.h"
#include "core/text/base64.h"
#include "core/text/number_text.h"

namespace Common::Registry {
namespace {

String Write(const String& text) { return text; }

String Write(const std::vector<String>& texts) {
    String joined;
    for (const String& text : texts) (joined += text) += u'\n';
    if (!joined.empty()) joined.pop_back();
    return joined;
}

template <std::unsigned_integral Number>
String Write(Number number) {
    return DecimalText(number);
}

String Write(const std::vector<uint8_t>& bytes) { return Base64Encode(bytes); }

String Write(const TypedBinary& value) {
    return HexadecimalText(value.Type) + u';' + Write(value.Data);
}

void Read(std::u16string_view text, String& value) { value = text; }

void Read(std::u16string_view text, std::vector<String>& texts) {
    do {
        const size_t end = std::min(text.find(u'\n'), text.size());
        texts.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    } while (!text.empty());
}

// White space and a sign may precede the digits, and nothing may follow them. "-1" has all bits.
template <std::unsigned_integral Number>
void Read(std::u16string_view text, Number& number) {
    text.remove_prefix(std::min(text.find_first_not_of(u" \t\n\v\f\r"), text.size()));
    const bool is_negative = text.starts_with(u'-');
    if (is_negative || text.starts_with(u'+')) text.remove_prefix(1);

    const std::string digits(text.begin(), text.end());
    const char* const end = digits.data() + digits.size();
    const auto result = std::from_chars(digits.data(), end, number);
    if (result.ec != std::errc() || result.ptr != end)
        throw Error(Messages::CannotReadRegistryValue);
    if (is_negative) number = -number;
}

void Read(std::u16string_view text, std::vector<uint8_t>& bytes) {
    auto decoded = Base64Decode(text);
    if (!decoded) throw Error(Messages::CannotReadRegistryValue);
    bytes = std::move(*decoded);
}

void Read(std::u16string_view text, TypedBinary& value) {
    constexpr size_t kTypeLength = 8;
    uint64_t type;
    if (text.find(u';') != kTypeLength ||
        !ParseNumberText(type, String(text.substr(0, kTypeLength)), 16))
        throw Error(Messages::CannotReadRegistryValue);
    value.Type = type;
    Read(text.substr(kTypeLength + 1), value.Data);
}

// A text that people wrote without quotes is taken whole.
std::u16string_view Unquote(std::u16string_view text) {
    const size_t first = text.find(u'"'), last = text.rfind(u'"');
    return first == last ? text : text.substr(first + 1, last - first - 1);
}

template <class Content>
RegistryValue ReadAs(std::u16string_view text) {
    Content content{};
    Read(text, content);
    return content;
}

// In the order of the variant.
constexpr struct {
    std::u16string_view name;
    RegistryValue (*read)(std::u16string_view text);
} kTypes[] = {
    {u"TString", ReadAs<String>},
    {u"TMultiString", ReadAs<std::vector<String>>},
    {u"Tdword", ReadAs<uint32_t>},
    {u"Tqword", ReadAs<uint64_t>},
    {u"TBinaryValue", ReadAs<std::vector<uint8_t>>},
    {u"TTypedBinaryValue", ReadAs<TypedBinary>},
};

}  // namespace

StoredValue Serialize(const RegistryValue& value) {
    const String text = std::visit([](const auto& content) { return Write(content); }, value);
    return {String(kTypes[value.index()].name), u'"' + text + u'"'};
}

RegistryValue Deserialize(const StoredValue& stored) {
    for (const auto& type : kTypes)
        if (type.name == stored.type) return type.read(Unquote(stored.text));
    throw Error(Messages::InvalidValueType);
}

}  // namespace Common::Registry
