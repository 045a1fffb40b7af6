#pragma once

#include "archive/format/units/crypto_file_wrappers.h"
#include "backup/crypt/recover_key.h"

namespace ArchiveApi {

// A file of an archive, plain or encrypted. Those who read and write it find plain units at the
// offsets that they have in the file:
//
//     auto stream = OpenReadWriteStream(std::move(file));
//     ThrowIfError(Crypto::RecoverObjectKey(*stream, password));
//     InputStreamManager input(*stream->GetIFile(), ...);
//     uint64_t size;
//     Common::o_file* output_file = stream->GetOFile(size);
//     OutputStreamManager output(*output_file, size, ...);
//
// The reading and the writing file have positions and errors of their own, and may be used on two
// threads. They last as long as the stream.
class Stream final : public Crypto::EncryptedObjectOpener {
public:
    // For the functions below. The writer is null, or at the end of the file.
    Stream(std::shared_ptr<Common::ri_file> reader, std::shared_ptr<Common::rio_file> writer);

    // ---- The key. At the wrong time, these give InvalidApiUsage.

    bool IsEncrypted() const override { return !information_.empty(); }
    Common::Error GetKeyInformation(Crypto::KeyInformation& information) override;
    // Takes the key once. A wrong one of the right length is found out only by reading.
    Common::Error SetRecoveredKey(const Crypto::KeyBlob& key) override;

    // Makes an encrypted file of an empty one, or leaves it plain when there are no protectors.
    // CannotWriteFile when none of them has a password.
    Common::Error CreateEncryption(const Crypto::EncryptionParameters& parameters);
    // The same as another file has it; then it needs the key of that.
    Common::Error CreateEncryption(Crypto::KeyInformation information);

    // ---- The units. Null while an encrypted file has no key.

    Common::ri_file* GetIFile() { return reader_.get(); }
    Common::ri_file& RequireIFile();  // throws InvalidApiUsage instead
    // Whether that file keeps the error that it has ended, or isn't there.
    bool IsEndOfFile();
    // Null also for a stream that is only read. It appends to the file, which has this size now. An
    // encrypted one takes data after a WpadIoctlRequest, and after each Flush it needs another.
    Common::o_file* GetOFile(uint64_t& size);
    // What is written next goes there. A file that is longer is cut, and one that is shorter gets a
    // hole.
    Common::Error ContinueAt(uint64_t offset);

    // How the units of this file are packed: see UnitCompressor.
    void SetCompressionLevel(uint32_t level) { compression_level_ = level; }
    uint32_t GetCompressionLevel() const { return compression_level_; }

private:
    void ReadEncryptionInformation();

    const std::shared_ptr<Common::ri_file> raw_reader_;
    const std::shared_ptr<Common::rio_file> raw_writer_;
    std::shared_ptr<Common::ri_file> reader_;
    std::shared_ptr<Common::o_file> writer_;
    Crypto::KeyInformation information_;  // empty: the file is not encrypted
    uint32_t compression_level_ = 1;
};

// Throw the file's errors, and StreamTooShort for one that is cut in its key information.
std::shared_ptr<Stream> OpenReadStream(std::unique_ptr<Common::ri_file> file);
std::shared_ptr<Stream> OpenReadWriteStream(std::unique_ptr<Common::rio_file> file);

}  // namespace ArchiveApi
