#include "backup/crypt/encrypted_file.h"

#include <algorithm>
#include <deque>
#include <limits>

#include "backup/crypt/secret.h"
#include "backup/crypt/segment.h"
#include "backup/error_codes.h"
#include "backup/ioctl_requests.h"
#include "core/common/exception.h"
#include "core/common/explain.h"
#include "core/file/file_checks.h"

namespace Backup::Streams::Crypto {
namespace {

using namespace Common;
using namespace VizOdiziv;

constexpr uint64_t kCipherBlock = 16;
constexpr uint64_t kFarthest = std::numeric_limits<int64_t>::max();  // that can be sought

// Runs what throws, for a file that keeps its errors.
template <class Operation>
void Try(file_object& file, Operation operation) {
    try {
        operation();
    } catch (...) {
        file.SetError(ConvertCurrentExceptionToError());
    }
}

void SendRequest(file_object& file, IoctlRequest& request) {
    file.IOCTL(request);
    ThrowIfFileFailed(file);
}

}  // namespace

// An encrypted file: segments one behind the other. Shows the data of all of them as one file.
//
// What is written goes into a new segment behind the last, wherever the position is. A flush
// completes the segment; only then is its data there to be read. The destructor flushes as well.
//
// After a failed write nothing more can be written. A file that can be truncated loses the segment
// that failed, so that those before it can be read again.
class RIOStream final : public Common::rio_file {
public:
    // Each throws when the file can't be opened. A wrong password shows when something is read, but
    // at once where there is something to extend.

    // To read the first `size` bytes of a file. Without `information` each segment has its own.
    RIOStream(std::shared_ptr<Common::ri_file> source, std::u16string_view password,
              std::vector<uint8_t> information, uint64_t size);

    // To read and extend a file of that size, which has `foreign_size` bytes of others behind it.
    RIOStream(std::shared_ptr<Common::rio_file> file, std::u16string_view password,
              uint32_t algorithm, uint64_t size, uint64_t foreign_size);

    // To write a new file.
    RIOStream(std::shared_ptr<Common::o_file> target, std::u16string_view password,
              uint32_t algorithm);

    ~RIOStream() override;

    void Read(void* buffer, size_t size, size_t& count) override;
    void Write(const void* buffer, size_t size, size_t& count) override;
    void Flush() override;
    void Truncate(int64_t size) override;

    // Past the end nothing fails before it is read.
    uint64_t Seek(int64_t position) override;
    uint64_t SeekRel(int64_t distance) override { return Seek(position_ + distance); }
    uint64_t SeekEnd(int64_t distance) override { return Seek(logical_size_ + distance); }
    uint64_t GetSize() override { return logical_size_; }

    // Volumes are answered in terms of the data, each cut to one segment. Other requests that carry
    // positions are refused.
    void IOCTL(Common::IoctlRequest& request) override;

    uint32_t GetFormatVersion() const;  // of the first segment

private:
    struct DecryptionBlock {
        DecryptionData data;
        bool is_missing = false;                    // stands for volumes that aren't there
        std::unique_ptr<Common::ri_file> reader{};  // from its first use on
    };
    using BlockIterator = std::deque<DecryptionBlock>::iterator;

    void InitDecryptionBlocks(uint64_t end);
    bool InitBlocksByVolumeInfo(uint64_t end);
    uint64_t PushFrontBlock(uint64_t end);
    void CountLogicalOffsets();

    BlockIterator FindBlockByDataOffset(uint64_t offset);
    BlockIterator FindReadableBlock(uint64_t offset);
    Common::ri_file& EnsureReader(DecryptionBlock& block);
    Common::ri_file& GetReaderAtPosition();

    void PositionAtEnd();
    void EnsureWriter();
    void PushBackBlock(DecryptionData data);
    [[noreturn]] void GiveUpSegment(Common::Error reason);

    void ProcessIoctlOnDecryptionBlocks(Common::IoctlRequest& request);
    void GetVolumeInfo(VizOdiziv::GvinIoctlRequest& request);

