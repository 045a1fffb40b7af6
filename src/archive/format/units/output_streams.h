#pragma once

#include "archive/format/units/marks.h"
#include "archive/format/units/output_unit.h"

// What is written into a file of an archive. Streams come from its OutputStreamManager, which
// outlives them; one thread uses them and it. A stream lies in as many units as it takes:
//
//     | word | bytes of a sub-stream ... | word | bytes of the next one ... |      first unit
//     | word | more bytes of that ... |                                            next unit
//
//     word    count of the bytes that follow in this unit << 8 | 0xB0
//
//     auto stream = manager.CreateStream(TYPE_DATA_NON_RESIDENT, true);
//     auto sub_stream = stream->CreateSubStream();
//     const auto start = sub_stream->GetMark();
//     if (sub_stream->Write(data, size) != size) throw ...    manager.GetError() says why
//     sub_stream->Close();
//     if (!stream->Close()) throw ...
//
// When data has gone to a unit, it can still fail to reach the file: Flush of the manager tells.
namespace ArchiveApi {

class OutputStreamManager;
class OutputSubStream;
class StreamWriter;

// Where records are written, in the file's order of bytes.
class SimpleOutputStream {
public:
    virtual ~SimpleOutputStream() = default;
    virtual size_t Write(const void* data, size_t size) = 0;  // less only when the file has failed

    template <class T>
    void WriteValue(const T& value) {
        static_assert(std::has_unique_object_representations_v<T>);
        Write(&value, sizeof value);
    }
};

class OutputStream {
public:
    // A stream that fits one small unit may share it with others, if `gather_small` says so.
    OutputStream(OutputStreamManager& manager, uint32_t data_type, bool gather_small);
    OutputStream(const OutputStream&) = delete;

    // One at a time, closed before the next one and before the stream.
    std::unique_ptr<OutputSubStream> CreateSubStream();
    std::shared_ptr<Mark> GetMark() const;  // of the place that is written next

    // Hands over the last unit; false when the file has failed. What is not closed is lost.
    bool Close();

private:
    friend class OutputSubStream;

    OutputCompressionUnit& GetUnit() const;
    size_t Write(const void* data, size_t size);
    uint32_t RemoveLast(uint32_t size);
    void BeginPortion();
    void EndPortion();
    bool StartNextUnit();
    bool HandOver(const std::shared_ptr<OutputCompressionUnit>& unit);

    OutputStreamManager& manager_;
    const uint32_t data_type_;
    const bool gather_small_;
    std::shared_ptr<OutputCompressionUnit> unit_;  // null: closed
    uint32_t header_position_ = 0;                 // of the sub-stream's word in this unit
};

// A part of a stream. A mark taken before anything is written is that of its first byte.
class OutputSubStream final : public SimpleOutputStream {
public:
    explicit OutputSubStream(OutputStream& stream) : stream_(&stream) {}
    OutputSubStream(const OutputSubStream&) = delete;
    ~OutputSubStream() override { Close(); }

    // After Close, these throw InvalidApiUsage.
    size_t Write(const void* data, size_t size) override;
    // Takes the last bytes back, as far as they are still in the unit that is being filled. Gives
    // their number.
    uint32_t RemoveLast(uint32_t size);
    std::shared_ptr<Mark> GetMark() const;

    void Close();

private:
    OutputStream& GetStream() const;

    OutputStream* stream_;  // null: closed
};

// Tells where a unit lies that was flushed. The manager outlives it.
class FlushOffsetHolder {
public:
    FlushOffsetHolder(StreamWriter& writer, std::shared_ptr<OutputCompressionUnit> unit)
        : writer_(writer), unit_(std::move(unit)) {}

    uint64_t GetOffset() const;    // waits until the unit is written; 0 when it can't be
    bool IsStreamHealthy() const;  // ask after GetOffset

private:
    StreamWriter& writer_;
    std::shared_ptr<OutputCompressionUnit> unit_;
};

// A unit of the metadata, which is built in memory; at most 8 MiB. Its first 4 bytes are a word
// with the count of the rest. After Flush every call throws LibraryInternalError.
class RandomOutputStream final : public SimpleOutputStream {
public:
    RandomOutputStream(OutputStreamManager& manager, BlockType type, uint32_t compression_level);

    size_t Write(const void* data, size_t size) override;            // always all
    void WriteTo(uint32_t position, const void* data, size_t size);  // over what is there
    uint32_t Reserve(uint32_t size);  // writes zeros and gives their position
    uint32_t GetPosition() const;

    // Hands the unit over to be written. Throws BlockTooBig for one that is too large, and
    // ArchiveWriteError when the file has failed.
    FlushOffsetHolder Flush();

private:
    OutputCompressionUnit& GetUnit() const;

    OutputStreamManager& manager_;
    std::shared_ptr<OutputCompressionUnit> unit_;
};

}  // namespace ArchiveApi
