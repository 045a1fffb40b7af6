/*
 * Checks and expands the name patterns of tape sets, and takes tape locations apart.
 * CheckPatternSyntax scans a pattern token by token and throws at the first one it doesn't accept.
 * FormatTapeSetName runs that check first, so nothing is replaced in a faulty pattern, and then
 * formats the date tokens that the check collected. SplitTapeLocation is independent of this: it
 * cuts the head off a location's query and then the IDs from its end.
 */
#include "backup/tape_names.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "backup/messages.h"
#include "core/common/error.h"
#include "core/text/string_utils.h"
#include "core/text/tokens.h"

namespace Backup::Utils {
namespace {

using Common::Error;
using Common::String;

// The order counts: FormatTapeSetName pairs the indices 0 to 2 with the resource name, resource
// type and backup type.
constexpr const char16_t* kValueVariables[] = {u"[Resource Name]", u"[Resource Type]",
                                               u"[Backup Type]"};
constexpr struct {
    const char16_t* name;
    const char* format;
} kDateVariables[] = {
    {u"[Day]", "%d"},   {u"[Weekday]", "%A"},   {u"[Weekday Num]", "%w"}, {u"[Week]", "%W"},
    {u"[Month]", "%B"}, {u"[Month Num]", "%m"}, {u"[Year]", "%Y"},        {u"[Date]", "%Y-%m-%d"},
};

bool IsVariable(const String& token) {
    return std::ranges::count(kValueVariables, token) != 0 ||
           std::ranges::any_of(kDateVariables,
                               [&](const auto& variable) { return variable.name == token; });
}

// "[%H-%M]" passes, while "[Foo]" has no percent sign and is refused. As only printable ASCII
// passes, the UTF-8 form has one byte for each character.
bool IsDateToken(const String& token) {
    return token.find(u'%') != token.npos &&
           std::all_of(token.begin(), token.end(),
                       [](char16_t c) { return c >= 0x20 && c <= 0x7E; });
}

// Empty when the result is longer than 255 bytes.
String FormatTime(const std::tm& time, const std::string& format) {
    char text[256];
    // strftime returns 0 when the text and its terminating NUL don't fit, and leaves the buffer
    // undefined; the string takes its length from that result.
    return Common::Utf16FromUtf8(
        std::string(text, std::strftime(text, sizeof text, format.c_str(), &time)));
}

// Gives the next piece in brackets, brackets included, and leaves the position behind it; empty
// when there is none.
String NextToken(const String& pattern, size_t& position) {
    constexpr const char16_t* kBrackets = u"[]";
    const size_t open = pattern.find_first_of(kBrackets, position);
    if (open == pattern.npos) return {};
    if (pattern[open] == u']') throw Error(Messages::NoOpeningBracket, pattern.substr(open));
    // Brackets don't nest, so a second opening one before the closing one is an error. In "Set
    // [Date]" the brackets are at 4 and 9, and the next search starts at 10.
    const size_t close = pattern.find_first_of(kBrackets, open + 1);
    if (close == pattern.npos || pattern[close] == u'[')
        throw Error(Messages::NoClosingBracket, pattern.substr(open));
    position = close + 1;
    return pattern.substr(open, position - open);
}

}  // namespace

void CheckPatternSyntax(const String& pattern, std::vector<String>* date_tokens) {
    size_t position = 0;
    for (String token; !(token = NextToken(pattern, position)).empty();) {
        if (IsVariable(token)) continue;
        if (!IsDateToken(token)) throw Error(Messages::UnknownTapeSetVariable, token);
        if (date_tokens) date_tokens->push_back(token);
    }
}

String FormatTapeSetName(const String& pattern, const TapeSetNameValues& values) {
    std::vector<String> date_tokens;
    CheckPatternSyntax(pattern, &date_tokens);

    // The time is taken once, so that all parts of a name belong to the same moment.
    const std::time_t now = std::time(nullptr);
    std::tm local = {};
    localtime_r(&now, &local);

    Core::TokenReplacer replacer;
    replacer.Add(kValueVariables[0], values.ResourceName);
    replacer.Add(kValueVariables[1], values.ResourceType);
    replacer.Add(kValueVariables[2], values.BackupType);
    for (const auto& [name, format] : kDateVariables) replacer.Add(name, FormatTime(local, format));
    for (const String& token : date_tokens) {
        const std::string format = Common::Utf8FromUtf16(token);
        // The token is replaced with its brackets, but strftime gets the format without them:
        // "[%H-%M]" has 7 characters, of which the 5 inner ones remain.
        replacer.Add(token, FormatTime(local, format.substr(1, format.size() - 2)));
    }
    Core::AnalyzeTokens(pattern, replacer.GetTokens(), replacer);
    return replacer.GetResult();
}

TapeLocationParts SplitTapeLocation(const Common::Uri& location) {
    String path = location.GetQuery();
    const size_t head_size = path.find(u'\\');
    TapeLocationParts parts;
    if (head_size == path.npos) {
        parts.Head = Common::ToUpper(path);
        return parts;
    }
    parts.Head = path.substr(0, head_size);
    path.erase(0, head_size);
    const auto take_id = [&path] {
        constexpr size_t kIdSize = 36;
        const size_t separator = path.rfind(u'\\');
        if (separator == path.npos || path.size() - separator - 1 != kIdSize) return String();
        const String id = path.substr(separator + 1);
        path.erase(separator);
        return id;
    };
    // The last ID comes off first. With a single ID the second call finds none, and the swap below
    // moves the one found to FirstId. If the last part is no ID, the path stays as it is and the
    // second call finds nothing either.
    parts.SecondId = take_id();
    parts.FirstId = take_id();
    if (parts.FirstId.empty()) std::swap(parts.FirstId, parts.SecondId);
    if (!path.empty() && !parts.FirstId.empty()) path += u'\\';
    parts.Path = path;
    parts.Fragment = Common::ToUpper(location.GetFragment());
    return parts;
}

}  // namespace Backup::Utils