    const std::shared_ptr<Common::rio_file> file_;   // both of the next, or null
    const std::shared_ptr<Common::ri_file> source_;  // null when it is only written
    const std::shared_ptr<Common::o_file> target_;   // null when it is only read
    const ::Crypto::SecretText password_;
    const uint32_t algorithm_ = 0;
    const std::vector<uint8_t> information_;

    std::deque<DecryptionBlock> blocks_;
    std::unique_ptr<EncryptedStream> writer_;  // of the segment that isn't complete
    Common::Error writer_error_;               // why there can't be another
    uint64_t end_offset_ = 0;                  // of the file without that segment
    uint64_t foreign_size_ = 0;                // what lies there between the segments
    uint64_t logical_size_ = 0;                // of their data
    uint64_t position_ = 0;
    bool is_seek_pending_ = false;  // nobody has looked yet whether there is data at the position
};

RIOStream::RIOStream(std::shared_ptr<ri_file> source, std::u16string_view password,
                     std::vector<uint8_t> information, uint64_t size)
    : source_(std::move(source)), password_(password), information_(std::move(information)) {
    InitDecryptionBlocks(size);
}

RIOStream::RIOStream(std::shared_ptr<rio_file> file, std::u16string_view password,
                     uint32_t algorithm, uint64_t size, uint64_t foreign_size)
    : file_(std::move(file)),
      source_(file_),
      target_(file_),
      password_(password),
      algorithm_(algorithm),
      foreign_size_(foreign_size) {
    InitDecryptionBlocks(size);
    // Nobody could read what one password has begun and another goes on with.
    if (!blocks_.empty()) EnsureReader(blocks_.back());
}

RIOStream::RIOStream(std::shared_ptr<o_file> target, std::u16string_view password,
                     uint32_t algorithm)
    : target_(std::move(target)), password_(password), algorithm_(algorithm) {}

RIOStream::~RIOStream() {
    if (writer_) Flush();
}

// ---- Reading

void RIOStream::Read(void* buffer, size_t size, size_t& count) {
    count = 0;
    if (HasError()) return;
    Try(*this, [&] {
        if (is_seek_pending_) GetReaderAtPosition();
        while (count < size && position_ < logical_size_) {
            ri_file& reader = GetReaderAtPosition();
            size_t done;
            reader.Read(static_cast<char*>(buffer) + count, size - count, done);
            count += done;
            position_ += done;
            // A file that became shorter must not pass for one that has been read.
            const Error error = reader.TakeError();
            if (error.GetCode() != Messages::EndOfFile.code) ThrowIfError(error);
            if (done == 0) throw Error(kInvalidStreamData).AddReason(Error(Messages::EndOfFile));
        }
    });
}

uint64_t RIOStream::Seek(int64_t position) {
    if (HasError() || static_cast<uint64_t>(position) == position_) return position_;
    if (position < 0) {
        SetError(Error(kCannotSeekStream));
        return position_;
    }
    is_seek_pending_ = true;
    return position_ = position;
}

// The reader of the segment that holds the position; it stands there.
ri_file& RIOStream::GetReaderAtPosition() {
    const BlockIterator block = Explain(is_seek_pending_ ? kCannotSeekStream : kVolumeIsMissing,
                                        [&] { return FindReadableBlock(position_); });
    ri_file& reader = EnsureReader(*block);
    reader.Seek(position_ - block->data.logical_offset);
    ThrowIfFileFailed(reader);
    is_seek_pending_ = false;
    return reader;
}

// The end of the data belongs to the last segment.
RIOStream::BlockIterator RIOStream::FindBlockByDataOffset(uint64_t offset) {
    const BlockIterator behind = std::partition_point(
        blocks_.begin(), blocks_.end(),
        [&](const DecryptionBlock& block) { return block.data.logical_offset <= offset; });
    if (offset > logical_size_ || behind == blocks_.begin()) throw Error(Messages::EndOfFile);
    return std::prev(behind);
}

RIOStream::BlockIterator RIOStream::FindReadableBlock(uint64_t offset) {
    const BlockIterator block = FindBlockByDataOffset(offset);
    if (block->is_missing) throw Error(Messages::FileNotFound);
    return block;
}

ri_file& RIOStream::EnsureReader(DecryptionBlock& block) {
    if (!block.reader)
        block.reader = Explain(kDecryptingFileFailed, [&] {
            return CreateDecryptedStream(
                source_, password_, block.data,
                information_.empty() ? block.data.information : information_);
        });
    return *block.reader;
}

// ---- Writing

// An error that reading has left is no reason to lose data.
void RIOStream::Write(const void* buffer, size_t size, size_t& count) {
    count = 0;
    Try(*this, [&] {
        if (!target_) throw Error(Messages::NotSupported);
        if (size == 0) return;
        is_seek_pending_ = true;
        Explain(kCannotWriteSegment, [&] { EnsureWriter(); });
        // Whether it fails or throws, the segment lacks something.
        Try(*writer_, [&] { writer_->Write(buffer, size, count); });
        if (writer_->HasError()) GiveUpSegment(writer_->TakeError());
    });
}

void RIOStream::Flush() {
    Try(*this, [&] {
        PositionAtEnd();
        if (!writer_) return;
        Try(*writer_, [&] { writer_->Flush(); });
        if (writer_->HasError()) GiveUpSegment(writer_->TakeError());
        PushBackBlock(writer_->GetDecryptionData());
        writer_.reset();
    });
}

// Readers move the file, so it is positioned each time before something is written.
void RIOStream::PositionAtEnd() {
    if (!target_) throw Error(Messages::NotSupported);
    ThrowIfError(writer_error_);
    if (!file_) return;
    const uint64_t end = file_->SeekEnd(0);
    ThrowIfFileFailed(*file_);
    // What is read may end where the file ended when it was opened.
    if (!writer_) end_offset_ = std::max(end, end_offset_);
}

void RIOStream::EnsureWriter() {
    PositionAtEnd();
    if (writer_) return;
    try {
        writer_ = std::make_unique<EncryptedStream>(target_, password_, algorithm_, end_offset_,
                                                    logical_size_, foreign_size_);
    } catch (const Error& error) {
        GiveUpSegment(error);
    }
}

void RIOStream::PushBackBlock(DecryptionData data) {
    end_offset_ = data.end_offset;
    foreign_size_ = 0;
    logical_size_ += data.data_size;
    if (source_) blocks_.push_back({std::move(data)});
}

void RIOStream::GiveUpSegment(Error reason) {
    writer_.reset();
    writer_error_ = reason;
    if (file_) {
        file_->Truncate(end_offset_);
        file_->TakeError();
    }
    throw reason;
}

void RIOStream::Truncate(int64_t size) {
    if (HasError()) return;
    Try(*this, [&] {
        if (!file_) throw Error(Messages::NotSupported);
        if (writer_) throw Error(kSegmentIsOpen);
        if (static_cast<uint64_t>(size) == logical_size_) return;
        const BlockIterator block =
            Explain(kCannotSeekStream, [&] { return FindReadableBlock(size); });

        // The cipher blocks of what the segment keeps stay as they are; the last may hold more.
        DecryptionData data = block->data;
        const uint64_t kept = size - data.logical_offset;
        const uint64_t stored = std::min((kept + kCipherBlock - 1) / kCipherBlock * kCipherBlock,
                                         data.data_size + data.tail_size);
        file_->Truncate(kept == 0 ? data.start_offset : data.GetDataStart() + stored);
        ThrowIfFileFailed(*file_);
        blocks_.erase(block, blocks_.end());
        end_offset_ = data.start_offset;
        foreign_size_ = 0;
        position_ = logical_size_ = data.logical_offset;
        is_seek_pending_ = false;
        if (kept == 0) return;

        data.data_size = kept;
        data.tail_size = stored - kept;
        file_->SeekEnd(0);
        data.WriteTrailer(*file_);
        if (file_->HasError()) GiveUpSegment(file_->TakeError());
        PushBackBlock(std::move(data));
        position_ = size;
    });
}

// ---- Opening

void RIOStream::InitDecryptionBlocks(uint64_t end) {
    end_offset_ = end;
    if (!InitBlocksByVolumeInfo(end))
        while (end != 0) end = PushFrontBlock(end);
    CountLogicalOffsets();
}

// Adds the segment that ends there and gives its start, where the one before it ends.
uint64_t RIOStream::PushFrontBlock(uint64_t end) {
    blocks_.push_front({DecryptionData(*source_, end, !information_.empty())});
    return blocks_.front().data.start_offset;
}

// Looks first whether the volume that holds the end of a segment is there. Gives false when the
// source has no volumes.
bool RIOStream::InitBlocksByVolumeInfo(uint64_t end) {
    GvinIoctlRequest volume;
    volume.query_offset = end - 1;
    while (volume.query_offset != volume.kNoOffset || volume.volume_number != volume.kNoNumber) {
        source_->IOCTL(volume);
        Error error = source_->TakeError();
        if (error && blocks_.empty()) return false;
        if (!error) {
            PrldIoctlRequest preload;
            preload.region_offset = volume.volume_start;
            preload.region_size = volume.volume_size;
            source_->IOCTL(preload);
            error = source_->TakeError();
            if (error.GetCode() == Messages::FileNotFound.code && !blocks_.empty()) {
                if (!blocks_.front().is_missing) blocks_.push_front({{}, true});
                volume.query_offset = volume.kNoOffset;
                --volume.volume_number;
                continue;
            }
        }
        if (error) throw Error(kCannotStartStream).AddReason(error);

        // Before missing volumes a segment must end with its volume; nothing else tells its end.
        if (volume.query_offset == volume.kNoOffset) end = volume.volume_start + volume.volume_size;
        end = PushFrontBlock(end);
        volume.query_offset = end - 1;
        volume.volume_number = volume.kNoNumber;
    }
    return true;
}

// The sizes tell where the data of a segment lies in the whole. The offset in its trailer counts
// only behind missing volumes, of which it gives the size.
void RIOStream::CountLogicalOffsets() {
    uint64_t file_offset = 0;
    for (auto block = blocks_.begin(); block != blocks_.end(); ++block) {
        DecryptionData& data = block->data;
        if (block->is_missing) {
            const DecryptionData& next = std::next(block)->data;
            if (next.version == 0)
                throw Error(kCannotStartStream).AddReason(Error(Messages::FileNotFound));
            if (next.logical_offset < logical_size_ ||
                next.logical_offset > kFarthest - end_offset_)
                throw Error(kInvalidStreamData);
            data.start_offset = file_offset;
            data.end_offset = next.start_offset;
            data.data_size = next.logical_offset - logical_size_;
        }
        data.logical_offset = logical_size_;
        logical_size_ += data.data_size;
        file_offset = data.end_offset;
    }
}

uint32_t RIOStream::GetFormatVersion() const {
    return blocks_.empty() ? GetCryptTrailerVersion() : blocks_.front().data.version;
}

// ---- Requests

void RIOStream::IOCTL(IoctlRequest& request) {
    if (HasError()) return;
    Try(*this, [&] {
        switch (request.tag) {
            case IoctlRequest("WPAD").tag:  // a segment has one chain of cipher blocks, and
            case IoctlRequest("FLEN").tag:  // only its flush may end that
            case IoctlRequest("ASYR").tag:
            case IoctlRequest("ASYW").tag:
            // The positions in these would be taken for those of the encrypted file.
            case IoctlRequest("AAIV").tag:
            case IoctlRequest("ADVS").tag:
            case IoctlRequest("ALCI").tag:
            case IoctlRequest("GSEC").tag:
            case IoctlRequest("PRED").tag:
            case IoctlRequest("SDAT").tag:
            case IoctlRequest("SHLS").tag:
                throw Error(Messages::NotSupported);
            case IoctlRequest("PTNF").tag:
            case IoctlRequest("HDCH").tag:
            case IoctlRequest("SPLT").tag:
                break;
            // These are answered in terms of the data, once there is any.
            case IoctlRequest("GVBN").tag:
            case IoctlRequest("GVIN").tag:
            case IoctlRequest("PRLD").tag:
                if (blocks_.empty()) throw Error(Messages::NotSupported);
                return ProcessIoctlOnDecryptionBlocks(request);
            default:
                if (!blocks_.empty()) return ProcessIoctlOnDecryptionBlocks(request);
                if (!writer_) throw Error(Messages::NotSupported);  // a question begins no segment
        }
        EnsureWriter();
        SendRequest(*writer_, request);
    });
}

void RIOStream::ProcessIoctlOnDecryptionBlocks(IoctlRequest& request) {
    switch (request.tag) {
        case IoctlRequest("PRLD").tag: {
            auto region = static_cast<const PrldIoctlRequest&>(request);
            const BlockIterator block = FindReadableBlock(region.region_offset);
            const DecryptionData& data = block->data;
            region.region_offset += data.GetDataStart() - data.logical_offset;
            region.region_size -= std::min<uint64_t>(region.region_size, data.head_size);
            return SendRequest(EnsureReader(*block), region);
        }
        case IoctlRequest("GVBN").tag: {
            GvinIoctlRequest volume;
            GetVolumeInfo(volume);
            auto& bounds = static_cast<GvbnIoctlRequest&>(request);
            bounds.volume_start = volume.volume_start;
            bounds.volume_size = volume.volume_size;
            return;
        }
        case IoctlRequest("GVCN").tag:
            return SendRequest(*source_, request);
        case IoctlRequest("GVIN").tag:
            return GetVolumeInfo(static_cast<GvinIoctlRequest&>(request));
        default:
            return SendRequest(GetReaderAtPosition(), request);
    }
}

// Asks the source for the volume in its own terms and gives the part of it that holds data of one
// segment: the one with the offset or, without an offset, the first in the volume.
void RIOStream::GetVolumeInfo(GvinIoctlRequest& request) {
    if (request.query_offset == request.kNoOffset && request.volume_number == request.kNoNumber)
        request.query_offset = position_;

    GvinIoctlRequest volume = request;
    BlockIterator block;
    if (request.query_offset != request.kNoOffset) {
        block = FindBlockByDataOffset(request.query_offset);
        volume.query_offset += block->data.GetDataStart() - block->data.logical_offset;
    }
    SendRequest(*source_, volume);
    if (request.query_offset == request.kNoOffset) {
        block = std::partition_point(blocks_.begin(), blocks_.end(), [&](const auto& candidate) {
            return candidate.data.GetDataEnd() <= volume.volume_start;
        });
        if (block == blocks_.end()) throw Error(Messages::EndOfFile);
    }

    const DecryptionData& data = block->data;
    const auto to_logical = [&](uint64_t offset) {
        return std::clamp(offset, data.GetDataStart(), data.GetDataEnd()) - data.GetDataStart() +
               data.logical_offset;
    };
    request.volume_number = volume.volume_number;
    request.volume_start = to_logical(volume.volume_start);
    request.volume_size =
        to_logical(volume.volume_start + volume.volume_size) - request.volume_start;
}

}  // namespace Backup::Streams::Crypto

