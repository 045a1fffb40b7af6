#pragma once

#include <functional>
#include <optional>

#include "core/common/guid.h"
#include "core/file/file.h"
#include "serialization/flat_record.h"

// Every stream of an archive ends in its own description:
//
//     payload | description | u64 length of the description | "APP2"
//
// The payload of the archive-data stream ends in the archive's metadata and the length of that. A
// stream that is extended keeps the old end in its payload, and gets a new one behind it.
//
// One flush brings payload and end to the disk. A power cut before may leave the end without what
// stands before it; so who finds a stream by its end, not by a record that was saved after the
// flush, checks its data, too.
namespace VizOdiziv {

class ArchiveMeta;

enum StreamKind : uint32_t {
    KIND_DATA = 1,
    KIND_ARCHIVE_DATA = 2,  // its payload ends with the archive's metadata
};

constexpr uint32_t kStreamDescriptionVersion = 4;  // 2 and 3 are read, too
constexpr uint32_t kArchiveVersion = 8;

struct StreamDescription {
    uint32_t Version = 0;
    uint32_t Kind = 0;
    Common::String Name;
    Common::Guid ArchiveId;
    uint64_t DataSize = 0;   // of what the last writer wrote: the end of the payload
    uint32_t DataCrc = 0;    // and its CRC-32
    uint32_t HeaderCrc = 0;  // of the other fields, the name in UTF-16
    uint32_t ArchiveVersion = kArchiveVersion;

    static void VisitFields(auto& record, auto&& field) {
        using Serialization::Since;
        field(1, record.Version);
        field(2, record.Kind);
        field(3, record.Name);
        field(4, record.ArchiveId);
        field(5, record.DataSize, Since{3});
        field(6, record.DataCrc, Since{3});
        field(7, record.HeaderCrc, Since{3});
        field(8, record.ArchiveVersion, Since{4});
    }
};

// The description of a new stream.
StreamDescription DescribeStream(const ArchiveMeta& meta, Common::String name, StreamKind kind);

// Writes from where the file stands. What was written is a stream once it is flushed, which may
// happen once: the flush adds the end. A writer that keeps an error adds none.
std::shared_ptr<Common::rio_file> CreateStreamWriter(std::shared_ptr<Common::rio_file> file,
                                                     const StreamDescription& description);

// Gives the payload and fills the description. Throws FileCorrupted for a file without a whole end;
// ArchiveTooOld, ArchiveTooNew and ArchiveVersionNotSupported for what this program can't read.
std::shared_ptr<Common::ri_file> OpenStreamReader(std::shared_ptr<Common::ri_file> file,
                                                  StreamDescription& description);

// Success when the file has a whole end and what the last writer wrote is as it was.
Common::Error CheckStreamIntegrity(std::shared_ptr<Common::ri_file> file);

// Throws unless the stream belongs to the archive and is of this kind.
void CheckStreamHeader(const ArchiveMeta& meta, StreamKind kind,
                       const StreamDescription& description, Common::Here here = {});

// The same as a question, which leaves out the version of the archive.
bool IsStreamHeaderOfArchive(const ArchiveMeta& meta, StreamKind kind,
                             const StreamDescription& description);

// An end somewhere in a file.
struct StreamEnd {
    StreamDescription description;
    uint64_t payload_size;  // what stands before the description
    uint64_t end;           // the first byte behind the end
};

// Finds the last end of a stream to which somebody is adding, or which was cut off behind it. Looks
// backwards from `to`, the length of the file or less, as far as `from`. Descriptions of more than
// 4 KiB don't count, nor ends that `accept` refuses: data of users may hold whole streams of other
// archives. Throws when the file can't be read behind the end, and for an accepted end that this
// program is too old for; of such an end only the version is sure.
std::optional<StreamEnd> FindLastStreamEnd(
    Common::ri_file& file, uint64_t from, uint64_t to,
    const std::function<bool(const StreamEnd&)>& accept = [](auto&) { return true; });

}  // namespace VizOdiziv
