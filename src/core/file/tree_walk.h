#pragma once

#include <functional>
#include <vector>

#include "core/file/dir.h"

namespace Common {

// Walks a directory tree depth first, one entry a step. Directories that are gone or give no access
// are passed over. Any other failure to list one leaves its error here, for after the walk, which
// goes on. However deep the tree, only a few directories are open at once.
//
//     FilesIterator files(root);
//     i_dir* directory;
//     String name;
//     while (files.Next(directory, name)) ...
class FilesIterator final : public file_object {
public:
    struct Options {
        bool hides_directories = false;
        bool reports_root = false;  // as the first step, unless directories are hidden
        std::function<bool(EntryType)> enters = IsListedDirectory;
    };

    // The root must outlive this object.
    explicit FilesIterator(i_dir& root) : FilesIterator(root, Options()) {}
    FilesIterator(i_dir& root, Options options) : root_(root), options_(std::move(options)) {}

    // Goes to the next entry: a file as its directory and its name, a directory as itself without a
    // name. The directory is valid until the walk leaves it. False at the end; the next call begins
    // anew.
    bool Next(i_dir*& directory, String& name);
    bool Advance();

    // Leaves out what is left of the current directory: after a directory was reported, all of it.
    void SkipDir() { skips_ = true; }
    void Reset();

    // Where the walk stands. There is no entry right after a directory was entered.
    i_dir* GetDir();
    i_dir::iterator* GetCurrentIterator();

    // The path from the root to the current entry, with the root's separator. False when the walk
    // stands nowhere.
    bool GetRelativePath(String& path);

    // Goes to the entry of that path: the next step gives what follows the file, or the first entry
    // of the directory. False when there is none; the walk then begins anew.
    bool SetRelativePath(const String& path);

private:
    static constexpr size_t kOpenListings = 32;

    struct Level {
        std::unique_ptr<i_dir> directory;
        std::unique_ptr<i_dir::iterator> entry = nullptr;  // none before the first step

        // Of a level far above the current one: where it stands, and what is left, the next last.
        String name = {};
        bool is_read_ahead = false;
        std::vector<std::unique_ptr<file_identifier>> rest = {};
    };

    bool EnterRoot(Here here = {});
    bool Enter(Level& level);
    bool StepWithin(Level& level);
    void ReadAhead(Level& level);
    void KeepOpeningError(i_dir& directory);
    void KeepListingError(i_dir::iterator& entry);
    bool FindPath(const String& path);

    i_dir& root_;
    const Options options_;
    std::vector<Level> levels_;  // from the root to the current directory
    bool skips_ = false;
};

}  // namespace Common
