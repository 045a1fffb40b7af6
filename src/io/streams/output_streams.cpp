/*
 * Writes a stream's data to a file, and puts a guard around other streams. For the file, Write
 * passes the bytes on at once, while Close commits: it flushes, lets go of the file and then
 * closes the stream beneath, if there is one. Destruction without Close rolls back, with neither
 * the flush nor the closing. The guarded wrappers only forward each call to the inner stream.
 */
#include "io/streams/output_streams.h"

#include "core/file/checked_operations.h"
#include "io/transactable.h"
#include "tasks/thread_safe_base.h"

namespace VizOdiziv {
namespace {

class OutputStreamOverOFile final : public OutputStream, Transactable {
public:
    OutputStreamOverOFile(PointerVariant<Common::o_file> file, PointerVariant<OutputStream> origin)
        : origin_(std::move(origin)), file_(std::move(file)) {}
    // Has to be called in this class: from the destructor of a base a virtual call would no longer
    // reach this Finalize.
    ~OutputStreamOverOFile() override { Rollback(); }

    void Write(std::shared_ptr<Buffer> buffer) override {
        // Comes first because `file_` is null once Finalize has run.
        EnsureActive();
        Common::CheckedWrite(*file_, buffer->GetData(), buffer->GetDataSize());
    }

    void Close() override { Commit(); }

private:
    void Finalize(bool commit) override {
        // If the flush throws, the rest is skipped and `origin_` is not closed.
        if (commit) Common::CheckedFlush(*file_);
        // Precedes the closing of `origin_`, which the file may use until it is destroyed. Only
        // this reference is dropped: a borrowed or shared file lives on.
        file_.reset();
        if (commit && origin_) origin_->Close();
    }

    const PointerVariant<OutputStream> origin_;  // may be null; the file uses it to the end
    PointerVariant<Common::o_file> file_;
};

class ThreadSafeOutputStream final : public OutputStream, ThreadSafeBase<OutputStream> {
public:
    using ThreadSafeBase::ThreadSafeBase;

    // The guard is a temporary that lives to the end of the statement, so it covers the whole
    // inner call.
    void Write(std::shared_ptr<Buffer> buffer) override { GetGuard()->Write(std::move(buffer)); }
    void Close() override { GetGuard()->Close(); }
};

// Each call is guarded by itself. Between a SetPosition and a Read another thread may move the
// position, so threads that share the stream need PRead to read at a given place.
class ThreadSafeRandomAccessInputStream final : public RandomAccessInputStream,
                                                ThreadSafeBase<RandomAccessInputStream> {
public:
    using ThreadSafeBase::ThreadSafeBase;

    std::unique_ptr<Buffer> Read(uint64_t size) override { return GetGuard()->Read(size); }
    std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) override {
        return GetGuard()->PRead(offset, size);
    }
    uint64_t GetPosition() override { return GetGuard()->GetPosition(); }
    void SetPosition(uint64_t position) override { GetGuard()->SetPosition(position); }
};

}  // namespace

std::unique_ptr<OutputStream> CreateOutputStreamOverOFile(PointerVariant<Common::o_file> file) {
    return CreateOutputStreamOverOFile(std::move(file), nullptr);
}

std::unique_ptr<OutputStream> CreateOutputStreamOverOFile(PointerVariant<Common::o_file> file,
                                                          PointerVariant<OutputStream> origin) {
    return std::make_unique<OutputStreamOverOFile>(std::move(file), std::move(origin));
}

std::unique_ptr<OutputStream> CreateThreadSafeOutputStream(std::unique_ptr<OutputStream> inner,
                                                           std::shared_ptr<Common::Mutex> mutex) {
    return std::make_unique<ThreadSafeOutputStream>(std::move(inner), std::move(mutex));
}

std::unique_ptr<RandomAccessInputStream> CreateThreadSafeRandomAccessInputStream(
    std::unique_ptr<RandomAccessInputStream> inner, std::shared_ptr<Common::Mutex> mutex) {
    return std::make_unique<ThreadSafeRandomAccessInputStream>(std::move(inner), std::move(mutex));
}

}  // namespace VizOdiziv
