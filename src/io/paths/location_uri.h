#pragma once

#include "core/common/source_location.h"
#include "core/uri/uri.h"

// What the URI of an archive's location says by itself. A location in the online storage is told
// by its query, every other one by its path:
//
//     avfs:/online?account=A&computer=C&stream=archive
//     smb://server/share/folder/archive
//
// A file path counts as a URI, and what comes of it is a path again. All throw what the constructor
// of Common::Uri throws; functions with `here` give it as the reason of their own error.
namespace VizOdiziv {

// "Online" are the scheme "avfs" and the path "/online" with no query keys but the known ones.
// Beside an unknown key the first answers false, the second throws CannotResolveFilePath.
bool IsOnlineStorageUri(const Common::String& text);
bool IsQuorvanCloudUri(const Common::String& text);

struct OnlineAccountInfo {
    Common::String Account;
    int32_t AuthProtoVersion;  // 0 to 2, or -1 for one that is not known
};

// Values of the query; empty without the key.
OnlineAccountInfo GetOnlineAccountInfo(const Common::String& text);
Common::String GetOnlineComputerName(const Common::String& text);
Common::String GetOnlineStreamName(const Common::String& text);
Common::String GetUriQueryParameter(const Common::Uri& uri, const Common::String& key);

// Where the last element of a path or address begins, as it is written: behind the last "/", or
// without any behind the last "\". In other paths of this system a "\" belongs to a name.
size_t FindLastElement(const Common::String& text);

// The last element: a file name, or the stream of an online location.
Common::String ExtractUriFileName(const Common::String& text, Common::Here here = {});
Common::String ReplaceUriChild(const Common::String& text, const Common::String& child,
                               Common::Here here = {});

// Not for online locations, whose elements are no path.
Common::String ExtractParentUri(const Common::String& text, Common::Here here = {});
Common::String ConcatUri(const Common::String& base, const Common::String& child,
                         Common::Here here = {});

// A relative path that belongs to the location: "online/A/C", "smb/server/share/folder/archive".
// It never leads out of the folder that it is appended to: ".." ends at the start of the URI's
// path, and a name "." or ".." of a server, account or computer throws CannotResolveFilePath.
Common::String ConvertUriToRelativePath(const Common::String& text);

}  // namespace VizOdiziv
