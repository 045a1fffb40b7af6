/*
 * Packs units on a few shared threads and writes them to one file in the order in which they were
 * handed over. StreamWriter::Write gives each unit to the pool as a job and queues the job's
 * future beside it. The writer's own thread takes the front future, waits for its bytes and writes
 * them, so units may be packed out of order and still land in order. A unit learns its offset only
 * then, as this depends on the packed sizes of those before it.
 */
#include "archive/format/units/unit_writer.h"

#include <algorithm>

#include "backup/ioctl_requests.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"
#include "core/threads/system_info.h"
#include "core/threads/thread_pool.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// How much may wait to be written to one file.
size_t GetMostQueuedSize() {
    // A tenth of the memory, within 16 to 32 MiB: 200 MiB of memory give 20 MiB, and from 320 MiB
    // on it stays at 32 MiB.
    constexpr uint64_t kLeast = 0x1000000, kMost = 0x2000000;
    static const size_t size = std::clamp(Common::GetMemoryStatus().total / 10, kLeast, kMost);
    return size;
}

// Takes the error of a request that not every file knows.
void CheckRequest(Common::file_object& file) {
    const Error error = file.TakeError();
    if (error.GetCode() != Messages::NotSupported.code) Common::ThrowIfError(error);
}

}  // namespace

// ---- Packing

std::shared_ptr<OutputStreamsPool> OutputStreamsPool::GetStarted() {
    static std::mutex mutex;
    // Weak, so that the writers alone keep the pool alive. When the last one lets go, its threads
    // end, and the next call starts a new pool.
    static std::weak_ptr<OutputStreamsPool> last;
    const std::lock_guard lock(mutex);
    auto pool = last.lock();
    if (!pool) {
        pool = std::make_shared<OutputStreamsPool>();
        pool->Start();
        last = pool;
    }
    return pool;
}

void OutputStreamsPool::Start() {
    for (int count = std::min(Common::GetProcessorCount(), 3); count > 0; --count)
        threads_.push_back(Common::CreateThread([this] { Run(); }));
}

OutputStreamsPool::~OutputStreamsPool() {
    {
        const std::lock_guard lock(mutex_);
        // Set under the mutex, or a thread that has just tested the condition could go to sleep
        // after the notification and never wake.
        is_stopping_ = true;
    }
    changed_.notify_all();
    for (const auto& thread : threads_) thread->Wait();
}

void OutputStreamsPool::Run() {
    UnitCompressor compressor;
    std::vector<uint8_t> spare;
    for (;;) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return !jobs_.empty() || is_stopping_; });
        // Jobs still queued are run even while stopping, so a future that Pack gave out gets its
        // result.
        if (jobs_.empty()) return;
        Job job = std::move(jobs_.front());
        jobs_.pop_front();
        lock.unlock();
        // The unit and this may exchange their buffers, and only large ones are used again.
        if (spare.size() < kUnitBufferSize) spare.resize(kUnitBufferSize);
        // An error thrown while packing goes into the job's future and doesn't end this thread.
        job(compressor, spare);
    }
}

std::future<std::span<const uint8_t>> OutputStreamsPool::Pack(
    std::shared_ptr<OutputCompressionUnit> unit, uint32_t padding, uint16_t version) {
    Job job([=](UnitCompressor& compressor, std::vector<uint8_t>& spare) {
        return unit->PrepareWrite(compressor, spare, padding, version);
    });
    // Taken before the job is moved into the queue, since the moved object no longer has a future
    // to give.
    auto packed = job.get_future();
    {
        const std::lock_guard lock(mutex_);
        jobs_.push_back(std::move(job));
    }
    changed_.notify_one();
    return packed;
}

std::vector<uint8_t> OutputStreamsPool::TakeBuffer() {
    {
        const std::lock_guard lock(mutex_);
        if (!buffers_.empty()) {
            auto buffer = std::move(buffers_.back());
            buffers_.pop_back();
            return buffer;
        }
    }
    return std::vector<uint8_t>(kUnitBufferSize);
}

void OutputStreamsPool::ReturnBuffer(std::vector<uint8_t> buffer) {
    // TakeBuffer promises at least kUnitBufferSize, so smaller ones are dropped. Those over twice
    // that size are dropped too, lest they hold memory for ordinary units.
    if (buffer.size() < kUnitBufferSize || buffer.size() > 2 * kUnitBufferSize) return;
    const std::lock_guard lock(mutex_);
    buffers_.push_back(std::move(buffer));
}

// ---- Writing

StreamWriter::StreamWriter(Common::o_file& file, uint64_t offset, uint32_t padding,
                           uint16_t version)
    : pool_(OutputStreamsPool::GetStarted()),
      padding_(padding),
      version_(version),
      file_(file),
      offset_(offset) {
    // Started last, when all that Run uses has been initialised.
    thread_ = Common::CreateThread([this] { Run(); });
}

StreamWriter::~StreamWriter() {
    {
        const std::lock_guard lock(mutex_);
        is_closing_ = true;
    }
    changed_.notify_all();
    thread_->Wait();
}

