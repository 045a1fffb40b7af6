/*
 * Walks a tree with a stack of levels, one for each directory from the root to the current one.
 * Next steps the top level to its next entry, then gives that entry or pushes a level for the
 * directory behind it, and pops a level that has no more. When the stack outgrows the number of
 * open listings, Enter has ReadAhead swap the listing farthest up that is still open for
 * identifiers in memory, from which StepWithin later goes on.
 */
#include "core/file/tree_walk.h"

#include <algorithm>

namespace Common {
namespace {

// Goes on, also after a question about an entry that was gone.
void StepOn(i_dir::iterator& entry) {
    entry.SetError({});
    entry.Next();
}

}  // namespace

bool FilesIterator::Next(i_dir*& directory, String& name) {
    const auto report_entered = [&] {
        directory = levels_.back().directory.get();
        name.clear();
        return true;
    };
    if (levels_.empty()) {
        if (!EnterRoot()) return false;
        if (options_.reports_root && !options_.hides_directories) return report_entered();
    }
    while (!levels_.empty()) {
        Level& level = levels_.back();
        // The flag is cleared as it is read, so a skip pops just one level and the parent goes on
        // with its next entry.
        if (std::exchange(skips_, false) || !StepWithin(level)) {
            levels_.pop_back();
            continue;
        }
        if (!options_.enters(level.entry->GetType())) {
            directory = level.directory.get();
            name = level.entry->GetName();
            return true;
        }
        // Enter pushes onto the vector, which may move its elements, so `level` must not be used
        // after this. A directory that cannot be opened is not reported; the loop goes on behind
        // it.
        if (Enter(level) && !options_.hides_directories) return report_entered();
    }
    return false;
}

bool FilesIterator::Advance() {
    i_dir* directory;
    String name;
    return Next(directory, name);
}

bool FilesIterator::EnterRoot(Here here) {
    // Levels own their directories but the root belongs to the caller, so a second object for it
    // is needed.
    auto root = root_.OpenSelf();
    if (!root) root = root_.OpenDir(u".");
    if (!root) {
        SetError(Error(RaisedText(Messages::InvalidUsage, here)));
        return false;
    }
    levels_.push_back({std::move(root)});
    return true;
}

// Makes the directory on which a level stands the current one.
bool FilesIterator::Enter(Level& level) {
    auto inner = level.directory->OpenDir(*level.entry);
    if (!inner) {
        KeepOpeningError(*level.directory);
        return false;
    }
    levels_.push_back({std::move(inner)});
    // With 33 levels this is level 0, with 34 level 1; those above it were dealt with by earlier
    // pushes.
    if (levels_.size() > kOpenListings) ReadAhead(levels_[levels_.size() - kOpenListings - 1]);
    return true;
}

// Goes to the first or next entry of a directory; false when there is none.
bool FilesIterator::StepWithin(Level& level) {
    while (level.is_read_ahead) {
        if (level.rest.empty()) return false;
        level.entry = level.directory->GetIterator(*level.rest.back());
        level.rest.pop_back();
        if (level.entry) return true;
        // An entry that has gone since the listing was read ahead is passed over, and the next one
        // is tried.
        KeepOpeningError(*level.directory);
    }
    if (level.entry)
        StepOn(*level.entry);
    else
        level.entry = level.directory->GetIterator();
    if (level.entry && level.entry->IsOk()) return true;
    level.entry ? KeepListingError(*level.entry) : KeepOpeningError(*level.directory);
    return false;
}

// Closes the listing of a level and keeps what is left of it in memory.
void FilesIterator::ReadAhead(Level& level) {
    if (!level.entry) return;
    // Kept before the listing moves on, as GetRelativePath still needs the name of the entry that
    // was entered.
    level.name = level.entry->GetName();
    // A level that the walk came back to and left again has its rest already; only its name and
    // entry change.
    if (!std::exchange(level.is_read_ahead, true)) {
        for (StepOn(*level.entry); level.entry->IsOk(); StepOn(*level.entry))
            level.rest.push_back(level.entry->GetIdentifier());
        std::ranges::reverse(level.rest);
        KeepListingError(*level.entry);
    }
    level.entry.reset();
}

void FilesIterator::KeepOpeningError(i_dir& directory) {
    Error error = directory.TakeError();
    const uint32_t code = error.GetCode();
    if (error && code != Messages::FileNotFound.code && code != Messages::FileAccessDenied.code)
        SetError(std::move(error));
}

void FilesIterator::KeepListingError(i_dir::iterator& entry) {
    Error error = entry.TakeError();
    if (error.GetCode() != Messages::EndOfFile.code) SetError(std::move(error));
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
        const String& name = level.entry ? level.entry->GetName() : level.name;
        if (name.empty()) continue;
        if (!path.empty()) path += root_.GetSeparator();
        path += name;
    }
    return true;
}

bool FilesIterator::SetRelativePath(const String& path) {
    Reset();
    if (EnterRoot() && FindPath(path)) return true;
    Reset();
    return false;
}

// For "a/b" the first round finds and enters "a", the second looks for "b" from 2 to 3, and the
// start of 4 then ends the loop. A file is accepted only as the last part.
bool FilesIterator::FindPath(const String& path) {
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find(root_.GetSeparator(), start), path.size());
        const String name = path.substr(start, end - start);
        start = end + 1;

        Level& level = levels_.back();
        do {
            if (!StepWithin(level)) return false;
        } while (level.entry->GetName() != name);

        if (!IsListedDirectory(level.entry->GetType())) return end == path.size();
        if (!Enter(level)) return false;
    }
    return true;
}

}  // namespace Common
