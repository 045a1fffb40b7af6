#pragma once

#include <condition_variable>
#include <deque>
#include <future>
#include <mutex>

#include "archive/format/units/output_unit.h"
#include "core/threads/thread.h"

namespace ArchiveApi {

// The threads that pack the units of all files, and the buffers that units leave to later ones.
// Both last as long as some file is being written.
class OutputStreamsPool {
public:
    static std::shared_ptr<OutputStreamsPool> GetStarted();
    ~OutputStreamsPool();

    // Packs a unit when its turn comes. The future has its bytes, or the error.
    std::future<std::span<const uint8_t>> Pack(std::shared_ptr<OutputCompressionUnit> unit,
                                               uint32_t padding, uint16_t version);

    std::vector<uint8_t> TakeBuffer();
    void ReturnBuffer(std::vector<uint8_t> buffer);

private:
    using Job =
        std::packaged_task<std::span<const uint8_t>(UnitCompressor&, std::vector<uint8_t>& spare)>;

    void Start();
    void Run();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Job> jobs_;
    std::vector<std::vector<uint8_t>> buffers_;
    bool is_stopping_ = false;
    std::vector<std::shared_ptr<Common::ThreadAccessor>> threads_;
};

// Writes the units of one file, in the order in which they come, on a thread of its own. The first
// error ends that: it is kept, whoever waits is let go, and later units are refused. Any thread may
// call, but only one hands units over and flushes.
class StreamWriter {
public:
    // The file's position stands at `offset`. The file outlives this object, which alone uses it.
    StreamWriter(Common::o_file& file, uint64_t offset, uint32_t padding, uint16_t version);
    ~StreamWriter();  // writes what is left first

    OutputStreamsPool& GetPool() { return *pool_; }

    // Waits while too much is under way.
    Common::Error Write(std::shared_ptr<OutputCompressionUnit> unit);

    // Waits until all units are written, and with `flush_file` flushes the file.
    Common::Error Flush(bool flush_file);

    // Waits until the unit is written, or never will be.
    void WaitFor(const OutputCompressionUnit& unit);

    Common::Error GetError();
    std::vector<CommonUnitInfo> TakeUnitInfo();  // of the data units written since the last call

private:
    struct Member {
        std::shared_ptr<OutputCompressionUnit> unit;
        size_t buffer_size;
        std::future<std::span<const uint8_t>> packed;
    };

    void Run();
    void WriteNext(Member& member);
    void BeginData(uint32_t data_type);
    void WriteBytes(std::span<const uint8_t> bytes);

    const std::shared_ptr<OutputStreamsPool> pool_;
    const uint32_t padding_;
    const uint16_t version_;

    // Used by the thread while there are members, and by Flush when there are none.
    Common::o_file& file_;
    uint64_t offset_;
    uint32_t data_type_ = TYPE_DATA_NON_RESIDENT;  // of the last unit
    bool is_aligned_ = false;                      // since the last flush

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Member> members_;  // the first one until it is written
    size_t queued_size_ = 0;      // of their buffers
    Common::Error error_;
    std::vector<CommonUnitInfo> unit_info_;
    bool is_closing_ = false;
    std::shared_ptr<Common::ThreadAccessor> thread_;
};

}  // namespace ArchiveApi
