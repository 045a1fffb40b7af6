#include "io/streams/positional_reader.h"

#include <algorithm>
#include <mutex>

#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {
namespace {

using Common::String;

class PositionalReaderOverFile final : public PositionalReader {
public:
    explicit PositionalReaderOverFile(std::shared_ptr<Common::ri_file> file)
        : file_(std::move(file)) {}

    // The range may come from a damaged archive: no more is allocated than the file has.
    std::unique_ptr<Buffer> ReadBlock(const String&, const BlockRange& range) override {
        const std::lock_guard lock(mutex_);
        const uint64_t file_size = Common::GetFileSize(*file_);
        if (range.Position >= file_size) return CreateEmptyBuffer();
        const uint64_t size = std::min(range.Size, file_size - range.Position);
        auto buffer = CreateUninitializedBuffer(size);
        Common::CheckedSeek(*file_, range.Position);
        Common::CheckedRead(*file_, buffer->GetData(), size);
        return buffer;
    }

    uint64_t GetSize(const String&) override {
        const std::lock_guard lock(mutex_);
        return Common::GetFileSize(*file_);
    }

private:
    const std::shared_ptr<Common::ri_file> file_;
    std::mutex mutex_;
};

class StreamOverPositionalReader final : public RandomAccessInputStream {
public:
    StreamOverPositionalReader(std::shared_ptr<PositionalReader> reader, const String& name,
                               const BlockRange& range)
        : reader_(std::move(reader)), name_(name), range_(range) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override {
        auto buffer = PRead(position_, size);
        position_ += buffer->GetDataSize();
        return buffer;
    }

    std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) override {
        if (size == 0 || offset >= range_.Size) return CreateEmptyBuffer();
        const uint64_t position = range_.Position + offset;
        if (position < offset) throw Common::Error(Messages::EndOfFile);  // the sum has wrapped
        auto buffer = reader_->ReadBlock(name_, {position, std::min(size, range_.Size - offset)});
        if (buffer->GetDataSize() == 0) throw Common::Error(Messages::EndOfFile);
        return buffer;
    }

    uint64_t GetPosition() override { return position_; }
    void SetPosition(uint64_t position) override { position_ = position; }

private:
    const std::shared_ptr<PositionalReader> reader_;
    const String name_;
    const BlockRange range_;
    uint64_t position_ = 0;  // in the range
};

}  // namespace

std::shared_ptr<PositionalReader> CreatePositionalReaderOverFile(
    std::shared_ptr<Common::ri_file> file) {
    return std::make_shared<PositionalReaderOverFile>(std::move(file));
}

std::shared_ptr<RandomAccessInputStream> CreateStreamOverPositionalReader(
    std::shared_ptr<PositionalReader> reader, const String& name, const BlockRange& range) {
    return std::make_shared<StreamOverPositionalReader>(std::move(reader), name, range);
}

}  // namespace VizOdiziv
