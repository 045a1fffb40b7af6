#include "io/files/file_open.h"

#include "core/common/exception.h"
#include "io/paths/file_path.h"

namespace VizOdiziv {
namespace {

// For directories that take no path apart.
template <class Dir>
std::pair<std::unique_ptr<Dir>, Common::String> OpenDirOfFileManually(Dir& directory,
                                                                      const Common::String& path) {
    FilePathParts parts = SplitFilePath(path);
    Common::CheckExpression(!parts.components.empty(), "!filePathParts.empty()");
    Common::String name = std::move(parts.components.back());
    parts.components.pop_back();
    const bool is_here = parts.root.empty() && parts.components.empty();
    return {OpenDir(directory, is_here ? u"." : BuildFilePath(parts)), std::move(name)};
}

}  // namespace

template <class Dir>
std::pair<std::unique_ptr<Dir>, Common::String> OpenDirOfFile(Dir& directory,
                                                              const Common::String& path) {
    Common::String name = path;
    if (auto parent = directory.OpenDirOfFile(name)) return {std::move(parent), std::move(name)};
    const Common::Error error = directory.TakeError();
    if (error.FindByCode(Messages::NotSupported.code))
        return OpenDirOfFileManually(directory, path);
    throw Common::Error(Messages::InvalidFile).AddReason(error);
}

template std::pair<std::unique_ptr<Common::i_dir>, Common::String> OpenDirOfFile(
    Common::i_dir&, const Common::String&);
template std::pair<std::unique_ptr<Common::ri_dir>, Common::String> OpenDirOfFile(
    Common::ri_dir&, const Common::String&);
template std::pair<std::unique_ptr<Common::rio_dir>, Common::String> OpenDirOfFile(
    Common::rio_dir&, const Common::String&);

}  // namespace VizOdiziv
