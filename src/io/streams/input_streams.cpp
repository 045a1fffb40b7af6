/*
 * Turns files, file adapters and memory buffers into input streams. Reads from files go through
 * ReadBuffer, which finds the right call by overload, so that one class template serves both kinds
 * of seekable source. Those streams keep no position of their own: PRead moves the file's and puts
 * it back, under a mutex. The stream over a buffer has its own position and no lock, so threads
 * that share it must take turns.
 */
#include "io/streams/input_streams.h"

#include <algorithm>

#include "core/common/tracing.h"
#include "core/threads/mutex.h"

namespace VizOdiziv {
namespace {

using Common::i_file;
using Common::MutexGuard;
using Common::ri_file;

// What the streams need of a file object; an adapter has it already.
uint64_t ReadSome(i_file& file, void* data, uint64_t size) {
    return Common::CheckedReadSome(file, data, size);
}
uint64_t ReadSome(RIFileAdapter& adapter, void* data, uint64_t size) {
    return adapter.Read(data, size);
}
// Seeking by zero moves nothing and gives the present position.
uint64_t GetPositionOf(ri_file& file) { return Common::CheckedSeekRel(file, 0); }
uint64_t GetPositionOf(RIFileAdapter& adapter) { return adapter.GetPosition(); }
void Seek(ri_file& file, int64_t position) { Common::CheckedSeek(file, position); }
void Seek(RIFileAdapter& adapter, int64_t position) { adapter.Seek(position); }

// The overloads have to be declared above this: for a file type of Common, the lookup at
// instantiation searches that namespace and not this one.
template <class Source>
std::unique_ptr<Buffer> ReadBuffer(Source& source, uint64_t size) {
    auto buffer = CreateUninitializedBuffer(size);
    const uint64_t count = ReadSome(source, buffer->GetData(), size);
    // Cuts off what was not filled, since those bytes are undefined. At the end of the file the
    // count is 0 and the buffer comes back empty.
    return ShrinkBuffer(std::move(buffer), count);
}

class InputStreamOverIFile final : public InputStream {
public:
    explicit InputStreamOverIFile(PointerVariant<i_file> file) : file_(std::move(file)) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override { return ReadBuffer(*file_, size); }

private:
    const PointerVariant<i_file> file_;
};

template <class Source>
class RandomAccessInputStreamOver final : public RandomAccessInputStream {
public:
    explicit RandomAccessInputStreamOver(PointerVariant<Source> source)
        : source_(std::move(source)) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override {
        const MutexGuard guard(mutex_);
        return ReadBuffer(*source_, size);
    }

    // A file at 10 is at 10 again after PRead(100, 20). The methods called here lock the mutex
    // once more, so it must be one that its holder may lock again.
    std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) override {
        const MutexGuard guard(mutex_);
        const uint64_t position = GetPosition();
        try {
            SetPosition(offset);
            auto buffer = Read(size);
            SetPosition(position);
            return buffer;
        } catch (...) {
            // Going back may fail too; that must not replace the error that is being passed on.
            Common::TraceExceptionOf([&] { SetPosition(position); });
            throw;
        }
    }

    uint64_t GetPosition() override {
        const MutexGuard guard(mutex_);
        return GetPositionOf(*source_);
    }

    void SetPosition(uint64_t position) override {
        const MutexGuard guard(mutex_);
        Seek(*source_, position);
    }

private:
    const PointerVariant<Source> source_;
    Common::Mutex mutex_;  // keeps the seeks and the read of a PRead together
};

class InputStreamOverBuffer final : public RandomAccessInputStream {
public:
    explicit InputStreamOverBuffer(PointerVariant<Buffer> source) : source_(std::move(source)) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override {
        auto buffer = PRead(position_, size);
        // PRead leaves the position alone, so it advances here, by the bytes received and not by
        // those asked for.
        position_ += buffer->GetDataSize();
        return buffer;
    }

    std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) override {
        const uint64_t total = source_->GetDataSize();
        // Must precede the subtraction, which would wrap around for an offset behind the end. Of
        // 100 bytes, PRead(90, 20) gives 10 and PRead(100, 20) none.
        if (offset >= total) return CreateEmptyBuffer();
        return ToBuffer(source_->GetData() + offset, std::min(size, total - offset));
    }

    uint64_t GetPosition() override { return position_; }
    // Takes a position behind the end as well; reads there give an empty buffer.
    void SetPosition(uint64_t position) override { position_ = position; }

private:
    const PointerVariant<Buffer> source_;
    uint64_t position_ = 0;
};

}  // namespace

std::unique_ptr<InputStream> CreateInputStreamOverIFile(PointerVariant<i_file> file) {
    return std::make_unique<InputStreamOverIFile>(std::move(file));
}

std::unique_ptr<RandomAccessInputStream> CreateInputStreamOverRiFile(PointerVariant<ri_file> file) {
    return std::make_unique<RandomAccessInputStreamOver<ri_file>>(std::move(file));
}

std::unique_ptr<RandomAccessInputStream> CreateInputStreamOverRIFileAdapter(
    PointerVariant<RIFileAdapter> adapter) {
    return std::make_unique<RandomAccessInputStreamOver<RIFileAdapter>>(std::move(adapter));
}

std::unique_ptr<RandomAccessInputStream> CreateInputStreamOverBuffer(
    PointerVariant<Buffer> buffer) {
    return std::make_unique<InputStreamOverBuffer>(std::move(buffer));
}

}  // namespace VizOdiziv
