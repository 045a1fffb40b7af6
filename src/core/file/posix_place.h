#pragma once

#include <memory>
#include <string>

#include "core/file/posix_descriptor.h"

namespace Common {

// Where a directory of the local file system lies: at a path that a caller gave, or by its name
// below another place. Users can nest folders without limit, beyond any path that the system takes,
// so a place knows its parent in place of its path.
//
// All places below one path share the descriptors of a few directories on the way to the one that
// was entered last. From there the next is near, in whatever order a tree is walked. Threads may
// use places of one tree at once, but two that walk branches thousands of levels deep should each
// begin at a path of its own: they would take turns in going all the way.
class PosixPlace {
public:
    explicit PosixPlace(std::string path);
    PosixPlace(std::shared_ptr<PosixPlace> parent, std::string name, bool follows_link);
    PosixPlace(const PosixPlace&) = delete;
    PosixPlace& operator=(const PosixPlace&) = delete;
    ~PosixPlace();

    // Goes from directory to directory, or to the very one that was entered here before, whatever
    // has become of its name. Null with errno set when there is no way.
    std::shared_ptr<const Descriptor> Enter() const;

    std::string GetPath() const;

    // For errors: of a path that is longer than the system takes, the start.
    const std::string& GetShownPath() const { return *shown_path_; }

    const std::shared_ptr<PosixPlace>& GetParent() const { return parent_; }  // null: of a path
    const std::string& GetName() const { return name_; }                      // or the path

private:
    struct Way;

    std::shared_ptr<PosixPlace> parent_;
    const std::string name_;
    const std::shared_ptr<const std::string> shown_path_;
    const bool follows_link_;
    const size_t depth_;
    const std::shared_ptr<Way> way_;
};

// An entry by its path below a directory, or without one by its whole path. An empty name is none.
struct PosixEntry {
    std::string GetShownPath() const;
    bool operator==(const PosixEntry&) const = default;

    std::shared_ptr<PosixPlace> directory;
    std::string name;
};

std::string JoinPosixPath(std::string directory, const std::string& name);

}  // namespace Common
