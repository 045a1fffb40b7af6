/*
 * Keeps the blobs of a bunch in one stream for each name, and finds them again by position and
 * size. The writer appends and returns the range of each block, which the reader later takes to
 * get the same bytes. Both open a stream when its name is first used. The writer's streams and
 * their known ends are shared by its callers under one lock, and Close flushes and drops them.
 */
#include "archive/storages/ranked/blob_files.h"

#include <map>
#include <mutex>
#include <optional>

#include "archive/places/messages.h"
#include "archive/places/stream_names.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "io/lazy_value.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::rio_file;
using Common::String;

class MultiFilePositionalReader final : public PositionalReader {
public:
    MultiFilePositionalReader(std::shared_ptr<ArchivePlace> place, uint64_t bunch)
        : streams_([place = std::move(place), bunch](const String& name) {
              return CreatePositionalReaderOverFile(
                  place->OpenForRead(GetBunchStreamName(bunch, name), STREAM_OLD_FORMAT));
          }) {}

    std::unique_ptr<Buffer> ReadBlock(const String& name, const BlockRange& range) override {
        return streams_.Get(name)->ReadBlock(name, range);
    }
    uint64_t GetSize(const String& name) override { return streams_.Get(name)->GetSize(name); }

private:
    const CachingRegistry<String, std::shared_ptr<PositionalReader>> streams_;
};

class MultiFilePositionalWriter final : public PositionalWriter {
public:
    MultiFilePositionalWriter(std::shared_ptr<ArchivePlace> place, uint64_t bunch)
        : place_(std::move(place)), bunch_(bunch) {}

    // If the stream ends at 1000, a block of 200 bytes gets the range {1000, 200} and the end
    // becomes 1200. The lock is held throughout, so no other block can come between the position
    // and its bytes.
    BlockRange WriteBlock(const String& name, Buffer& data) override {
        const std::lock_guard lock(mutex_);
        Stream& stream = GetStream(name);
        // Later blocks need no seek, since each write leaves the file at the end.
        if (!stream.end) stream.end = SeekEnd(*stream.file);
        const BlockRange range{*stream.end, data.GetDataSize()};
        if (range.Size == 0) return range;
        // If the write throws, the end stays unknown and the next block seeks it anew. Bytes left
        // behind are then skipped, and no returned range covers them.
        stream.end.reset();
        Common::Write(*stream.file, data.GetData(), range.Size);
        Common::ThrowIfFileFailed(*stream.file);
        stream.end = range.Position + range.Size;
        return range;
    }

    // A block written after this opens its stream again and goes on at its end.
    void Close() override {
        const std::lock_guard lock(mutex_);
        EndStreams();
    }

private:
    struct Stream {
        std::shared_ptr<rio_file> file;
        std::optional<uint64_t> end;  // unknown after a write that failed: it may have left bytes
    };

    Stream& GetStream(const String& name) {
        const auto known = streams_.find(name);
        if (known != streams_.end()) return known->second;
        const String stream_name = GetBunchStreamName(bunch_, name);
        try {
            // The right side runs first, so a stream that fails to open leaves no entry without a
            // file for EndStreams to trip over.
            return streams_[name] = OpenStream(stream_name);
        } catch (const Error& error) {
            // An archive on tape has one writer at a time.
            if (error.GetCode() != Messages::AnotherStreamBeingWritten.code) throw;
        }
        // Ends the streams that are open and tries once more; a second error goes to the caller. A
        // name that is ended here is later opened again as an existing stream.
        EndStreams();
        return streams_[name] = OpenStream(stream_name);
    }

    // One that is there but can't be opened is no new one: earlier backups have blobs in it.
    Stream OpenStream(const String& name) {
        if (place_->DoesExist(name)) return {place_->OpenForReadWrite(name, STREAM_OLD_FORMAT), {}};
        return {place_->OpenForWrite(name, STREAM_OLD_FORMAT), 0};
    }

    // A stream is erased only after its flush. If that throws, it and those after it stay, and a
    // later call tries them again.
    void EndStreams() {
        for (; !streams_.empty(); streams_.erase(streams_.begin()))
            Common::CheckedFlush(*streams_.begin()->second.file);
    }

    static uint64_t SeekEnd(rio_file& file) {
        const uint64_t end = file.SeekEnd(0);
        Common::EnsureFileObjectValid(file);
        return end;
    }

    const std::shared_ptr<ArchivePlace> place_;
    const uint64_t bunch_;
    std::mutex mutex_;
    // References from GetStream stay valid when other streams are added, but not after EndStreams.
    std::map<String, Stream> streams_;
};

}  // namespace

std::shared_ptr<PositionalReader> CreateMultiFilePositionalReader(
    std::shared_ptr<ArchivePlace> place, uint64_t bunch) {
    return std::make_shared<MultiFilePositionalReader>(std::move(place), bunch);
}

std::shared_ptr<PositionalWriter> CreateMultiFilePositionalWriter(
    std::shared_ptr<ArchivePlace> place, uint64_t bunch) {
    // Opens nothing yet, so a bunch that gets no blobs gets no streams.
    return std::make_shared<MultiFilePositionalWriter>(std::move(place), bunch);
}

}  // namespace VizOdiziv
