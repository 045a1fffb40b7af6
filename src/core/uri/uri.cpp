#include "core/uri/uri.h"

#include "core/common/error.h"
#include "core/text/string_utils.h"
#include "core/uri/messages.h"
#include "core/uri/uri_escaping.h"

namespace Common {
namespace {

bool IsPosixAbsolutePath(const String& text) {
    return text.starts_with(u'/') && !text.starts_with(u"//");
}

bool BeginsWithTwoSeparators(const String& text) {
    return text.size() > 1 && IsPathSeparator(text[0]) && IsPathSeparator(text[1]);
}

// A letter, then letters, digits and marks before a colon. One letter alone names a drive.
bool HasUriScheme(const String& text) {
    const size_t end = text.find_first_not_of(
        u"+-.0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz");
    return end != text.npos && end > 1 && text[end] == u':' && text[0] >= u'A';
}

bool IsFtpOrSmbUri(const String& text) {
    const String scheme = ToLower(text.substr(0, 4));
    return scheme == u"ftp:" || scheme == u"smb:";
}

String ToUriText(const String& text) {
    // The empty host keeps a backslash behind the first "/" from introducing one.
    if (IsPosixAbsolutePath(text)) return u"file://" + EscapeUri(text, kKeepSeparators);
    if (IsFtpOrSmbUri(text))
        return EscapeUri(text,
                         kKeepSeparators | kKeepQuestionMark | kKeepColon | kKeepAt | kKeepPercent);
    if (HasUriScheme(text)) return text;
    return u"file:" + EscapeUri(text, kKeepSeparators | kKeepColon);
}

UriComponents ParseUri(const String& text) {
    if (text.empty()) throw Error(Messages::UriIsEmpty);
    return ParseUriComponents(Utf8FromUtf16(ToUriText(text)));
}

String UnparseUri(const UriComponents& uri) {
    constexpr uint32_t kAuthority = kKeepAmpersand | kKeepEqualsSign | kKeepPlus;
    constexpr uint32_t kQuery = kKeepSeparators | kKeepQuestionMark | kKeepColon;

    String text = uri.scheme + u':';
    if (!uri.host.empty()) {
        text += u"//";
        if (!uri.user.empty()) text += EscapeUri(uri.user, kAuthority) + u'@';
        text += EscapeUri(uri.host, kAuthority);
        if (uri.port != kNoPort) text += Format(u":{0}", uri.port);
        if (!uri.path.empty() && !IsPathSeparator(uri.path[0])) text += u'/';
    } else if (BeginsWithTwoSeparators(uri.path)) {
        if (!IsPosixAbsolutePath(uri.path))
            throw Error(Messages::IncorrectUriComponent).With("string", uri.path);
        text += u"//";  // the empty host that ToUriText gave it
    }
    text += EscapeUri(
        uri.path, IsPosixAbsolutePath(uri.path) ? kKeepSeparators : kKeepSeparators | kKeepColon);
    if (!uri.query.empty()) text += u'?' + EscapeUri(uri.query, kQuery);
    if (!uri.fragment.empty()) text += u'#' + EscapeUri(uri.fragment, kQuery);
    return text;
}

}  // namespace

Uri::Uri(const String& text) : parts_(ParseUri(text)) {}

String Uri::ToText() const {
    const String text = UnparseUri(parts_);
    if (changed_) ParseUri(text);
    return text;
}

}  // namespace Common
