#pragma once

#include <list>
#include <map>
#include <vector>

#include "core/common/guid.h"
#include "core/text/utf16.h"
#include "core/threads/mutex.h"

// What an archive stores about itself.
namespace VizOdiziv {

struct ArchiveStreamMetaEntry {
    Common::String Name;
    Common::String RealName;  // of the file that has the stream's bytes
    uint64_t Identifier = 0;  // of that file
    uint64_t Offset = 0;      // in the file
    uint64_t Size = 0;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Name);
        field(2, record.RealName);
        field(3, record.Identifier);
        field(4, record.Offset);
        field(5, record.Size);
    }
};

// A backup, as far as it lies in the archive-data stream.
struct ArchiveSessionMetaEntry {
    Common::Guid Id;
    uint64_t DataSize = 0;
    uint64_t StartOffset = 0;
    uint64_t Extent = 0;  // up to where the next one starts; 0 for the last one

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Id);
        field(2, record.DataSize);
        field(3, record.StartOffset);
        field(4, record.Extent);
    }
};

// Several threads may use one, each while it holds the mutex, and never while a location is asked.
struct RawArchiveMeta {
    Common::Guid ArchiveId;
    std::list<ArchiveStreamMetaEntry> Streams;
    std::list<ArchiveStreamMetaEntry> DeletedStreams;  // whose files are still to be removed
    std::vector<ArchiveSessionMetaEntry> Sessions;
    std::map<Common::String, Common::String> StorageProperties;
    Common::Guid MetadataUpdateId;  // must be that of the generation stream, or streams are missing

    Common::Mutex Mutex;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.ArchiveId);
        field(2, record.Streams);
        field(3, record.DeletedStreams);
        field(4, record.Sessions);
        field(5, record.StorageProperties);
        field(6, record.MetadataUpdateId);
    }
};

}  // namespace VizOdiziv
