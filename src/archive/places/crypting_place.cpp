/*
 * Wraps a place so that its streams are decrypted when read and, in the derived class, encrypted
 * when written. Each open first demands a password, then opens the stream beneath and puts a
 * crypting file over it. For new streams two small file wrappers control when the flush reaches
 * the place, because it is the flush that makes a stream exist.
 */
#include "archive/places/crypting_place.h"

#include "archive/places/messages.h"
#include "backup/crypt/encrypted_file.h"
#include "backup/crypt/secret.h"
#include "core/file/file_checks.h"
#include "io/files/combined_rio_file.h"
#include "io/files/file_delegate.h"
#include "io/files/file_stub.h"

namespace VizOdiziv {
namespace {

using Common::rio_file;
using Common::String;

// Stands between the encrypting file and the real stream and swallows flushes. Without it, a
// stream given up halfway would come into being through the flush that the encrypting file does by
// itself.
class NoFlushingOFile final : public OFileDelegate {
public:
    using OFileDelegate::OFileDelegate;
    void Flush() override {}
};

// A stream is there once its writer has flushed it, and only then. An encrypted file flushes when
// it is given up, too, and not at all while it is empty.
class EncryptedStream final : public OFileDelegate {
public:
    // The stream is shared: the encrypting file writes to it through the wrapper, and stream_
    // keeps it for the real flush. The base is initialized first, so the move into stream_ comes
    // after the copy was taken.
    EncryptedStream(std::shared_ptr<Common::o_file> stream, std::u16string_view password,
                    uint32_t algorithm)
        : OFileDelegate(CreateEncryptingOFile(std::make_shared<NoFlushingOFile>(stream), password,
                                              algorithm)),
          stream_(std::move(stream)) {}

    void Flush() override {
        // The encrypting file must hand down its data before the stream is flushed. If that fails,
        // the stream stays unflushed and so doesn't come to exist.
        OFileDelegate::Flush();
        if (HasError()) return;
        stream_->Flush();
        // The error is carried over, because callers look for it on this file and not on the
        // stream beneath.
        SetError(stream_->TakeError());
    }

private:
    const std::shared_ptr<Common::o_file> stream_;
};

// Sizes, names and integrity checks pass straight to the place beneath, so GetSize counts the
// bytes as stored, not as decrypted.
class DecryptingArchivePlace : public ArchivePlaceDelegate {
public:
    DecryptingArchivePlace(std::shared_ptr<ArchivePlace> place, std::u16string_view password)
        : ArchivePlaceDelegate(std::move(place)), password_(password) {}

    std::shared_ptr<Common::ri_file> OpenForRead(const String& name, uint32_t flags) override {
        const std::u16string_view password = GetPassword();
        // With STREAM_COMMITTED the reader doesn't see what another writer is still adding, which
        // would otherwise count as part of the encrypted file.
        return CreateDecryptingRIFile(place_->OpenForRead(name, flags | STREAM_COMMITTED),
                                      password);
    }

protected:
    // An empty password counts as none. The result is a view into password_, so it must not be
    // used after the place is gone.
    std::u16string_view GetPassword() const {
        if (password_.empty()) throw Common::Error(Messages::PasswordRequired);
        return password_;
    }

private:
    const Crypto::SecretText password_;
};

class EncryptingArchivePlace final : public DecryptingArchivePlace {
public:
    EncryptingArchivePlace(std::shared_ptr<ArchivePlace> place, std::u16string_view password,
                           uint32_t algorithm)
        : DecryptingArchivePlace(std::move(place), password), algorithm_(algorithm) {}

    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t flags) override {
        // Asked for before the place is touched, since opening a stream for writing does away with
        // an old one of that name.
        const std::u16string_view password = GetPassword();
        // The reading half is a stub; the data goes only through the writing half.
        return CreateCombinedRioFile(CreateRioFileStub(true),
                                     std::make_shared<EncryptedStream>(
                                         place_->OpenForWrite(name, flags), password, algorithm_));
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t flags) override {
        const std::u16string_view password = GetPassword();
        auto file = place_->OpenForReadWrite(name, flags);
        // The file may also have an end that the place gave the stream, and more.
        const auto stream = place_->OpenForRead(name, flags | STREAM_COMMITTED);
        // The committed length tells the crypting file where the encrypted data ends; the length
        // of `file` itself could be greater.
        const uint64_t size = Common::GetFileSize(*stream);
        return CreateCryptingRIOFile(std::move(file), password, algorithm_, size);
    }

private:
    const uint32_t algorithm_;
};

}  // namespace

std::unique_ptr<ArchivePlace> CreateDecryptingArchivePlace(std::shared_ptr<ArchivePlace> place,
                                                           std::u16string_view password) {
    return std::make_unique<DecryptingArchivePlace>(std::move(place), password);
}

std::unique_ptr<ArchivePlace> CreateEncryptingArchivePlace(std::shared_ptr<ArchivePlace> place,
                                                           std::u16string_view password,
                                                           uint32_t algorithm) {
    return std::make_unique<EncryptingArchivePlace>(std::move(place), password, algorithm);
}

}  // namespace VizOdiziv
