#include "archive/places/crypting_place.h"

#include "archive/places/messages.h"
#include "backup/crypt/encrypted_file.h"
#include "backup/crypt/secret.h"
#include "io/files/combined_rio_file.h"
#include "io/files/file_stub.h"

namespace VizOdiziv {
namespace {

using Common::rio_file;
using Common::String;

class DecryptingArchivePlace : public ArchivePlaceDelegate {
public:
    DecryptingArchivePlace(std::shared_ptr<ArchivePlace> place, std::u16string_view password)
        : ArchivePlaceDelegate(std::move(place)), password_(password) {}

    std::shared_ptr<Common::ri_file> OpenForRead(const String& name, uint32_t flags) override {
        const std::u16string_view password = GetPassword();
        return CreateDecryptingRIFile(place_->OpenForRead(name, flags), password);
    }

protected:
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
        const std::u16string_view password = GetPassword();
        return CreateCombinedRioFile(
            CreateRioFileStub(true),
            CreateEncryptingOFile(place_->OpenForWrite(name, flags), password, algorithm_));
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t flags) override {
        const std::u16string_view password = GetPassword();
        return CreateCryptingRIOFile(place_->OpenForReadWrite(name, flags), password, algorithm_);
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
