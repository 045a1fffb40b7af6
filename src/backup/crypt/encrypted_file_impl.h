#pragma once

#include <deque>

#include "backup/crypt/secret.h"
#include "backup/crypt/segment_writer.h"
#include "backup/file_requests.h"

namespace Backup::Streams::Crypto {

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

}  // namespace Backup::Streams::Crypto
