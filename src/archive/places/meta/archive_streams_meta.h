#pragma once

#include "archive/places/meta/archive_meta_records.h"
#include "core/threads/mutex.h"

namespace VizOdiziv {

// The table of an archive's streams: where the bytes of each name are, and which files of deleted
// streams are still to be removed. It lives in the archive's metadata and is stored with it. Any
// thread may call it.
class ArchiveStreamsMeta {
public:
    explicit ArchiveStreamsMeta(std::shared_ptr<RawArchiveMeta> meta) : meta_(std::move(meta)) {}

    void Create(const ArchiveStreamMetaEntry& stream);        // 0x1650006 when the name is taken
    void UpdateStream(const ArchiveStreamMetaEntry& stream);  // that of the same name

    std::optional<ArchiveStreamMetaEntry> FindStream(const Common::String& name) const;
    ArchiveStreamMetaEntry GetStreamByName(const Common::String& name,
                                           Common::Here here = {}) const;
    std::vector<ArchiveStreamMetaEntry> GetStreams() const;

    // Deleted streams may share their names; they are known by those of their files.
    void MarkDeleted(const Common::String& name);
    void MarkAllDeleted();
    std::vector<ArchiveStreamMetaEntry> GetDeletedStreams() const;
    void RemoveDeletedStream(const Common::String& real_name);

    // A name that no stream has throws 0x1650005 in all of these but FindStream.

private:
    const std::shared_ptr<RawArchiveMeta> meta_;
    mutable Common::Mutex mutex_;
};

}  // namespace VizOdiziv
