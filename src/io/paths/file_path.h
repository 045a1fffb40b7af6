#pragma once

#include <vector>

#include "core/common/source_location.h"
#include "core/text/utf16.h"

// Paths of files as texts: "/a/b" is the root "/" with the components "a" and "b", and "a/b" the
// same without a root. Several "/" count as one. An empty path is an error. Components keep their
// text: "." and ".." have no meaning here.
//
// A failure is thrown at the caller's place, with the reason in the chain.
namespace VizOdiziv {

struct FilePathParts {
    Common::String root;  // "/", or empty for a relative path
    std::vector<Common::String> components;
};

FilePathParts SplitFilePath(const Common::String& path, Common::Here here = {});  // also "a/b/"
Common::String BuildFilePath(const FilePathParts& parts, Common::Here here = {});

// The last component; "a/" has none.
Common::String ExtractFileName(const Common::String& path, Common::Here here = {});

// The path without its last component: "/a/" for "/a/b" and for "/a/b/". "a" has none.
Common::String ExtractFilePath(const Common::String& path, Common::Here here = {});

// What stands after and before the last "." of the file name; without one it is all base.
Common::String ExtractFileExtension(const Common::String& path, Common::Here here = {});
Common::String ExtractBaseFileName(const Common::String& path, Common::Here here = {});

// An empty extension goes with its ".".
Common::String ReplaceFileExtension(const Common::String& path, const Common::String& extension,
                                    Common::Here here = {});

// The name may be a relative path.
Common::String ConcatFilePath(const Common::String& path, const Common::String& name,
                              Common::Here here = {});

Common::String ExtractRootPath(const Common::String& path, Common::Here here = {});
Common::String ExtractRelativePath(const Common::String& path, Common::Here here = {});
bool IsRelativePath(const Common::String& path, Common::Here here = {});

}  // namespace VizOdiziv
