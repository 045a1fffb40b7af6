#pragma once

#include "backup/crypt/segment_reader.h"

namespace Backup::Streams::Crypto {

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
