#include "io/files/create_directory.h"

#include "core/file/directory_tree.h"
#include "io/files/file_open.h"

namespace VizOdiziv {

std::unique_ptr<Common::rio_dir> CreateDirectoryRecursively(Common::rio_dir& parent,
                                                            const Common::String& path) {
    auto directory = OpenDir(parent, path);
    if (const Common::Error error = Common::MakeDirectoryTree(*directory))
        throw Common::Error(Messages::CannotCreateFile).AddReason(error);
    return directory;
}

}  // namespace VizOdiziv
