/*
 * Lets sequential streams stand in for random access ones by comparing each offset with how far
 * the stream has come. Each stub keeps two numbers: the position that the caller sees and sets,
 * and the count of bytes that went through the stream. Setting the position moves nothing, so an
 * offset that can't be served shows only at the next read or write. A mutex in each stub guards
 * these numbers together with the reads and writes.
 */
#include "io/streams/forward_only_streams.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "core/common/error.h"
#include "core/file/messages.h"
#include "io/messages.h"
#include "tasks/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;

class RandomAccessInputStreamStub final : public RandomAccessInputStream {
public:
    explicit RandomAccessInputStreamStub(PointerVariant<InputStream> stream)
        : stream_(std::move(stream)) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override {
        const std::lock_guard lock(mutex_);
        auto buffer = ReadAt(position_, size);
        position_ += buffer->GetDataSize();
        return buffer;
    }

    // Leaves the position but uses up the stream. On a new stub PRead(100, 50) skips 100 bytes
    // and, if it gets all 50, brings `taken_` to 150; a Read at position 0 then throws.
    std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) override {
        const std::lock_guard lock(mutex_);
        return ReadAt(offset, size);
    }

    uint64_t GetPosition() override {
        const std::lock_guard lock(mutex_);
        return position_;
    }

    void SetPosition(uint64_t position) override {
        const std::lock_guard lock(mutex_);
        position_ = position;
    }

private:
    std::unique_ptr<Buffer> ReadAt(uint64_t offset, uint64_t size) {
        constexpr uint64_t kSkippedAtOnce = 128 << 10;
        if (offset < taken_) throw Error(Messages::StreamOperationNotSupported);
        // A short read only means another round, an empty one that the stream ended before
        // `offset`. With full reads a gap of 300000 bytes is skipped as 131072, 131072 and 37856.
        while (taken_ < offset)
            if (Take(std::min(kSkippedAtOnce, offset - taken_))->GetDataSize() == 0)
                throw Error(Messages::EndOfFile);
        return Take(size);
    }

    std::unique_ptr<Buffer> Take(uint64_t size) {
        auto buffer = stream_->Read(size);
        taken_ += buffer->GetDataSize();
        return buffer;
    }

    const PointerVariant<InputStream> stream_;
    std::mutex mutex_;
    uint64_t position_ = 0;
    uint64_t taken_ = 0;  // bytes, from the stream
};

class RandomAccessOutputStreamStub final : public RandomAccessOutputStream {
public:
    explicit RandomAccessOutputStreamStub(PointerVariant<OutputStream> stream)
        : stream_(std::move(stream)) {}

    void Write(std::shared_ptr<Buffer> buffer) override {
        const std::lock_guard lock(mutex_);
        WriteAt(position_, std::move(buffer));
        position_ = end_;
    }

    // The position stays behind: after a PWrite of 10 bytes at 0 the next Write throws until
    // SetPosition(10).
    void PWrite(uint64_t offset, std::shared_ptr<Buffer> buffer) override {
        const std::lock_guard lock(mutex_);
        WriteAt(offset, std::move(buffer));
    }

    // Accepts only the present size, for which there is nothing to do.
    void Truncate(uint64_t size) override {
        const std::lock_guard lock(mutex_);
        CheckIsEnd(size);
    }

    void Close() override {
        {
            const std::lock_guard lock(mutex_);
            // Clears the flag for good, so that later writes and a second Close throw.
            Begin();
        }
        stream_->Close();  // after the last write: nobody has to wait meanwhile
    }

    uint64_t GetPosition() override {
        const std::lock_guard lock(mutex_);
        return position_;
    }

    void SetPosition(uint64_t position) override {
        const std::lock_guard lock(mutex_);
        position_ = position;
    }

private:
    void CheckIsEnd(uint64_t offset) const {
        if (offset != end_) throw Error(Messages::StreamOperationNotSupported);
    }

    void WriteAt(uint64_t offset, std::shared_ptr<Buffer> buffer) {
        // Comes before Begin, so that a wrong offset is refused without making the stub unusable.
        CheckIsEnd(offset);
        Begin();
        // Taken before the move gives the buffer away.
        const uint64_t size = buffer->GetDataSize();
        stream_->Write(std::move(buffer));
        end_ += size;
        // Reached only if the write did not throw; otherwise the flag stays as Begin left it.
        is_whole_ = true;
    }

    // After a write that failed the stream lacks bytes: it takes no more, and can't be completed.
    void Begin(Common::Here here = {}) {
        if (!std::exchange(is_whole_, false))
            throw Error(Common::RaisedText(Messages::ObjectInvalid, here));
    }

    const PointerVariant<OutputStream> stream_;
    std::mutex mutex_;
    uint64_t position_ = 0;
    uint64_t end_ = 0;
    bool is_whole_ = true;  // and open
};

}  // namespace

std::shared_ptr<RandomAccessInputStream> CreateRandomAccessInputStreamStub(
    PointerVariant<InputStream> stream) {
    return std::make_shared<RandomAccessInputStreamStub>(std::move(stream));
}

std::shared_ptr<RandomAccessOutputStream> CreateRandomAccessOutputStreamStub(
    PointerVariant<OutputStream> stream) {
    return std::make_shared<RandomAccessOutputStreamStub>(std::move(stream));
}

}  // namespace VizOdiziv
