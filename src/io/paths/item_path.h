#pragma once

#include <memory>
#include <vector>

#include "core/text/utf16.h"

namespace VizOdiziv {

// The path of an item in an archive: names joined by "/", in which "/" and "\" are escaped by "\".
// It never changes, so any thread may use it.
class PathBuilder {
public:
    explicit PathBuilder(Common::String path) : path_(std::move(path)) {}

    // The path of a child, whose name isn't empty.
    std::shared_ptr<PathBuilder> AddChild(const Common::String& name) const;
    Common::String GetChildPath(const Common::String& name) const;

    // The last name, unescaped, and the path without it. An empty path has neither: they throw.
    Common::String GetChild() const;
    std::shared_ptr<PathBuilder> GetParentPath() const;

    Common::String GetPath() const { return path_; }

private:
    const Common::String path_;
};

std::shared_ptr<PathBuilder> CreatePathBuilder(Common::String path);

// All names of a path, unescaped, each with the length of the path up to its end.
struct PathStep {
    Common::String Name;
    size_t End;
};
std::vector<PathStep> SplitPath(std::u16string_view path);

}  // namespace VizOdiziv
