#pragma once

#include <mutex>
#include <optional>

#include "core/file/dir.h"

namespace VizOdiziv {

// Copies of the streams of one location, below the folder for temporary files, for their owner
// alone:
//
//     archives/smb/server/share/site.qxf.meta              the copy
//     archives/smb/server/share/000_before_site.qxf.meta   what it once was, if that is asked for
//     archives/smb/server/share/site.qxf.meta_counter.dat  u32, the next of these numbers
//     archives/smb/server/share/archive_cache.config       asks for it with <enable-dump/>
//
// What else tells locations apart ends the folder's name: "archives/online/account,storage=...".
//
// Which streams have one tells raw_stream_place.h. Without a location nothing is cached. Any thread
// may call it.
class RawStreamCache {
public:
    explicit RawStreamCache(const Common::String& location_uri);

    // A stream whose name would lead out of the folder is never cached.
    bool Caches(const Common::String& name) const;

    std::unique_ptr<Common::rio_file> Open(const Common::String& name);  // perhaps a new one

    void Remove(const Common::String& name);
    void Rename(const Common::String& from, const Common::String& to);
    void Dump(const Common::String& name, const Common::String& prefix);

private:
    std::unique_ptr<Common::rio_dir> OpenFolder() const;  // which may not exist
    bool IsDumpEnabled();

    const Common::String folder_;  // below the one for temporary files; empty: nothing is cached
    std::mutex mutex_;
    std::optional<bool> is_dump_enabled_;
};

}  // namespace VizOdiziv
