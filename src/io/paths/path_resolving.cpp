/*
 * Checks a path against the file system by opening one component after another, each from the
 * directory opened before. ResolvePath hands over to Resolve, which splits the path, has Walk go
 * through the parts and builds the returned text from them again. When the strategy arranges a
 * refused access, that walk ends and a second one starts from the root with the dummy strategy.
 * NormalizeDirectoryPath stands apart: it takes the full path from a directory object and asks no
 * strategy.
 */
#include "io/paths/path_resolving.h"

#include "core/common/exception.h"
#include "core/common/explain.h"
#include "core/file/file_checks.h"
#include "core/file/posix_dir.h"
#include "io/paths/file_path.h"
#include "io/paths/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::Explain;
using Common::i_dir;
using Common::String;

class DummyAuthenticationStrategy final : public AuthenticationStrategy {
public:
    // With this answer OpenEntry throws InvalidFile with the refusal as its reason, where true
    // would lead to a new walk.
    bool Authenticate() override { return false; }
};

// Gives nothing when access was refused and the strategy has arranged it.
std::unique_ptr<i_dir::iterator> OpenEntry(i_dir& directory, const String& name,
                                           AuthenticationStrategy& strategy) {
    const auto open = [&] {
        auto entry = directory.GetIterator(name);
        if (entry) return entry;
        const Error error = directory.TakeError();
        // The strategy is asked only about a refusal: for another error the first half is already
        // true, and Authenticate is not reached.
        if (!error.FindByCode(Messages::FileAccessDenied.code) || !strategy.Authenticate())
            throw Error(Messages::InvalidFile).AddReason(error);
        return entry;
    };
    return Explain(Messages::CannotOpenFileInDirectory, open, directory.GetDirPath(), name);
}

// False when the strategy has arranged access, so that the walk is to start again.
bool Walk(const FilePathParts& parts, uint32_t allowed_types, AuthenticationStrategy& strategy,
          ResolvedType& type) {
    std::vector<String> names = {parts.root};
    names.insert(names.end(), parts.components.begin(), parts.components.end());

    std::unique_ptr<i_dir> directory = Common::OpenCurrentDirectory();
    for (const String& name : names) {
        const auto entry = OpenEntry(*directory, name, strategy);
        if (!entry) return false;
        const bool is_directory = Common::IsDirectory(entry->GetType());
        // Told by address, not by text, so that of the components "a", "a" only the second counts
        // as the last. If just RT_FILE is allowed, the root and the first "a" must still be
        // directories.
        const uint32_t allowed = &name == &names.back() ? allowed_types : RT_DIRECTORY;
        const ResolvedType found = is_directory ? RT_DIRECTORY : RT_FILE;
        if (!(found & allowed)) throw Error(Messages::UnexpectedFileType);
        type = found;
        if (entry->GetType() == Common::EntryType::SymLink) throw Error(Messages::NotImplemented);
        // By what was checked, not by its name: a link may stand there by now.
        directory = Common::EnsureOpenedFileObject(directory->OpenDir(*entry), *directory);
    }
    return true;
}

String Resolve(const String& path, uint32_t allowed_types, AuthenticationStrategy& strategy,
               ResolvedType& type) {
    type = RT_NONE;
    const auto resolve = [&] {
        if (IsRelativePath(path)) throw Error(Messages::RelativePathNotSupported);
        const FilePathParts parts = SplitFilePath(path);
        if (Walk(parts, allowed_types, strategy, type)) return BuildFilePath(parts);
        // The dummy arranges nothing, so this second walk either succeeds or throws, and the
        // recursion goes no deeper.
        return Resolve(path, allowed_types, *CreateDummyAuthenticationStrategy(), type);
    };
    return Explain(Messages::CannotResolveFilePath, resolve, path);
}

}  // namespace

std::unique_ptr<AuthenticationStrategy> CreateDummyAuthenticationStrategy() {
    return std::make_unique<DummyAuthenticationStrategy>();
}

String ResolvePath(const String& path, uint32_t allowed_types,
                   std::unique_ptr<AuthenticationStrategy> strategy, ResolvedType* type,
                   Common::Here here) {
    // Takes the type for callers who pass no pointer, so that Resolve can write it without a
    // check.
    ResolvedType ignored;
    const auto resolve = [&] {
        Common::CheckExpression(strategy != nullptr, "AuthStrategy.get()");
        return Resolve(path, allowed_types, *strategy, type ? *type : ignored);
    };
    return Explain({Messages::CannotResolvePath, here}, resolve, path);
}

String NormalizeDirectoryPath(const String& path, Common::Here here) {
    return NormalizeDirectoryPath(*Common::OpenCurrentDirectory(), path, here);
}

String NormalizeDirectoryPath(i_dir& base, const String& path, Common::Here here) {
    const auto directory = Common::EnsureOpenedFileObject(base.OpenDir(path), base);
    return GetFullPath(*directory, here);
}

}  // namespace VizOdiziv
