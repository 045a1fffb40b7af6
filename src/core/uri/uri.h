#pragma once

#include "core/text/utf16.h"
#include "core/uri/uri_parser.h"

namespace Common {

// A URI in its parts, all unescaped. The values in a query are escaped once more, since "&" may
// stand in them: ParseUriQuery and BuildUriQuery (uri_escaping.h) see to that.
//
//     Common::Uri uri(u"smb://user@server:445/share/folder?key=value");
//     uri.SetPath(uri.GetPath() + u"/archive");
//     uri.ToText();
class Uri {
public:
    // Takes a file path for a "file" URI: one of this system, one with a drive letter or server
    // name, any text without a scheme. In "ftp" and "smb" URIs nothing but "%" needs an escape, so
    // they have no fragment. Throws what ParseUriComponents throws, and UriIsEmpty.
    explicit Uri(const String& text);

    String GetScheme() const { return parts_.scheme; }
    String GetHost() const { return parts_.host; }
    uint32_t GetPort() const { return parts_.port; }  // kNoPort without one
    String GetPath() const { return parts_.path; }
    String GetQuery() const { return parts_.query; }
    String GetFragment() const { return parts_.fragment; }

    // A value is checked by ToText, not here.
    void SetScheme(const String& scheme) { Set(parts_.scheme, scheme); }
    void SetHost(const String& host) { Set(parts_.host, host); }
    void SetPath(const String& path) { Set(parts_.path, path); }
    void SetQuery(const String& query) { Set(parts_.query, query); }

    // The escaped text. User and port are left out without a host. Throws IncorrectUriComponent for
    // a path that would read as a host and, after a change, what the constructor throws.
    String ToText() const;

private:
    void Set(String& part, const String& value) {
        part = value;
        changed_ = true;
    }

    UriComponents parts_;
    bool changed_ = false;
};

}  // namespace Common
