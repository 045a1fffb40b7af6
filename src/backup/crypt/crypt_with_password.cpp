/*
 * Puts encryption or decryption around files, with a key that comes from a password or is given.
 * To decrypt, an Opener is handed to RecoverObjectKey and swaps the file for a decrypting one when
 * it gets the key. To encrypt, WrapForEncrypting first settles the key, then wraps the target and
 * asks the new file where its data will begin. Failures to wrap are thrown as kCannotStartStream
 * with the cause attached.
 */
#include "backup/crypt/crypt_with_password.h"

#include "backup/crypt/decrypt.h"
#include "backup/crypt/encrypt.h"
#include "backup/crypt/genkey.h"
#include "backup/crypt/recover_key.h"
#include "backup/error_codes.h"
#include "backup/ioctl_requests.h"
#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

using namespace Common;

void ThrowIfNotStarted(Error reason) {
    if (reason) throw Error(kCannotStartStream).AddReason(std::move(reason));
}

// A file that is decrypted as soon as its key is there.
class Opener final : public Crypto::EncryptedObjectOpener {
public:
    // Refers to the caller's pointer, which SetRecoveredKey replaces, and to the caller's
    // information. Both must outlive the opener.
    Opener(std::shared_ptr<ri_file>& file, const Crypto::KeyInformation& information)
        : file_(file), information_(information) {}

    bool IsEncrypted() const override { return true; }
    Error GetKeyInformation(Crypto::KeyInformation& information) override {
        information = information_;
        return {};
    }
    Error SetRecoveredKey(const Crypto::KeyBlob& key) override {
        if (Error error = Crypto::WrapForDecryption(file_, key)) return error;
        // A decrypting file takes over an error that its source already had, so a wrap that
        // succeeded can still give a file that failed.
        if (file_->IsOk()) return {};
        return Error(kDecryptingFileFailed).AddReason(file_->TakeError());
    }

private:
    std::shared_ptr<ri_file>& file_;
    const Crypto::KeyInformation& information_;
};

}  // namespace

std::shared_ptr<ri_file> WrapForDecrypting(std::shared_ptr<ri_file> source,
                                           std::u16string_view password,
                                           const Crypto::KeyInformation& information) {
    Opener opener(source, information);
    ThrowIfNotStarted(Crypto::RecoverObjectKey(opener, password));
    // No longer the file that was passed in, if the opener has wrapped it.
    return source;
}

std::shared_ptr<o_file> WrapForEncrypting(std::shared_ptr<o_file> target,
                                          std::u16string_view password, const uint32_t* algorithm,
                                          uint64_t offset, Crypto::KeyInformation& information,
                                          uint32_t& padding, uint32_t& alignment,
                                          Crypto::KeyBlob& key) {
    // These values stand when nothing is encrypted and the target is returned as it is.
    padding = 0;
    alignment = 1;
    // A given key wins over the information, and the information over a new key. Only the last
    // case needs an algorithm, and it fills both the key and the information for the caller to
    // keep.
    if (key.empty() && !information.empty()) {
        key = GetRecoveredKey(password, information);
    } else if (key.empty()) {
        CheckExpression(algorithm != nullptr, "!info.empty() || algorithm || !key.empty()");
        Crypto::EncryptionParameters parameters;
        parameters.algorithm = *algorithm;
        parameters.protectors.push_back({{}, Crypto::SecretText(password)});
        ThrowIfNotStarted(Crypto::GenerateKey(parameters, key, information));
    }

    std::shared_ptr<o_file> file = target;
    ThrowIfNotStarted(Crypto::WrapForEncryption(file, key));
    // The same pointer means that the key asked for no encryption, so there is no filler to ask
    // for.
    if (file == target) return target;
    ThrowIfNotStarted(file->TakeError());

    WpadIoctlRequest request;
    request.offset = offset;
    // Must come before data is written, as the answer tells where the data begins.
    file->IOCTL(request);
    ThrowIfNotStarted(file->TakeError());
    padding = uint32_t(request.padding_size);
    alignment = request.alignment;
    return file;
}

Crypto::KeyBlob GetRecoveredKey(std::u16string_view password,
                                const Crypto::KeyInformation& information) {
    Crypto::KeyBlob key;
    // Throws the error without kCannotStartStream around it, also when WrapForEncrypting calls
    // this.
    ThrowIfError(Crypto::RecoverKey(information, password, key));
    return key;
}

}  // namespace VizOdiziv
