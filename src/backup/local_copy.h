#pragma once

#include <memory>

#include "core/file/file.h"

// A file on a slow or remote location, the original, with a local copy, the cache. Opening it
// brings the cache into step; then reads come from there, and writes go to both. Several processes,
// and threads of each, may use a cache at once, one of them for writing. Which files have one tells
// archive/places/raw_stream_place.h, and where it lies raw_stream_cache.h.
//
// The original is right. A longer cache is cut to its size: the location may have been set back to
// an earlier state, and what the end belongs to is gone there. A cache that is none of this
// original is emptied. While others still read the cache neither can be, and the original is given
// as it is.
//
// The cache must be a file of the local file system, opened as kShared. Both factories throw:
// InvalidUsage without one of the files, CannotOpenFile when the cache can't be locked, else the
// error of the file that failed.
namespace backupmedia {

// Shows the cache as it is now. While somebody writes through the cache nothing is copied.
std::unique_ptr<Common::ri_file> CreateReadOnlyCachedFile(std::unique_ptr<Common::ri_file> original,
                                                          std::unique_ptr<Common::rio_file> cache);

// Fails while somebody else writes through the cache.
std::unique_ptr<Common::rio_file> CreateReadWriteCachedFile(
    std::unique_ptr<Common::rio_file> original, std::unique_ptr<Common::rio_file> cache);

}  // namespace backupmedia
