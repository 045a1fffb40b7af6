#pragma once

#include <json/value.h>

#include <string>
#include <string_view>

#include "core/uri/hide_secrets.h"

// What the add-on's messages need beyond jsoncpp. Texts are UTF-8.
namespace VizOdiziv::Hostdeck {

// False for a text that is no JSON, and for one nested deeper than 100 levels: it may come from
// people who mean harm, and whoever walks a value recurses. Comments are skipped. `errors` receives
// what is wrong, if it isn't null.
bool ParseJson(std::string_view text, Json::Value& value, std::string* errors = nullptr);

// On one line, or indented for people; a line feed ends both. Members are sorted by their names.
// Strings that aren't UTF-8 are written as if each byte was a character.
std::string WriteJson(const Json::Value& value);
std::string WriteStyledJson(const Json::Value& value);
std::string WriteStyledJson(const Json::Value& value, size_t limit);  // only its beginning

// A member of an object; more names lead on from there. One that is missing is null; what is no
// object has none.
const Json::Value& GetMember(const Json::Value& object, const char* name);
template <class... Names>
const Json::Value& GetMember(const Json::Value& object, const char* name, const Names&... inner) {
    return GetMember(GetMember(object, name), inner...);
}
bool HasMember(const Json::Value& object, const char* name);
const Json::Value& GetFirst(const Json::Value& array);  // element, in the same way

// Conversions of values that others chose. Null is "" and false. A number, an array or an object is
// no text and throws Json::LogicError, as jsoncpp does for what is no number. What isn't empty or
// zero is true, unless it is a text that says no, like "false" or "off".
std::string ToText(const Json::Value& value);
bool ToBool(const Json::Value& value);

// Takes out members that are null, and objects that have nothing else: a panel may write so what it
// doesn't set.
void RemoveNulls(Json::Value& value);

// What may be traced of a value: passwords, tokens and the like are "<hidden>", whether a member or
// a header has their name or a URI holds them. Of a long text only the beginning is.
bool IsSecretName(std::string_view name);
Json::Value HideSecrets(Json::Value value);
using Common::HideSecretsInUris;

}  // namespace VizOdiziv::Hostdeck
