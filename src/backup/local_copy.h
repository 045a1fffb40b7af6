#pragma once

#include <memory>

#include "core/file/file.h"

// A file on a slow or remote location, the original, with a local copy, the cache. Opening it
// brings the two into step; then reads come from the cache, and writes go to both. Several
// processes, and threads of each, may use a cache at once, one of them for writing. Which files
// have one tells archive/places/raw_stream_place.h, and where it lies raw_stream_cache.h.
//
// A cache that is none of this original is emptied first. While others still read it that can't be,
// and the original is given as it is.
//
// The cache must be a file of the local file system, opened as kShared. Both factories throw:
// InvalidUsage without one of the files, CannotOpenFile when the cache can't be locked, else the
// error of the file that failed.
namespace backupmedia {

// Shows the cache as it is now. The original only gives: a cache that is longer stays so, and while
// somebody writes through the cache nothing is copied at all.
std::unique_ptr<Common::ri_file> CreateReadOnlyCachedFile(std::unique_ptr<Common::ri_file> original,
                                                          std::unique_ptr<Common::rio_file> cache);

// A cache that is longer gives the end back to the original, whose location has lost it. Fails
// while somebody else writes through the cache.
std::unique_ptr<Common::rio_file> CreateReadWriteCachedFile(
    std::unique_ptr<Common::rio_file> original, std::unique_ptr<Common::rio_file> cache);

}  // namespace backupmedia
