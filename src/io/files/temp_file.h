#pragma once

#include "core/file/dir.h"

namespace VizOdiziv {

// The directory for temporary files: that of the environment variable APP_TEMP_DIR, otherwise
// /var/lib/Quorvan/Temp. Where it is missing it is created for its owner alone.
std::unique_ptr<Common::rio_dir> OpenTempDirectory();

// A directory that goes with this object, and all that it holds then. Of a symbolic link that
// somebody has put in its place only the link is removed.
class TemporaryFileObject {
public:
    explicit TemporaryFileObject(std::unique_ptr<Common::rio_dir> directory)
        : directory_(std::move(directory)) {}
    ~TemporaryFileObject();
    TemporaryFileObject(const TemporaryFileObject&) = delete;
    TemporaryFileObject& operator=(const TemporaryFileObject&) = delete;

    Common::String GetPath() const;  // ends in "/"
    void Keep() { is_kept_ = true; }

private:
    const std::unique_ptr<Common::rio_dir> directory_;
    bool is_kept_ = false;
};

// A temporary directory inside `parent`. Its name is a new GUID, which takes the place of "{0}" in
// a prefix that is not empty.
//
// With `create` it is there at once, for its owner alone; a name that is taken already throws,
// since all that is there would be removed in the end. Otherwise whoever uses the object creates
// it.
std::unique_ptr<TemporaryFileObject> CreateTemporaryDirectory(Common::rio_dir& parent,
                                                              const Common::String& prefix,
                                                              bool create);

}  // namespace VizOdiziv
