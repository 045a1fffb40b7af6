#include "io/paths/location_uri.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "core/common/explain.h"
#include "core/text/number_text.h"
#include "core/text/string_utils.h"
#include "core/uri/hide_secrets.h"
#include "core/uri/uri_escaping.h"
#include "io/paths/file_path.h"
#include "io/paths/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::Explain;
using Common::Here;
using Common::RaisedText;
using Common::String;
using Common::Uri;

// In the text of an error, where no password may stand.
struct ShownUri {
    const String& text;
};
String ToUtf16String(const ShownUri& uri) { return Common::HideSecretsInUris(uri.text); }

Common::UriQuery ParseQuery(const Uri& uri) {
    Common::UriQuery query;
    Common::ParseUriQuery(uri.GetQuery(), query);
    return query;
}

bool NamesOnlineStorage(const Uri& uri) {
    return uri.GetScheme() == u"avfs" && uri.GetPath() == u"/online";
}

bool HasOnlineKeysAlone(const Uri& uri) {
    constexpr std::u16string_view kKeys[] = {
        u"provider", u"storage",      u"account",          u"computer",
        u"stream",   u"slice_offset", u"authProtoVersion",
    };
    return std::ranges::all_of(ParseQuery(uri), [&](const auto& parameter) {
        return std::ranges::find(kKeys, parameter.first) != std::end(kKeys);
    });
}

Error MakeQueryError(const Uri& uri) {
    return Error(Messages::IncompatibleUriQuery, uri.GetQuery());
}

// Whether the text is a plain path, which Uri reads as a "file" URI.
bool IsFilePath(const Uri& uri, const String& text) {
    return uri.GetScheme() == u"file" && Common::ToLower(text.substr(0, 5)) != u"file:";
}

String WithPath(Uri uri, const String& path) {
    uri.SetPath(path);
    return uri.ToText();
}

// What "." and ".." leave of a path. At its start ".." leads nowhere.
std::vector<String> ResolveDots(const std::vector<String>& components) {
    std::vector<String> resolved;
    for (const String& component : components) {
        if (component == u"..") {
            if (!resolved.empty()) resolved.pop_back();
        } else if (component != u".") {
            resolved.push_back(component);
        }
    }
    return resolved;
}

}  // namespace

bool IsOnlineStorageUri(const String& text) {
    if (text.empty()) return false;
    const Uri uri(text);
    return NamesOnlineStorage(uri) && HasOnlineKeysAlone(uri);
}

bool IsQuorvanCloudUri(const String& text) {
    const Uri uri(text);
    if (!NamesOnlineStorage(uri)) return false;
    if (!HasOnlineKeysAlone(uri)) throw Error(Messages::CannotResolveFilePath, ShownUri{text});
    return true;
}

OnlineAccountInfo GetOnlineAccountInfo(const String& text) {
    const Uri uri(text);
    const auto version =
        static_cast<uint16_t>(Common::ParseDecimal(GetUriQueryParameter(uri, u"authProtoVersion")));
    return {GetUriQueryParameter(uri, u"account"), version <= 2 ? version : -1};
}

String GetOnlineComputerName(const String& text) {
    return GetUriQueryParameter(Uri(text), u"computer");
}

String GetOnlineStreamName(const String& text) {
    return GetUriQueryParameter(Uri(text), u"stream");
}

String GetUriQueryParameter(const Uri& uri, const String& key) { return ParseQuery(uri)[key]; }

size_t FindLastElement(const String& text) {
    const size_t slash = text.rfind(u'/');
    return (slash == text.npos ? text.rfind(u'\\') : slash) + 1;  // 0 without either
}

String ExtractUriFileName(const String& text, Here here) {
    const auto extract = [&] {
        const Uri uri(text);
        if (IsQuorvanCloudUri(text)) {
            String stream = GetUriQueryParameter(uri, u"stream");
            if (stream.empty()) throw MakeQueryError(uri);
            return stream;
        }
        String path = uri.GetPath();
        path.erase(0, FindLastElement(path));
        if (path.empty()) throw Error(Messages::PathComponentEmpty);
        return path;
    };
    return Explain(RaisedText(Messages::CannotExtractUriFileName, here), extract, ShownUri{text});
}

String ReplaceUriChild(const String& text, const String& child, Here here) {
    const auto replace = [&] {
        if (!IsQuorvanCloudUri(text)) return ConcatUri(ExtractParentUri(text, here), child, here);
        Uri uri(text);
        Common::UriQuery query = ParseQuery(uri);
        if (query[u"stream"].empty()) throw MakeQueryError(uri);
        query[u"stream"] = child;
        uri.SetQuery(Common::BuildUriQuery(query));
        return uri.ToText();
    };
    return Explain(RaisedText(Messages::CannotReplaceUriChild, here), replace, ShownUri{text});
}

String ExtractParentUri(const String& text, Here here) {
    const auto extract = [&] {
        const Uri uri(text);
        if (IsFilePath(uri, text)) return ExtractFilePath(text);
        String path = uri.GetPath();
        if (uri.GetScheme() == u"file") return WithPath(uri, ExtractFilePath(path));
        if (path.ends_with(u'/')) path.pop_back();
        if (path.empty()) throw Error(Messages::PathComponentEmpty);
        path.erase(path.rfind(u'/') + 1);
        return WithPath(uri, path.empty() ? u"/" : path);
    };
    return Explain(RaisedText(Messages::CannotExtractParentUri, here), extract, ShownUri{text});
}

String ConcatUri(const String& base, const String& child, Here here) {
    const auto concatenate = [&] {
        const Uri uri(base);
        if (IsFilePath(uri, base)) return ConcatFilePath(base, child);
        String path = uri.GetPath();
        if (uri.GetScheme() == u"file") return WithPath(uri, ConcatFilePath(path, child));
        if (child.empty()) throw Error(Messages::PathComponentEmpty);
        if (!path.ends_with(u'/')) path += u'/';
        return WithPath(uri, path + child);
    };
    return Explain(RaisedText(Messages::CannotConcatUri, here), concatenate, ShownUri{base}, child);
}

String ConvertUriToRelativePath(const String& text) {
    const Uri uri(text);
    std::vector<String> names;  // of the folders above the URI's path
    std::vector<String> path;
    if (IsQuorvanCloudUri(text)) {
        names = {u"online", GetUriQueryParameter(uri, u"account"),
                 GetUriQueryParameter(uri, u"computer")};
        names.erase(std::ranges::find(names, u""), names.end());
    } else {
        const String scheme = uri.GetScheme();
        if (scheme != u"avfs" && scheme != u"file" && !uri.GetHost().empty())
            names = {scheme, uri.GetHost()};
        if (!uri.GetPath().empty()) path = SplitFilePath(uri.GetPath()).components;
    }
    for (const String& name : names)
        if (name == u"." || name == u"..")
            throw Error(Messages::CannotResolveFilePath, ShownUri{text});
    std::ranges::copy(ResolveDots(path), std::back_inserter(names));
    return names.empty() ? String() : BuildFilePath({{}, names});
}

}  // namespace VizOdiziv
