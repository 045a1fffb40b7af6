#include "archive/items/property_tree.h"

#include <boost/core/demangle.hpp>
#include <cstring>

#include "archive/items/messages.h"
#include "core/common/checked_cast.h"
#include "core/common/exception.h"
#include "core/text/number_text.h"
#include "core/text/strict_utf8.h"
#include "core/text/to_guid.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

template <class Value>
constexpr bool kIsText =
    std::is_same_v<Value, Common::String> || std::is_same_v<Value, std::string>;

template <class Target>
Target FromBytes(const Bytes& bytes) {
    using Common::CheckExpression;
    Target value{};
    if constexpr (kIsText<Target>) {
        constexpr size_t unit = sizeof(typename Target::value_type);
        CheckExpression(bytes.size() % unit == 0, "!(size % sizeof(ValueType))");
        value.resize(bytes.size() / unit);
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<uint8_t*>(value.data()));
    } else if constexpr (std::is_same_v<Target, bool>) {
        value = FromBytes<uint8_t>(bytes) != 0;
    } else {
        const bool is_guid = std::is_same_v<Target, Common::Guid>;
        CheckExpression(bytes.size() == sizeof value,
                        is_guid ? "size == sizeof(Common::Guid)" : "size == sizeof(DataType)");
        std::memcpy(&value, bytes.data(), sizeof value);
    }
    return value;
}

template <class Source>
Bytes ToBytes(const Source& value) {
    if constexpr (kIsText<Source>) {
        const auto* const data = reinterpret_cast<const uint8_t*>(value.data());
        return {data, data + value.size() * sizeof value[0]};
    } else {
        const auto* const data = reinterpret_cast<const uint8_t*>(&value);
        return {data, data + sizeof value};
    }
}

// Nothing where the target has no such value.
template <class Target, class Source>
std::optional<Target> Convert(const Source& value) {
    if constexpr (std::is_same_v<Target, Source>) {
        return value;
    } else if constexpr (std::is_same_v<Source, Bytes>) {
        return FromBytes<Target>(value);
    } else if constexpr (std::is_same_v<Target, Bytes>) {
        return ToBytes(value);
    } else if constexpr (std::is_same_v<Target, std::string>) {
        return Common::ToString(value);
    } else if constexpr (std::is_same_v<Target, Common::String>) {
        return Common::ConvertFromUtf8(Common::ToString(value));
    } else if constexpr (std::is_same_v<Target, Common::Guid>) {
        if constexpr (kIsText<Source>) return Common::ToGuid(value);
        return {};
    } else if constexpr (std::is_same_v<Source, Common::Guid>) {
        if constexpr (std::is_same_v<Target, bool>) return Common::IsGuidNotNull(value);
        return {};
    } else {
        uint64_t number = 0;
        if constexpr (!kIsText<Source>)
            number = value;
        else if (!Common::TryParseDecimal(value, number))
            return {};
        if constexpr (std::is_same_v<Target, bool>)
            return number != 0;
        else
            return Common::CheckedCast<Target>(number);
    }
}

template <class Value>
std::string GetTypeName(const Value&) {
    return boost::core::demangle(typeid(Value).name());
}

// The answer of the comparison in a type to which both can be converted; false when there is none.
template <class Comparison>
bool CompareInOneType(const PropertyValueType& left, const PropertyValueType& right,
                      Comparison compare) {
    if (left.index() == right.index()) {
        return std::visit(
            [&]<class Value>(const Value& value) { return compare(value, std::get<Value>(right)); },
            left);
    }
    const auto has = [&]<class Value>(const Value&) {
        return std::holds_alternative<Value>(left) || std::holds_alternative<Value>(right);
    };
    const auto compare_as = [&]<class Value>(const Value&) {
        return compare(ExtractPropertyValue<Value>(left), ExtractPropertyValue<Value>(right));
    };
    if (has(Common::Guid())) return !has(uint64_t()) && !has(bool()) && compare_as(Common::Guid());
    if (has(Bytes())) return compare_as(Bytes());
    if (has(Common::String())) return compare_as(Common::String());
    if (has(std::string())) return compare_as(std::string());
    return compare_as(uint64_t());
}

}  // namespace

template <class Target>
Target ExtractPropertyValue(const PropertyValueType& value, Common::Here here) {
    return std::visit(
        [&](const auto& held) {
            auto converted = Convert<Target>(held);
            if (converted) return *std::move(converted);
            throw Common::Error(Common::RaisedText(Messages::PropertyNotConvertible, here),
                                GetTypeName(Target()), GetTypeName(held));
        },
        value);
}

template uint64_t ExtractPropertyValue(const PropertyValueType&, Common::Here);
template uint32_t ExtractPropertyValue(const PropertyValueType&, Common::Here);
template bool ExtractPropertyValue(const PropertyValueType&, Common::Here);
template Common::String ExtractPropertyValue(const PropertyValueType&, Common::Here);
template std::string ExtractPropertyValue(const PropertyValueType&, Common::Here);
template Bytes ExtractPropertyValue(const PropertyValueType&, Common::Here);
template Common::Guid ExtractPropertyValue(const PropertyValueType&, Common::Here);

const PropertyValueType& GetTreeProperty(const PropertyTree& tree, std::string_view name,
                                         Common::Here here) {
    const auto found = tree.find(name);
    if (found != tree.end()) return found->second;
    throw Common::Error(Common::RaisedText(Messages::RequiredPropertyMissing, here),
                        std::string(name));
}

bool AreEqualPropertyValues(const PropertyValueType& left, const PropertyValueType& right) {
    return CompareInOneType(left, right, std::equal_to<>());
}

bool ComparePropertyValues(const PropertyValueType& left, const PropertyValueType& right) {
    return CompareInOneType(left, right, std::less<>());
}

}  // namespace VizOdiziv
