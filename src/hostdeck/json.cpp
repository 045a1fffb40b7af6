#include "hostdeck/json.h"

#include <json/reader.h>
#include <json/writer.h>
#include <utf8.h>

#include <algorithm>
#include <memory>

namespace VizOdiziv::Hostdeck {
namespace {

constexpr char kHidden[] = "<hidden>";

void AppendString(std::string& out, std::string_view string) {
    if (utf8::is_valid(string.begin(), string.end())) {
        out += string;
        return;
    }
    for (const unsigned char byte : string) utf8::append(char32_t{byte}, std::back_inserter(out));
}

// jsoncpp writes strings as they are, UTF-8 or not.
std::string WithValidStrings(const std::string& json) {
    if (utf8::is_valid(json.begin(), json.end())) return json;
    std::string valid;
    size_t begin = 0;  // of a string, or of what stands between two
    for (size_t i = 0; i < json.size(); ++i) {
        if (json[i] == '\\') {
            ++i;
        } else if (json[i] == '"') {
            AppendString(valid, std::string_view(json).substr(begin, i - begin));
            valid += '"';
            begin = i + 1;
        }
    }
    return valid + json.substr(begin);
}

std::string Write(const Json::Value& value, const char* indentation) {
    Json::StreamWriterBuilder writer;
    writer["indentation"] = indentation;
    writer["emitUTF8"] = true;
    return WithValidStrings(Json::writeString(writer, value)) + '\n';
}

}  // namespace

bool ParseJson(std::string_view text, Json::Value& value, std::string* errors) {
    static const Json::CharReaderBuilder builder = [] {
        Json::CharReaderBuilder settings;
        settings["collectComments"] = false;
        settings["stackLimit"] = 100;
        return settings;
    }();
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    try {
        return reader->parse(text.data(), text.data() + text.size(), &value, errors);
    } catch (const Json::Exception& too_deep) {
        if (errors) *errors = too_deep.what();
        return false;
    }
}

std::string WriteJson(const Json::Value& value) { return Write(value, ""); }
std::string WriteStyledJson(const Json::Value& value) { return Write(value, "   "); }

const Json::Value& GetMember(const Json::Value& object, const char* name) {
    const Json::Value* member =
        object.isObject() ? object.find(name, name + std::string_view(name).size()) : nullptr;
    return member ? *member : Json::Value::nullSingleton();
}

bool HasMember(const Json::Value& object, const char* name) {
    return object.isObject() && object.isMember(name);
}

const Json::Value& GetFirst(const Json::Value& array) {
    return array.isArray() && !array.empty() ? array[0] : Json::Value::nullSingleton();
}

std::string ToText(const Json::Value& value) {
    if (value.isNumeric() || value.isArray() || value.isObject())
        throw Json::LogicError("Type is not convertible to string");
    return value.asString();
}

bool ToBool(const Json::Value& value) {
    if (value.isString()) return !value.asString().empty();
    if (value.isArray() || value.isObject()) return !value.empty();
    return value.asBool();
}

bool IsSecretName(std::string_view name) {
    std::string lower(name);
    std::ranges::transform(lower, lower.begin(), [](unsigned char c) { return std::tolower(c); });
    return lower == "ott" ||
           std::ranges::any_of(
               std::initializer_list<const char*>{"password", "token", "secret", "cookie",
                                                  "authorization"},
               [&](const char* secret) { return lower.find(secret) != lower.npos; });
}

Json::Value HideSecrets(const Json::Value& value) {
    if (value.isString()) return HideSecretsInUris(value.asString());
    Json::Value shown = value;
    if (value.isArray())
        for (Json::Value& element : shown) element = HideSecrets(element);
    if (value.isObject())
        for (const std::string& name : value.getMemberNames())
            shown[name] = IsSecretName(name) ? Json::Value(kHidden) : HideSecrets(value[name]);
    return shown;
}

std::string HideSecretsInUris(std::string text) {
    for (size_t start = 0; (start = text.find("://", start)) != text.npos; start += 3) {
        const size_t end = text.find_first_of("/?# \t\n\"", start + 3);
        const size_t at = text.rfind('@', end);
        const size_t colon = text.find(':', start + 3);
        if (at != text.npos && colon < at) text.replace(colon + 1, at - colon - 1, kHidden);
    }
    return text;
}

}  // namespace VizOdiziv::Hostdeck
