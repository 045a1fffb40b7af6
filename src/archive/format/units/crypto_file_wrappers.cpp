/*
 * Puts a decrypting file in front of a reader and an encrypting one in front of a writer, with a
 * delegate on top of each that handles some requests itself. The delegates tell the padding for
 * units and, when reading, where the data starts. For a writer they also end the cipher chain
 * before a flush, and narrow the ranges to be freed before they go down. RecoverEncryptionSettings
 * gets the key for both from the first protector.
 */
#include "archive/format/units/crypto_file_wrappers.h"

#include <algorithm>
#include <span>
#include <vector>

#include "archive/format/units/unit.h"
#include "backup/crypt/decrypt.h"
#include "backup/crypt/encrypt.h"
#include "backup/crypt/recover_key.h"
#include "backup/ioctl_requests.h"
#include "core/file/posix_file.h"
#include "core/file/punch_holes.h"
#include "io/files/file_delegate.h"

namespace ArchiveApi {
namespace {

using namespace Common;
using namespace VizOdiziv;

class DecryptedFile final : public RIFileDelegate {
public:
    DecryptedFile(std::shared_ptr<ri_file> file, uint32_t padding, uint64_t data_start)
        : RIFileDelegate(std::move(file)), padding_(padding), data_start_(data_start) {}

    // The tag tells which class the request really has, and the casts rely on it. These two are
    // answered here and go no further down.
    void IOCTL(IoctlRequest& request) override {
        if (request.tag == AgpiIoctlRequest().tag)
            static_cast<AgpiIoctlRequest&>(request).padding = padding_;
        else if (request.tag == GdspIoctlRequest().tag)
            static_cast<GdspIoctlRequest&>(request).data_start = data_start_;
        else
            RIFileDelegate::IOCTL(request);
    }

private:
    const uint32_t padding_;
    const uint64_t data_start_;
};

class EncryptedFile final : public OFileDelegate {
public:
    EncryptedFile(std::shared_ptr<o_file> file, bool is_encrypting, uint64_t data_start)
        : OFileDelegate(std::move(file)), is_encrypting_(is_encrypting), data_start_(data_start) {}

    void Flush() override {
        FlenIoctlRequest end_of_chain;
        // Before the flush, so that what ends the chain is flushed with the rest. It goes straight
        // to the file below, not through the IOCTL of this class.
        if (is_encrypting_) OFileDelegate::IOCTL(end_of_chain);
        OFileDelegate::Flush();
    }

    void IOCTL(IoctlRequest& request) override {
        switch (request.tag) {
            case IoctlRequest("AGPI").tag:
                static_cast<AgpiIoctlRequest&>(request).padding = is_encrypting_ ? kCipherBlock : 0;
                return;
            case IoctlRequest("SHLS").tag:
                return FreeRanges(static_cast<const ShlsIoctlRequest&>(request));
            case IoctlRequest("SDAT").tag: {
                const auto& range = static_cast<const SdatIoctlRequest&>(request);
                // The caller's request stays as it is; a narrowed copy goes down. When nothing is
                // left of the range, the file below is not asked at all.
                const FileRange narrowed = Narrow({range.offset, range.length});
                SdatIoctlRequest below(narrowed.offset, narrowed.length);
                if (below.length != 0) OFileDelegate::IOCTL(below);
                return;
            }
            default:
                OFileDelegate::IOCTL(request);
        }
    }

private:
    FileRange Narrow(const FileRange& range) const;
    void FreeRanges(const ShlsIoctlRequest& request);

    const bool is_encrypting_;
    const uint64_t data_start_;
};

// The last whole block stays, which the one behind it needs.
FileRange EncryptedFile::Narrow(const FileRange& range) const {
    // With blocks of 16 bytes and data from 50 on, a range of 100 bytes at 100 becomes 112 to 192.
    // The block at 176 then stays, so 64 bytes at 112 are freed. A range that begins before the
    // data is cut to it, which keeps the key information.
    const uint64_t start = RoundUp(std::max(range.offset, data_start_), kCipherBlock);
    const uint64_t end = (range.offset + range.length) / kCipherBlock * kCipherBlock;
    // The comparison also guards the unsigned subtraction: a range within one block can have its
    // end before its start.
    return {start, end > start + kCipherBlock ? end - kCipherBlock - start : 0};
}

void EncryptedFile::FreeRanges(const ShlsIoctlRequest& request) {
    std::vector<FileRange> ranges;
    for (const FileRange& range : std::span(request.ranges, request.count))
        if (const FileRange narrowed = Narrow(range); narrowed.length != 0)
            ranges.push_back(narrowed);
    // Ranges that became empty were left out, and a request without ranges is not sent.
    ShlsIoctlRequest below(ranges.data(), ranges.size());
    if (below.count != 0) OFileDelegate::IOCTL(below);
}

}  // namespace

Error RecoverEncryptionSettings(const Crypto::EncryptionParameters& parameters,
                                const Crypto::KeyInformation& information, Crypto::KeyBlob& key) {
    std::unique_ptr<Crypto::RecoverKeyProcessor> processor;
    // Whatever the reason, information that can't be used gives this one error.
    if (Crypto::CreateRecoverKeyProcessor(information, processor))
        return Error(Messages::CannotOpenFile);
    // Further protectors are not tried. With a certificate, the password goes along with it.
    if (!parameters.protectors.empty()) {
        const Crypto::KeyProtector& protector = parameters.protectors.front();
        if (!protector.certificate.empty())
            processor->SetPrivateKey(protector.certificate, protector.password);
        else if (!protector.password.empty())
            processor->SetPassword(protector.password);
    }
    // Whether the password or certificate fitted shows only here.
    if (!processor->IsKeyRecovered()) return Error(Messages::FileAccessDenied);
    return processor->GetRecoveredKey(key);
}

Error WrapForDecryption(std::shared_ptr<ri_file>& file, const Crypto::KeyBlob& key,
                        uint64_t data_start) {
    // This replaces `file` by the decrypting one. The delegate comes after it and so lies on top,
    // where it sees requests first. The key must not be empty, since its first byte tells the
    // kind.
    if (Error error = Crypto::WrapForDecryption(file, key)) return error;
    // Files with a password in UTF-16 are plain, but have the padding of encrypted ones.
    const uint32_t padding = key[0] == Crypto::kPasswordKey ? 0 : kCipherBlock;
    file = std::make_shared<DecryptedFile>(file, padding, data_start);
    return {};
}

Error WrapForEncryption(std::shared_ptr<o_file>& file, const Crypto::KeyBlob& key,
                        uint64_t data_start) {
    if (Error error = Crypto::WrapForEncryption(file, key)) return error;
    // With a key of another kind, the delegate gives a padding of 0 and sends no end of chain on a
    // flush, but still narrows ranges.
    file = std::make_shared<EncryptedFile>(file, key[0] == Crypto::kAesKey, data_start);
    return {};
}

}  // namespace ArchiveApi