namespace VizOdiziv {

using namespace Common;
using Backup::Streams::Crypto::RIOStream;

static uint64_t GetSizeOf(ri_file& file) {
    const uint64_t size = file.GetSize();
    if (file.HasError()) throw Error(kCannotStartStream).AddReason(file.TakeError());
    return size;
}

std::shared_ptr<ri_file> CreateDecryptingRIFile(std::shared_ptr<ri_file> source,
                                                std::u16string_view password,
                                                const std::vector<uint8_t>* information,
                                                int64_t size, uint32_t* version) {
    if (size < 0) size = GetSizeOf(*source);
    const auto stream = std::make_shared<RIOStream>(
        std::move(source), password, information ? *information : std::vector<uint8_t>(), size);
    if (version) *version = stream->GetFormatVersion();
    return stream;
}

std::shared_ptr<rio_file> CreateCryptingRIOFile(std::shared_ptr<rio_file> file,
                                                std::u16string_view password, uint32_t algorithm,
                                                int64_t size) {
    const uint64_t file_size = GetSizeOf(*file);
    if (size < 0) size = file_size;
    return std::make_shared<RIOStream>(std::move(file), password, algorithm, size,
                                       file_size - size);
}

std::shared_ptr<o_file> CreateEncryptingOFile(std::shared_ptr<o_file> target,
                                              std::u16string_view password, uint32_t algorithm) {
    return std::make_shared<RIOStream>(std::move(target), password, algorithm);
}

}  // namespace VizOdiziv
