#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "core/file/file.h"

namespace Backup::Streams::Crypto {

// The last words of an encrypted segment.
constexpr uint32_t GetCryptTrailerVersion() { return 1; }
constexpr uint32_t GetCryptTrailerSignature(uint32_t version) {
    return version != 0 ? 0xF742EBC6 : 0xF742EBC5;
}

// One segment of an encrypted file, as its trailer describes it.
//
//     start_offset                                          end_offset
//     | head | data ...                              | tail | trailer |
//
// Cipher and first block are the encrypting layer's (encrypt.cpp), which fills its blocks with head
// and tail. docs/stored_streams.md has the rest.
struct DecryptionData {
    DecryptionData() = default;

    // Reads the trailer that ends at `end`. Whoever keeps the key information outside the file says
    // so: there is none in the trailer then. Throws when there is no sound trailer.
    DecryptionData(Common::ri_file& source, uint64_t end, bool is_information_outside);

    // Completes the segment behind its tail, and flushes. The target keeps the error.
    void WriteTrailer(Common::o_file& target);

    uint64_t GetDataStart() const { return start_offset + head_size; }
    uint64_t GetDataEnd() const { return GetDataStart() + data_size; }

    uint64_t start_offset = 0;
    uint64_t end_offset = 0;
    uint64_t data_size = 0;
    uint64_t logical_offset = 0;  // of the data in that of all segments
    uint32_t head_size = 0;
    uint32_t tail_size = 0;
    uint32_t version = 0;  // of the trailer; 0 has no logical offset
    std::vector<uint8_t> information;
};

// Shows the data of a segment as a file. Several can share a source if each seeks before it reads.
// Throws when the password doesn't open the segment.
std::unique_ptr<Common::ri_file> CreateDecryptedStream(std::shared_ptr<Common::ri_file> source,
                                                       std::u16string_view password,
                                                       const DecryptionData& segment,
                                                       const std::vector<uint8_t>& information);

// Sends a request that the file needn't know.
void SendIfSupported(Common::file_object& file, Common::IoctlRequest& request);

// Writes one segment, with a key of its own, which the password opens. Flush completes it; the
// stream takes no more then. One that is destroyed before has no trailer.
class EncryptedStream final : public Common::o_file {
public:
    // The target stands at `offset`. The segment takes the `foreign_size` bytes before it into its
    // head. Throws when there is no key or no head.
    EncryptedStream(std::shared_ptr<Common::o_file> target, std::u16string_view password,
                    uint32_t algorithm, uint64_t offset, uint64_t logical_offset,
                    uint64_t foreign_size);

    void Write(const void* buffer, size_t size, size_t& count) override;
    void Flush() override;
    void IOCTL(Common::IoctlRequest& request) override;

    // Whole once the stream is flushed.
    const DecryptionData& GetDecryptionData() const { return segment_; }

private:
    bool IsOpen();

    const std::shared_ptr<Common::o_file> target_;
    std::shared_ptr<Common::o_file> encrypting_;  // null when the segment is complete
    DecryptionData segment_;
};

}  // namespace Backup::Streams::Crypto
