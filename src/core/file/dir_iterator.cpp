/*
 * Walks a directory tree depth first, without recursion. levels_ holds the open directories from
 * the root inwards, each with an iterator at its current entry. Next steps the innermost one,
 * enters the directories that the options allow, and drops a level when its entries are used up.
 * The getters read the same list, so they describe where the walk stands now. SetRelativePath
 * builds the list by searching for a path, and Next goes on from there.
 */
#include "core/file/dir_iterator.h"

namespace Common {

bool FilesIterator::Next(i_dir*& directory, String& name) {
    const auto report_entered = [&] {
        directory = levels_.back().directory.get();
        name.clear();
        return true;
    };
    // An empty list means that no walk is under way. It is also empty after the last entry, so a
    // further call starts again at the root.
    if (levels_.empty()) {
        if (!EnterRoot()) return false;
        if (options_.reports_root && !options_.hides_directories) return report_entered();
    }
    while (!levels_.empty()) {
        Level& level = levels_.back();
        // A set skips_ counts for one round: the innermost directory is dropped without a step,
        // and the next round steps on in the one around it.
        if (std::exchange(skips_, false) || !StepWithin(level)) {
            levels_.pop_back();
            continue;
        }
        if (!options_.enters(level.entry->GetType())) {
            directory = level.directory.get();
            name = level.entry->GetName();
            return true;
        }
        if (auto inner = level.directory->OpenDir(*level.entry)) {
            levels_.push_back({std::move(inner), nullptr});
            if (!options_.hides_directories) return report_entered();
        }
    }
    return false;
}

bool FilesIterator::Advance() {
    i_dir* directory;
    String name;
    return Next(directory, name);
}

bool FilesIterator::EnterRoot(Here here) {
    auto root = root_.OpenDir(u".");
    if (!root) {
        SetError(Error(RaisedText(Messages::InvalidUsage, here)));
        return false;
    }
    levels_.push_back({std::move(root), nullptr});
    return true;
}

// Goes to the first or next entry of a directory; false when there is none.
bool FilesIterator::StepWithin(Level& level) {
    if (level.entry)
        level.entry->Next();
    else
        level.entry = level.directory->GetIterator();
    if (!level.entry) return false;
    if (level.entry->IsOk()) return true;

    Error error = level.entry->TakeError();
    // The end of the entries is the normal way out and is not kept. After another error the walk
    // still goes on in the directory above, so only the object's error tells of it.
    if (error.GetCode() != Messages::EndOfFile.code) SetError(std::move(error));
    return false;
}

void FilesIterator::Reset() {
    skips_ = false;
    levels_.clear();
}

i_dir* FilesIterator::GetDir() {
    if (!levels_.empty()) return levels_.back().directory.get();
    SetError(Error(Messages::InvalidUsage));
    return nullptr;
}

i_dir::iterator* FilesIterator::GetCurrentIterator() {
    return levels_.empty() ? nullptr : levels_.back().entry.get();
}

bool FilesIterator::GetRelativePath(String& path) {
    if (levels_.empty()) return false;
    path.clear();
    for (const Level& level : levels_) {
        // A directory that was just entered has no entry yet and adds nothing: with "a" entered
        // and not stepped, the path is "a".
        if (!level.entry) continue;
        if (!path.empty()) path += root_.GetSeparator();
        path += level.entry->GetName();
    }
    return true;
}

bool FilesIterator::SetRelativePath(const String& path) {
    Reset();
    if (EnterRoot() && FindPath(path)) return true;
    Reset();
    return false;
}

bool FilesIterator::FindPath(const String& path) {
    // With "a/b" and the separator "/", the first round takes "a" (end 1, start 2), the second
    // takes "b" (end 3, start 4), and 4 > 3 ends the loop.
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find(root_.GetSeparator(), start), path.size());
        const String name = path.substr(start, end - start);
        start = end + 1;

        Level& level = levels_.back();
        do {
            if (!StepWithin(level)) return false;
        } while (level.entry->GetName() != name);

        // What can't be listed has nothing below it, so it matches only as the last name. A listed
        // directory is entered even as the last one, and Next then begins with its contents.
        if (!IsListed(level.entry->GetType())) return end == path.size();
        auto inner = level.directory->OpenDir(*level.entry);
        if (!inner) return false;
        levels_.push_back({std::move(inner), nullptr});
    }
    return true;
}

}  // namespace Common