Error StreamWriter::Write(std::shared_ptr<OutputCompressionUnit> unit) {
    // Kept in the member, because packing may exchange the unit's buffer, and Run must subtract
    // the same number that is added here.
    const size_t size = unit->GetBufferSize();
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] {
        // An empty queue takes a unit of any size; one larger than the limit would otherwise wait
        // forever.
        return error_ || members_.empty() || queued_size_ + size <= GetMostQueuedSize();
    });
    if (error_) return error_;
    auto packed = pool_->Pack(unit, padding_, version_);
    members_.push_back({std::move(unit), size, std::move(packed)});
    queued_size_ += size;
    changed_.notify_all();
    return {};
}

void StreamWriter::Run() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return !members_.empty() || is_closing_; });
        if (members_.empty()) return;
        Member& member = members_.front();  // stays in place while others come
        lock.unlock();
        Error error;
        try {
            WriteNext(member);
        } catch (...) {
            error = Common::ConvertAnyExceptionToError();
            Common::TraceCommonError(4, error);
        }
        lock.lock();
        queued_size_ -= member.buffer_size;
        // Removed only after it was written, so an empty queue tells Flush that nothing is under
        // way.
        members_.pop_front();
        if (error) {
            error_ = error;
            members_.clear();
        }
        changed_.notify_all();
    }
}

void StreamWriter::WriteNext(Member& member) {
    OutputCompressionUnit& unit = *member.unit;
    // Waits for the pool, and throws the packing error here, before any byte of this unit reaches
    // the file.
    const std::span<const uint8_t> bytes = member.packed.get();
    if (!is_aligned_ || unit.GetDataType() != data_type_) BeginData(unit.GetDataType());
    const uint64_t offset = offset_;
    WriteBytes(bytes);
    if (bytes.size() > 0x1FC000)
        Common::TraceTextMessage(2, 23, 0,
                                 "ArchiveApi::WriteData unitWrittenSize greater than "
                                 "OutputCompressionUnit::TO_FINALIZE_SIZE!");

    if (!IsMetadataBlock(unit.GetType())) {
        const std::lock_guard lock(mutex_);
        unit_info_.push_back({offset, ParseUnitHeader(bytes)->word, unit.GetSize()});
    }
    unit.SetPlace(offset, bytes.size());
    // Comes last, since another unit may fill the buffer as soon as it is back in the pool.
    pool_->ReturnBuffer(unit.TakeBuffer());
}

// The layers beneath may end what they have begun. A filler unit then leads to the next multiple of
// the padding.
void StreamWriter::BeginData(uint32_t data_type) {
    if (data_type != data_type_) {
        VizOdiziv::HdchIoctlRequest change(data_type == TYPE_DATA_SERVICE ? 2 : 0);
        file_.IOCTL(change);
        CheckRequest(file_);
        data_type_ = data_type;
    }
    VizOdiziv::WpadIoctlRequest begin;
    begin.offset = offset_;
    file_.IOCTL(begin);
    CheckRequest(file_);
    // The layers beneath have moved the position by this much, and later units must be placed
    // behind it.
    offset_ += begin.padding_size;

    if (offset_ != RoundUp(offset_, padding_)) {
        constexpr uint8_t kNothing[] = {0x78, 1, 3, 0, 0, 0, 0, 1};  // a zlib stream
        constexpr size_t kLeastSize = sizeof kNothing + 8;
        std::vector<uint8_t> buffer(kHeaderRoom + sizeof kNothing);
        std::ranges::copy(kNothing, &buffer[kHeaderRoom]);
        // Leaves room for at least 16 bytes. With a padding of 4096, a filler at 4000 takes 96
        // bytes, but one at 4090 has too little room before 4096 and takes 4102, up to 8192.
        const uint64_t size = RoundUp(offset_ + kLeastSize, padding_) - offset_;
        WriteBytes(FinishUnit(buffer, sizeof kNothing, BLOCK_TYPE_FILLER, COMPRESSION_ZLIB, size,
                              version_));
    }
    is_aligned_ = true;
}

void StreamWriter::WriteBytes(std::span<const uint8_t> bytes) {
    while (!bytes.empty()) {
        size_t count = 0;
        file_.Write(bytes.data(), bytes.size(), count);
        Common::ThrowIfError(file_.TakeError());
        // Without this, a file that takes nothing and reports no error would keep the loop going
        // forever.
        if (count == 0) throw Error(Messages::DiskFull);
        offset_ += count;
        bytes = bytes.subspan(count);
    }
}

Error StreamWriter::Flush(bool flush_file) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return members_.empty(); });
    if (error_ || !flush_file) return error_;
    // The writer's thread sleeps while the queue is empty, and the caller is the one who could
    // fill it, so the file can be used here without the lock.
    lock.unlock();
    file_.Flush();
    const Error error = file_.TakeError();
    // Makes the next unit pass through BeginData, even if its data type is the same.
    is_aligned_ = false;
    lock.lock();
    return error_ = error;
}

void StreamWriter::WaitFor(const OutputCompressionUnit& unit) {
    std::unique_lock lock(mutex_);
    // The place is set without the lock, but Run takes the lock before it notifies, so this can't
    // miss the change.
    changed_.wait(lock, [&] { return error_ || unit.Resolve(0).unit_offset != kNoOffset; });
}

Error StreamWriter::GetError() {
    const std::lock_guard lock(mutex_);
    return error_;
}

std::vector<CommonUnitInfo> StreamWriter::TakeUnitInfo() {
    const std::lock_guard lock(mutex_);
    return std::exchange(unit_info_, {});
}

}  // namespace ArchiveApi
