#include "hostdeck/json.h"

#include <json/reader.h>
#include <json/writer.h>
#include <utf8.h>

#include <algorithm>
#include <boost/algorithm/string/case_conv.hpp>
#include <memory>
#include <set>

namespace VizOdiziv::Hostdeck {
namespace {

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

Json::StreamWriterBuilder MakeWriter(const char* indentation) {
    Json::StreamWriterBuilder writer;
    writer["indentation"] = indentation;
    writer["emitUTF8"] = true;
    return writer;
}

// Fails when the text is full, and so does all that is written then.
class FixedBuffer : public std::streambuf {
public:
    explicit FixedBuffer(std::string& text) { setp(text.data(), text.data() + text.size()); }
    size_t GetSize() const { return pptr() - pbase(); }
};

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

std::string WriteJson(const Json::Value& value) {
    return WithValidStrings(Json::writeString(MakeWriter(""), value)) + '\n';
}

std::string WriteStyledJson(const Json::Value& value) {
    return WithValidStrings(Json::writeString(MakeWriter("   "), value)) + '\n';
}

std::string WriteStyledJson(const Json::Value& value, size_t limit) {
    std::string text(limit, 0);
    FixedBuffer buffer(text);
    std::ostream stream(&buffer);
    const std::unique_ptr<Json::StreamWriter> writer(MakeWriter("   ").newStreamWriter());
    writer->write(value, &stream);
    stream << '\n';
    text.resize(buffer.GetSize());
    return WithValidStrings(text);
}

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
    static const std::set<std::string> no{"", "0", "false", "no", "off"};
    if (value.isString()) return !no.contains(boost::to_lower_copy(value.asString()));
    if (value.isArray() || value.isObject()) return !value.empty();
    return value.asBool();
}

void RemoveNulls(Json::Value& value) {
    for (Json::Value& member : value) RemoveNulls(member);
    if (!value.isObject() || value.empty()) return;
    for (const std::string& name : value.getMemberNames())
        if (value[name].isNull()) value.removeMember(name);
    if (value.empty()) value = Json::Value();
}

bool IsSecretName(std::string_view name) {
    const std::string lower = boost::to_lower_copy(std::string(name));
    return lower == "ott" ||
           std::ranges::any_of(
               std::initializer_list<const char*>{"password", "token", "secret", "cookie",
                                                  "authorization"},
               [&](const char* secret) { return lower.find(secret) != lower.npos; });
}

Json::Value HideSecrets(Json::Value value) {
    if (value.isString()) return HideSecretsInUris(value.asString());
    for (auto member = value.begin(); member != value.end(); ++member)
        *member = IsSecretName(member.name()) ? Common::kHidden : HideSecrets(std::move(*member));
    return value;
}

}  // namespace VizOdiziv::Hostdeck
