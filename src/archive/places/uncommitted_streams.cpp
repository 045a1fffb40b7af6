/*
 * Keeps track of the files that a session extends or creates, so that they can be undone. Take
 * admits one writer to a file; the StreamAppender adds to its end, and its Flush calls Release and
 * then Publish, which enters the stream into the table. RollBack uses the recorded lengths to cut
 * or delete.
 */
#include "archive/places/uncommitted_streams.h"

#include "archive/places/messages.h"
#include "core/common/tracing.h"
#include "core/file/file_checks.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::MutexGuard;
using Common::rio_file;
using Common::String;

class StreamAppender final : public RioFileDelegate {
public:
    StreamAppender(std::shared_ptr<rio_file> writer, std::shared_ptr<UncommittedStreams> streams,
                   const ArchiveStreamMetaEntry& stream, uint64_t old_size)
        : RioFileDelegate(std::move(writer)),
          streams_(std::move(streams)),
          stream_(stream),
          old_size_(old_size) {}

    // Without a flush the file is given back as sound but isn't published; the end is passed on
    // for RollBack.
    ~StreamAppender() override {
        if (!is_ended_) streams_->Release(stream_.RealName, stream_.Size, true);
    }

    void Write(const void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (!SeekToEnd()) return;
        RioFileDelegate::Write(buffer, size, count);
        // Counts what was written even if the write failed halfway, or the next SeekToEnd would
        // blame somebody else.
        stream_.Size += count;
    }

    void Flush() override {
        if (!SeekToEnd()) return;
        // Set before the flush, so that after a failure the destructor doesn't release the file
        // again as sound.
        is_ended_ = true;
        RioFileDelegate::Flush();
        // The position after the flush includes whatever the flush itself appended. Growth from
        // 1000 to 1300 adds 300; 400 in place of 1000 adds -600.
        const uint64_t size = GetDelegatee().SeekRel(0);
        streams_->Release(stream_.RealName, size, IsOk());
        if (HasError()) return;
        Common::KeepErrorOf(*this, [&] { streams_->Publish(stream_, int64_t(size - old_size_)); });
    }

    void Truncate(int64_t) override { SetNotSupported(); }

private:
    // Another machine may not see our lock, and add to the stream, too.
    bool SeekToEnd() {
        if (is_ended_)
            SetError(Error(Messages::CannotWriteFile));
        else if (SeekEnd(0) != stream_.Size && IsOk())
            SetError(Error(Messages::ArchiveLocked));
        return IsOk();
    }

    const std::shared_ptr<UncommittedStreams> streams_;
    ArchiveStreamMetaEntry stream_;
    const uint64_t old_size_;
    bool is_ended_ = false;
};

}  // namespace

void UncommittedStreams::Take(const String& real_name, std::optional<uint64_t> size) {
    const MutexGuard guard(&mutex_);
    // A file taken before keeps its first old_size: one that grew from 500 to 800 is still cut
    // back to 500.
    File& file = files_.try_emplace(real_name, File{size, size.value_or(0), false}).first->second;
    if (file.is_taken) throw Error(Messages::AnotherStreamBeingWritten);
    file.is_taken = true;
}

void UncommittedStreams::Release(const String& real_name, uint64_t end, bool is_sound) {
    const MutexGuard guard(&mutex_);
    const auto found = files_.find(real_name);
    if (found == files_.end()) return;  // the session is over
    found->second.end = end;
    found->second.is_taken = !is_sound;
}

bool UncommittedStreams::Contains(const String& real_name) {
    const MutexGuard guard(&mutex_);
    return files_.contains(real_name);
}

void UncommittedStreams::Publish(ArchiveStreamMetaEntry stream, int64_t added_size) {
    const MutexGuard guard(&mutex_);
    const auto known = streams_->FindStream(stream.Name);
    if (known && known->RealName == stream.RealName) {
        streams_->UpdateStream(stream);
    } else {
        // The older entry goes first, so that the name doesn't stand for two files.
        if (known) streams_->MarkDeleted(stream.Name);
        stream.Identifier = accessor_->OpenStream(stream.RealName, 0)->GetIdentifier();
        streams_->Create(stream);
    }
    added_size_ += added_size;
}

void UncommittedStreams::RollBack() {
    const MutexGuard guard(&mutex_);
    for (const auto& [name, file] : files_)
        Common::TraceExceptionOf([&] {
            if (!file.old_size) return DeleteStreamIfThere(*accessor_, name);
            const auto stream = FindStream(*accessor_, name);
            // Only Release moves `end`, so writers should be gone by now: a file that one has
            // extended since Take would be left uncut.
            if (!stream || stream->GetSize() != file.end) return;
            const std::shared_ptr<rio_file> writer = stream->OpenForWrite();
            writer->Truncate(*file.old_size);
            Common::ThrowIfFileFailed(*writer);
        });
    files_.clear();
}

std::shared_ptr<rio_file> CreateStreamAppender(std::shared_ptr<rio_file> writer,
                                               std::shared_ptr<UncommittedStreams> streams,
                                               const ArchiveStreamMetaEntry& stream,
                                               uint64_t old_size) {
    return std::make_shared<StreamAppender>(std::move(writer), std::move(streams), stream,
                                            old_size);
}

}  // namespace VizOdiziv
