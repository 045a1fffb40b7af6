#pragma once

#include <vector>

#include "io/files/found_files.h"

// Finds files in a backup by their paths.
namespace FileSystem {

// "/home/a.txt" is a path from the given directory, also with "\". One that ends in a separator
// names a directory.
struct ArchivedItemRequest {
    Common::String Path;
    bool Recursive = true;  // a directory with all that it holds
};

// Goes through what is there of the requests, the last path first, and gives nothing twice: a
// request below a recursive one is dropped. Links are not followed, nor does ".." lead anywhere.
// Without a directory there is nothing. Construction and Next throw what keeps them from finding
// out whether a request is there, and ArchivedDirectoryFailed for a directory that tells nothing of
// itself.
std::unique_ptr<Iterator> CreateArchivedItemsIterator(
    const std::vector<ArchivedItemRequest>& requests, std::shared_ptr<Common::i_dir> directory);

}  // namespace FileSystem
