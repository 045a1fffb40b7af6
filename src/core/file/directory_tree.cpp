#include "core/file/directory_tree.h"

#include <cerrno>
#include <vector>

namespace Common {
namespace {

// Whether there is a directory, or a link to one, which only shows when it is listed.
bool IsThere(rio_dir& directory) {
    const auto self = directory.GetSelfIterator();
    const bool is_link = self && self->GetType() == EntryType::SymLink;
    const bool is_there =
        is_link ? directory.GetIterator() != nullptr : self && IsDirectory(self->GetType());
    directory.SetError({});
    return is_there;
}

// Creates one directory; one that is there already is as good.
Error CreateOne(rio_dir& directory) {
    directory.CreateDir(u".");
    Error error = directory.TakeError();
    const bool exists = error.FindByCode(Messages::FileExists.code) && IsThere(directory);
    return exists ? Error() : error;
}

// The directory around another; none at the top of the name space.
std::unique_ptr<rio_dir> OpenParent(rio_dir& directory) {
    auto parent = directory.OpenDir(u"..");
    directory.SetError({});
    const bool is_around = parent && parent->CompareDir(directory) == i_dir::Relation::Inside &&
                           !parent->GetDirPath().empty();
    return is_around ? std::move(parent) : nullptr;
}

Error CreateWithParents(rio_dir& directory) {
    std::vector<std::unique_ptr<rio_dir>> parents;  // that are missing, from the inner to the outer
    Error error = CreateOne(directory);
    while (error.FindByCode(Messages::FileNotFound.code)) {
        auto parent = OpenParent(parents.empty() ? directory : *parents.back());
        if (!parent) return error;
        error = CreateOne(*parent);
        parents.push_back(std::move(parent));
    }
    for (; !error && !parents.empty(); parents.pop_back())
        error = CreateOne(parents.size() > 1 ? *parents[parents.size() - 2] : directory);
    return error;
}

void KeepFirst(Error& first, Error next) {
    if (!first) first = std::move(next);
}

bool IsUnlisted(EntryType type) { return IsDirectory(type) && !IsListedDirectory(type); }

struct DoomedDir {
    std::unique_ptr<rio_dir> directory;
    bool is_emptied;  // or is not to be listed
};

// Removes the files of a directory but one, and adds its directories to the list.
void RemoveFiles(rio_dir& directory, const String& kept, std::vector<DoomedDir>& doomed,
                 Error& error) {
    const auto entry = directory.GetIterator();
    if (!entry) return KeepFirst(error, directory.TakeError());

    std::vector<String> files;  // not removed while the directory is being read
    for (; entry->IsOk(); entry->Next()) {
        const EntryType type = entry->GetType();
        if (Error failure = entry->TakeError()) {  // where types aren't listed: it may be gone
            if (failure.GetCode() != Messages::FileNotFound.code)
                KeepFirst(error, std::move(failure));
        } else if (!IsDirectory(type)) {
            if (entry->GetName() != kept) files.push_back(entry->GetName());
        } else if (type == EntryType::Directory || IsUnlisted(type)) {
            if (auto inner = directory.OpenDir(*entry))
                doomed.push_back({std::move(inner), IsUnlisted(type)});
            else
                KeepFirst(error, directory.TakeError());
        }
    }
    Error end = entry->TakeError();
    if (end.GetCode() != Messages::EndOfFile.code) KeepFirst(error, std::move(end));

    for (const String& name : files) {
        directory.Remove(name);
        KeepFirst(error, directory.TakeError());
    }
}

}  // namespace

Error MakeDirectoryTree(rio_dir& directory) {
    return IsThere(directory) ? Error() : CreateWithParents(directory);
}

Error FlushDirectory(i_dir& directory) {
    const auto opened = directory.OpenI(u".", kShared);
    if (!opened) return directory.TakeError();
    auto* const file = dynamic_cast<o_file*>(opened.get());
    if (!file) return Error(Messages::NotSupported);
    file->Flush();
    Error error = file->TakeError();
    return error.GetReason().GetNumberParameter("code") == EINVAL ? Error() : error;
}

Error RemoveDirectoryTree(rio_dir& root, TreeRemoval removal, const String& last_file) {
    const bool is_whole = removal == TreeRemoval::Whole;
    const auto self = root.GetSelfIterator();
    if (!self) return root.TakeError();
    // What lies behind a link is not part of the tree.
    if (self->GetType() == EntryType::SymLink) {
        if (!is_whole) return Error(Messages::NotSupported);
        root.Remove(u".");
        return root.TakeError();
    }

    // A list in place of recursion: users can nest directories without limit.
    std::vector<DoomedDir> doomed;
    doomed.push_back({root.OpenDir(*self), is_whole && IsUnlisted(self->GetType())});
    Error error = root.TakeError();
    if (!doomed.back().directory) return error;
    while (!doomed.empty()) {
        rio_dir& directory = *doomed.back().directory;
        const bool is_root = doomed.size() == 1;
        if (!std::exchange(doomed.back().is_emptied, true)) {
            RemoveFiles(directory, is_root ? last_file : String(), doomed, error);
            continue;
        }
        if (is_root && !last_file.empty() && !error) directory.Remove(last_file);
        if (is_whole || !is_root) {
            directory.RemoveDir(u".");
            KeepFirst(error, directory.TakeError());
        }
        doomed.pop_back();
    }
    return error;
}

}  // namespace Common
