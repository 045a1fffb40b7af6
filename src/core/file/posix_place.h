#pragma once

#include <memory>
#include <string>

#include "core/file/posix_descriptor.h"

namespace Common {

// Where a directory of the local file system lies: at a path that a caller gave, or by its name
// below another place. Users can nest folders without limit, beyond any path that the system takes,
// so a place knows its parent in place of its path.
//
// A path is looked up anew by each operation; nothing stays open. But what is listed there, and
// what is entered from the list, must be one directory, whatever is renamed or mounted meanwhile.
// So each listing begins a walk: a place of its own, which is entered once and held as long as the
// listing or a place below.
//
// All places of a walk share the descriptors of a few directories on the way to the one that was
// entered last. From there the next is near, in whatever order a tree is walked. Threads may use
// places of one walk at once, but two in branches thousands of levels deep should each begin their
// own: they would take turns in going all the way.
class PosixPlace {
public:
    explicit PosixPlace(std::string path);

    // Below a path this begins a walk.
    PosixPlace(std::shared_ptr<PosixPlace> parent, std::string name, bool follows_link);
    PosixPlace(const PosixPlace&) = delete;
    PosixPlace& operator=(const PosixPlace&) = delete;
    ~PosixPlace();

    // A place from which to walk: for a path a new one, for others the place itself. The descriptor
    // is that of the directory, if it is open already.
    static std::shared_ptr<PosixPlace> BeginWalk(std::shared_ptr<PosixPlace> place,
                                                 int descriptor = -1);

    // Goes from directory to directory, or to the very one that was entered here before, whatever
    // has become of its name. Null with errno set when there is no way. Not for a mere path.
    std::shared_ptr<const Descriptor> Enter() const;

    std::string GetPath() const;

    // For errors: of a path that is longer than the system takes, the start.
    const std::string& GetShownPath() const { return *shown_path_; }

    const std::shared_ptr<PosixPlace>& GetParent() const { return parent_; }  // null: of a path
    const std::string& GetName() const { return name_; }                      // or the path
    bool IsPath() const { return !way_; }

    // Whether its name may be a link, which is then shown in place of the directory.
    bool MayBeLink() const { return follows_link_ && (parent_ || IsPath()); }

private:
    struct Way;

    std::shared_ptr<PosixPlace> parent_;
    const std::string name_;
    const std::shared_ptr<const std::string> shown_path_;
    const bool follows_link_;
    const size_t depth_;
    std::shared_ptr<Way> way_;  // null for a mere path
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
