#pragma once

#include <memory>

#include "core/text/utf16.h"

namespace VizOdiziv {

// The path of an item in an archive: names joined by "/", in which "/" and "\" are escaped by "\".
// It never changes, so any thread may use it.
class PathBuilder {
public:
    explicit PathBuilder(Common::String path) : path_(std::move(path)) {}

    std::shared_ptr<PathBuilder> AddChild(const Common::String& name) const;  // not empty

    // The last name, unescaped, and the path without it. An empty path has neither: they throw.
    Common::String GetChild() const;
    std::shared_ptr<PathBuilder> GetParentPath() const;

    Common::String GetPath() const { return path_; }

private:
    const Common::String path_;
};

std::shared_ptr<PathBuilder> CreatePathBuilder(Common::String path);

}  // namespace VizOdiziv
