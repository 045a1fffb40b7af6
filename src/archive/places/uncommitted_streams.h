#pragma once

#include <algorithm>
#include <atomic>
#include <map>
#include <optional>

#include "archive/places/backup_stream.h"
#include "archive/places/meta/stream_table.h"

namespace VizOdiziv {

// The files that one session writes, while no saved metadata names them. Any thread may call it.
class UncommittedStreams {
public:
    UncommittedStreams(std::shared_ptr<BackupStreamAccessor> accessor,
                       std::shared_ptr<ArchiveStreamsMeta> streams)
        : accessor_(std::move(accessor)), streams_(std::move(streams)) {}

    // Gives a file a writer; `size` is known of one that the session did not create. Throws while
    // it has another writer, and when it is not sound.
    void Take(const Common::String& real_name, std::optional<uint64_t> size);

    // The writer is done, and what it wrote reaches up to `end`. After a flush that failed the file
    // is not sound: the next flush would succeed without what was lost.
    void Release(const Common::String& real_name, uint64_t end, bool is_sound);

    bool Contains(const Common::String& real_name);

    // Puts a stream into the table, once its file is flushed, in place of an older one of its name.
    // `added_size` is what its file has more than the one that it replaces, or than before.
    void Publish(ArchiveStreamMetaEntry stream, int64_t added_size);

    // By all that was published; 0 when they got smaller.
    uint64_t GetAddedSize() const { return std::max<int64_t>(added_size_, 0); }

    // Deletes what was created and cuts what was extended. What can't be cut stays, and what is
    // longer than its writers left it: that end is somebody else's.
    void RollBack();

private:
    struct File {
        std::optional<uint64_t> old_size;  // none if the session created it
        uint64_t end;
        bool is_taken;
    };

    const std::shared_ptr<BackupStreamAccessor> accessor_;
    const std::shared_ptr<ArchiveStreamsMeta> streams_;
    std::atomic<int64_t> added_size_ = 0;
    std::map<Common::String, File> files_;
    Common::Mutex mutex_;
};

// Adds to the end of a stream, wherever the file was sought to. The stream is in the table once it
// is flushed, which ends the writer, whether it succeeds or not. `old_size` is that of the file
// which it replaces or extends.
std::shared_ptr<Common::rio_file> CreateStreamAppender(std::shared_ptr<Common::rio_file> writer,
                                                       std::shared_ptr<UncommittedStreams> streams,
                                                       const ArchiveStreamMetaEntry& stream,
                                                       uint64_t old_size);

}  // namespace VizOdiziv
