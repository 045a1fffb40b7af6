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
    // With a lock file, the directory is one that was created by CreateTemporaryDirectory.
    explicit TemporaryFileObject(std::unique_ptr<Common::rio_dir> directory,
                                 std::unique_ptr<Common::rio_file> lock = nullptr)
        : directory_(std::move(directory)), lock_(std::move(lock)) {}
    ~TemporaryFileObject();
    TemporaryFileObject(const TemporaryFileObject&) = delete;
    TemporaryFileObject& operator=(const TemporaryFileObject&) = delete;

    Common::String GetPath() const;  // ends in "/"
    void Keep();

private:
    const std::unique_ptr<Common::rio_dir> directory_;
    std::unique_ptr<Common::rio_file> lock_;
    bool is_kept_ = false;
};

// A temporary directory inside `parent`. Its name is a new GUID, which takes the place of "{0}" in
// a prefix that is not empty.
//
// With `create` it is there at once, for its owner alone; a name that is taken already throws,
// since all that is there would be removed in the end. Otherwise whoever uses the object creates
// it.
//
// One that is created holds the file ".remove-when-unlocked", locked until the process ends or the
// directory is removed or kept. So what killed processes have left in `parent` is told from what is
// in use, and goes when others are created there.
std::unique_ptr<TemporaryFileObject> CreateTemporaryDirectory(Common::rio_dir& parent,
                                                              const Common::String& prefix,
                                                              bool create);

}  // namespace VizOdiziv
