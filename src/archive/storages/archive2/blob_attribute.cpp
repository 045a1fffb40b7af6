/*
 * Turns non-resident attributes into streams for blobs. The writer cuts its data into pieces that
 * each ask for a key point, and the reader uses these points to reach an offset without reading
 * all that lies before it. The methods of both streams take the archive's mutex, since other items
 * use the same archive between two calls. A blob stays only if its writer was closed.
 */
#include "archive/storages/archive2/blob_attribute.h"

#include <algorithm>

#include "archive/format/messages.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"
#include "io/streams/forward_only_streams.h"

namespace VizOdiziv {
namespace {

using ArchiveApi::ATTRIBUTE_NONRESIDENT;
using Common::Error;

// Who reads from the middle of a blob begins at a key point, and the format makes none that are
// nearer to each other.
constexpr uint64_t kKeyPointDistance = 256 << 10;

class Archive2OutputStream final : public OutputStream {
public:
    Archive2OutputStream(std::shared_ptr<ArchiveApi::Item> item, uint32_t id,
                         const ArchiveMutex& mutex)
        : mutex_(mutex), id_(id), item_(std::move(item)) {
        const std::lock_guard lock(*mutex_);
        item_->ResetAttribute(id_, ATTRIBUTE_NONRESIDENT);
        item_->AppendAttribute(id_, ATTRIBUTE_NONRESIDENT);  // an empty blob is one, too
    }
    // Without Close the item is still there, and the unfinished blob is taken back, so that it
    // can't pass for a whole one.
    ~Archive2OutputStream() override {
        if (!item_) return;
        const std::lock_guard lock(*mutex_);
        Common::TraceExceptionOf([&] { item_->ResetAttribute(id_, ATTRIBUTE_NONRESIDENT); });
    }

    void Write(std::shared_ptr<Buffer> buffer) override {
        const std::lock_guard lock(*mutex_);
        const uint8_t* const data = buffer->GetData();
        const uint64_t size = buffer->GetDataSize();
        // 600 KB in one buffer become pieces of 256, 256 and 88 KB. Key points are given by size_,
        // the offset in the whole blob, while done counts within this buffer. Not to be called
        // after Close, when the item is null.
        for (uint64_t done = 0; done < size;) {
            const uint64_t count = std::min(size - done, kKeyPointDistance);
            item_->SetKeyPoint(size_);
            WritePiece(data + done, count);
            done += count;
            size_ += count;
        }
    }

    void Close() override {
        const std::lock_guard lock(*mutex_);
        // Tells the destructor that the blob is complete.
        item_.reset();
    }

private:
    void WritePiece(const uint8_t* data, uint64_t size) {
        try {
            item_->WriteAttribute(id_, ATTRIBUTE_NONRESIDENT, data, size);
        } catch (const Error& error) {
            // Another item was written meanwhile, so what this one had is in the file.
            if (error.GetCode() != Messages::InvalidApiUsage.code) throw;
            // Takes the attribute up again at its end and repeats the same piece. This relies on
            // the failed call having stored none of it. A second failure goes to the caller.
            item_->AppendAttribute(id_, ATTRIBUTE_NONRESIDENT);
            item_->WriteAttribute(id_, ATTRIBUTE_NONRESIDENT, data, size);
        }
    }

    const ArchiveMutex mutex_;
    const uint32_t id_;
    std::shared_ptr<ArchiveApi::Item> item_;  // null once the blob is complete
    uint64_t size_ = 0;
};

class AttributeStreamWrapper final : public RandomAccessInputStream {
public:
    AttributeStreamWrapper(std::shared_ptr<const void> archive,
                           std::shared_ptr<ArchiveApi::AttributeEnumerator> attribute,
                           const ArchiveMutex& mutex)
        : mutex_(mutex),
          archive_(std::move(archive)),
          attribute_(std::move(attribute)),
          size_(attribute_->Size()) {}

    // May return less than was asked for; the position moves by what came. An empty buffer means
    // the end, or a size of 0.
    std::unique_ptr<Buffer> Read(uint64_t size) override {
        const std::lock_guard lock(*mutex_);
        auto buffer = ReadAt(position_, size);
        position_ += buffer->GetDataSize();
        return buffer;
    }
    // Leaves the position for Read alone, but moves the attribute's own stream, which both share
    // through next_.
    std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) override {
        const std::lock_guard lock(*mutex_);
        return ReadAt(offset, size);
    }
    uint64_t GetPosition() override {
        const std::lock_guard lock(*mutex_);
        return position_;
    }
    void SetPosition(uint64_t position) override {
        const std::lock_guard lock(*mutex_);
        // An offset beyond the end is accepted; reads from there return an empty buffer.
        position_ = position;
    }

private:
    std::unique_ptr<Buffer> ReadAt(uint64_t offset, uint64_t size) {
        if (size == 0 || offset >= size_) return CreateEmptyBuffer();
        // Short ways forward are skipped, while a step back or 256 KB and more goes through a key
        // point. From 100000 to 300000 the stream skips 200000 bytes; to 400000 it would jump, and
        // from a key point at 262144 skip the other 137856.
        if (offset < next_ || offset - next_ >= kKeyPointDistance)
            next_ = attribute_->SetStreamToKeyPoint(offset);
        while (next_ < offset) next_ += EnsureNotEnded(attribute_->Skip(offset - next_));

        // The offset is below size_ here, so the difference can't wrap: 500 bytes at 900 of 1000
        // become 100.
        auto buffer = CreateUninitializedBuffer(std::min(size, size_ - offset));
        const uint64_t count =
            EnsureNotEnded(attribute_->Read(buffer->GetData(), buffer->GetDataSize()));
        next_ += count;
        return ShrinkBuffer(std::move(buffer), count);
    }

    static uint64_t EnsureNotEnded(uint64_t count) {
        // Callers ask only for bytes within size_, so 0 means that data is missing. Without the
        // error the skipping loop would never end.
        if (count == 0) throw Error(Messages::EndOfFile);
        return count;
    }

    const ArchiveMutex mutex_;
    // Only held, so that the archive outlives the open blob. Declared before attribute_, it is
    // released after it.
    const std::shared_ptr<const void> archive_;
    const std::shared_ptr<ArchiveApi::AttributeEnumerator> attribute_;
    const uint64_t size_;
    uint64_t next_ = 0;  // where the attribute's own stream stands
    uint64_t position_ = 0;
};

}  // namespace

std::shared_ptr<RandomAccessOutputStream> CreateBlobAttribute(
    std::shared_ptr<ArchiveApi::Item> item, uint32_t id, const ArchiveMutex& mutex) {
    // The inner stream can only append, so the stub gives it the interface that callers expect.
    return CreateRandomAccessOutputStreamStub(
        std::make_unique<Archive2OutputStream>(std::move(item), id, mutex));
}

std::shared_ptr<RandomAccessInputStream> OpenBlobAttribute(
    std::shared_ptr<const void> archive, std::shared_ptr<ArchiveApi::AttributeEnumerator> attribute,
    const ArchiveMutex& mutex) {
    return std::make_shared<AttributeStreamWrapper>(std::move(archive), std::move(attribute),
                                                    mutex);
}

}  // namespace VizOdiziv
