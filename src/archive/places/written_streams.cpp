/*
 * Writes archive streams into their files and keeps a session's notes on them, so that its work
 * can be undone. A writer adds up what it has written; its Flush ends it, releases the file and
 * publishes the stream into the shared table. AddExtended has to come before the release, which
 * ignores names it doesn't know. RollBack goes by these notes alone and leaves the table as it is.
 */
#include "archive/places/written_streams.h"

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
    StreamAppender(std::shared_ptr<rio_file> writer, std::shared_ptr<WrittenStreams> streams,
                   const ArchiveStreamMetaEntry& stream, uint64_t old_size)
        : RioFileDelegate(std::move(writer)),
          streams_(std::move(streams)),
          stream_(stream),
          old_size_(old_size) {}

    ~StreamAppender() override {
        if (!is_ended_) streams_->Release(stream_.RealName);
    }

    void Write(const void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (is_ended_) return SetError(Error(Messages::CannotWriteFile));
        RioFileDelegate::Write(buffer, size, count);
        // Adds what was written, not what was asked for, so a short write doesn't inflate the
        // published size.
        stream_.Size += count;
    }

    // A flush that failed is final: the next one would succeed without what was lost.
    void Flush() override {
        if (is_ended_) return SetError(Error(Messages::CannotWriteFile));
        // Set before the work, so that the destructor doesn't release the file a second time, even
        // after a failure.
        is_ended_ = true;
        RioFileDelegate::Flush();
        // Comes before the error check, since a rollback also needs the size at which a failed
        // writer left the file.
        streams_->Release(stream_.RealName);
        if (HasError()) return;
        try {
            streams_->Publish(stream_, old_size_);
        } catch (const Error& error) {
            SetError(error);
        }
    }

private:
    const std::shared_ptr<WrittenStreams> streams_;
    ArchiveStreamMetaEntry stream_;
    const uint64_t old_size_;
    bool is_ended_ = false;
};

}  // namespace

void WrittenStreams::AddCreated(const String& real_name) {
    const MutexGuard guard(&mutex_);
    created_.insert(real_name);
}

void WrittenStreams::AddExtended(const String& real_name, uint64_t old_size) {
    const MutexGuard guard(&mutex_);
    // A second call for the same name changes nothing, so the size from before the first extension
    // is kept.
    extended_.try_emplace(real_name, Sizes{old_size, old_size});
}

void WrittenStreams::Release(const String& real_name) {
    const MutexGuard guard(&mutex_);
    const auto found = extended_.find(real_name);
    if (found == extended_.end()) return;
    Common::TraceExceptionOf(
        [&] { found->second.released_size = accessor_->OpenStream(real_name, 0)->GetSize(); });
}

void WrittenStreams::Publish(ArchiveStreamMetaEntry stream, uint64_t old_size) {
    // Opened before the table is touched: if this throws, the older stream stays in its place.
    const auto file = accessor_->OpenStream(stream.RealName, 0);
    const uint64_t size = file->GetSize();
    const MutexGuard guard(&mutex_);
    const auto known = streams_->FindStream(stream.Name);
    if (known && known->RealName == stream.RealName) {
        streams_->UpdateStream(stream);
    } else {
        if (known) streams_->MarkDeleted(stream.Name);
        stream.Identifier = file->GetIdentifier();
        streams_->Create(stream);
    }
    // The difference is unsigned, yet a file that shrank counts right: 70 - 100 wraps around, and
    // adding it takes 30 off the sum.
    added_size_ += size - old_size;
}

void WrittenStreams::RollBack() {
    const MutexGuard guard(&mutex_);
    for (const String& name : created_)
        Common::TraceExceptionOf([&] {
            if (accessor_->DoesStreamExist(name)) accessor_->DeleteStream(name);
        });
    for (const auto& [name, sizes] : extended_)
        Common::TraceExceptionOf([&] {
            if (created_.contains(name)) return;
            const auto stream = accessor_->OpenStream(name, 0);
            // With an old_size of 100 and a released_size of 150, a file of 150 bytes is cut to
            // 100, while one of 180 is left alone.
            if (stream->GetSize() != sizes.released_size) return;
            const std::shared_ptr<rio_file> file = stream->OpenForWrite();
            file->Truncate(sizes.old_size);
            Common::ThrowIfFileFailed(*file);
        });
    created_.clear();
    extended_.clear();
}

std::shared_ptr<rio_file> CreateStreamAppender(std::shared_ptr<rio_file> writer,
                                               std::shared_ptr<WrittenStreams> streams,
                                               const ArchiveStreamMetaEntry& stream,
                                               uint64_t old_size) {
    return std::make_shared<StreamAppender>(std::move(writer), std::move(streams), stream,
                                            old_size);
}

}  // namespace VizOdiziv
