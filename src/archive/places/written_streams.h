#pragma once

#include <atomic>
#include <map>

#include "archive/places/backup_stream.h"
#include "archive/places/meta/archive_streams_meta.h"

namespace VizOdiziv {

// The files that one session writes, while no saved metadata names them. Any thread may call it.
class WrittenStreams {
public:
    WrittenStreams(std::shared_ptr<BackupStreamAccessor> accessor,
                   std::shared_ptr<ArchiveStreamsMeta> streams)
        : accessor_(std::move(accessor)), streams_(std::move(streams)) {}

    void AddCreated(const Common::String& real_name);
    void AddExtended(const Common::String& real_name, uint64_t old_size);

    // A writer is done with the file, whether it succeeded or not.
    void Release(const Common::String& real_name);

    // Puts a stream into the table, once its file is flushed, in place of an older one of its name.
    // `old_size` is that of the file which it replaces or extends.
    void Publish(ArchiveStreamMetaEntry stream, uint64_t old_size);

    uint64_t GetAddedSize() const { return added_size_; }  // by all that was published

    // Deletes what was created and cuts what was extended. What can't be cut stays, and what has
    // grown since it was released: that end is somebody else's.
    void RollBack();

private:
    struct Sizes {
        uint64_t old_size, released_size;
    };

    const std::shared_ptr<BackupStreamAccessor> accessor_;
    const std::shared_ptr<ArchiveStreamsMeta> streams_;
    std::atomic<uint64_t> added_size_ = 0;
    std::set<Common::String> created_;
    std::map<Common::String, Sizes> extended_;
    Common::Mutex mutex_;
};

// Writes a stream into its file. The stream is in the table once it is flushed, which ends the
// writer, whether it succeeds or not.
std::shared_ptr<Common::rio_file> CreateStreamAppender(std::shared_ptr<Common::rio_file> writer,
                                                       std::shared_ptr<WrittenStreams> streams,
                                                       const ArchiveStreamMetaEntry& stream,
                                                       uint64_t old_size);

}  // namespace VizOdiziv
