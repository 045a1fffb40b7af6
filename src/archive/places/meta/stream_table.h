#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include "archive/places/meta/archive_meta_records.h"
#include "core/common/source_location.h"

namespace VizOdiziv {

// The table of an archive's streams: where the bytes of each name are, and which files of deleted
// streams are still to be removed. It keeps its rows in the archive's metadata and is stored with
// it. Any thread may call it.
//
// A name that no stream has throws StreamNotFound, but for FindStream.
class ArchiveStreamsMeta {
public:
    explicit ArchiveStreamsMeta(std::shared_ptr<RawArchiveMeta> meta);

    void Create(const ArchiveStreamMetaEntry& stream);  // throws StreamExists for a known name
    void UpdateStream(const ArchiveStreamMetaEntry& stream);  // that of the same name

    std::optional<ArchiveStreamMetaEntry> FindStream(const Common::String& name) const;
    ArchiveStreamMetaEntry GetStreamByName(const Common::String& name,
                                           Common::Here here = {}) const;
    std::vector<ArchiveStreamMetaEntry> GetStreams() const;

    // Several deleted streams may have had one name; they are told apart by those of their files.
    void MarkDeleted(const Common::String& name);
    void MarkAllDeleted();
    std::vector<ArchiveStreamMetaEntry> GetDeletedStreams() const;
    void RemoveDeletedStream(const Common::String& real_name);

private:
    using Row = std::list<ArchiveStreamMetaEntry>::iterator;

    Row Find(const Common::String& name, Common::Here here) const;
    void MoveToDeleted(Row row);

    const std::shared_ptr<RawArchiveMeta> meta_;
    std::unordered_map<Common::String, Row> streams_;               // by name
    std::unordered_multimap<Common::String, Row> deleted_streams_;  // by real name
};

}  // namespace VizOdiziv
