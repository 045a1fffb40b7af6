/*
 * Checks the functions that put encryption or decryption around a file and find the key for it.
 * WrapForEncrypting can make a key and the information from which a password recovers it, recover
 * a key from such information, or use a given key. The tests follow a key through these three
 * ways, then through a file that is only guarded by a password, and finally look at the chain of
 * errors for each kind of failure.
 */
#include "backup/crypt/crypt_with_password.h"

#include <gtest/gtest.h>

#include "backup/error_codes.h"
#include "backup/messages.h"
#include "core/file/memory_file.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;
using Crypto::KeyBlob;
using Crypto::KeyInformation;

// Keeps the arguments of one call together. The information and the key are input as well as
// output, so what a test fills in beforehand decides where the key comes from. The padding and the
// alignment have no value until Wrap has succeeded.
struct Wrapped {
    std::shared_ptr<MemoryFile> below = std::make_shared<MemoryFile>();
    KeyInformation information;
    KeyBlob key;
    uint32_t padding, alignment;

    std::shared_ptr<o_file> Wrap(std::u16string_view password, const uint32_t* algorithm,
                                 uint64_t offset = 0) {
        return WrapForEncrypting(below, password, algorithm, offset, information, padding,
                                 alignment, key);
    }
};

TEST(CryptWrapping, MakesRecoversOrTakesTheKey) {
    const uint32_t aes_256 = 3;
    Wrapped made;
    made.Wrap(u"a", &aes_256, 5);
    EXPECT_EQ(made.key.size(), 33u);
    // The data must begin at a multiple of 16, after a block for the vector: from offset 5 it
    // takes 11 bytes to reach 16 and 16 more for that block, 27 in all.
    EXPECT_EQ(made.padding, 27u);
    EXPECT_EQ(made.alignment, 16u);
    EXPECT_EQ(GetRecoveredKey(u"a", made.information), made.key);

    Wrapped recovered;
    recovered.information = made.information;
    // Without an algorithm no new key is made. Here only the information is there, so the password
    // has to recover the key.
    recovered.Wrap(u"a", nullptr);
    EXPECT_EQ(recovered.key, made.key);
    Wrapped given;
    given.key = made.key;
    // With a key at hand the password isn't needed, and no information is produced.
    given.Wrap(u"", nullptr);
    EXPECT_EQ(given.key, made.key);
    EXPECT_TRUE(given.information.empty());

    const auto decrypted = WrapForDecrypting(made.below, u"a", made.information);
    EXPECT_NE(decrypted, made.below);
    EXPECT_TRUE(decrypted->IsOk());
}

TEST(CryptWrapping, LeavesFilesAloneThatAPasswordOnlyGuards) {
    const uint32_t password_alone = 0;
    Wrapped wrapped;
    // Nothing is encrypted in this case, so the very same file comes back in both directions,
    // without padding or alignment.
    EXPECT_EQ(wrapped.Wrap(u"a", &password_alone), wrapped.below);
    EXPECT_EQ(wrapped.padding, 0u);
    EXPECT_EQ(wrapped.alignment, 1u);
    EXPECT_EQ(WrapForDecrypting(wrapped.below, u"a", wrapped.information), wrapped.below);
}

TEST(CryptWrapping, SaysWhyItFails) {
    const uint32_t aes_128 = 1, unknown = 4;
    Wrapped wrapped;
    wrapped.Wrap(u"a", &aes_128);
    const auto open = [&](std::u16string_view password, const KeyInformation& information) {
        return ThrownError([&] { WrapForDecrypting(wrapped.below, password, information); });
    };
    EXPECT_EQ(open(u"b", wrapped.information).GetCode(), kCannotStartStream);
    // The outer code says that the stream couldn't be started, and the reason tells a wrong
    // password from damaged information.
    EXPECT_EQ(open(u"b", wrapped.information).GetReason().GetCode(), Messages::WrongPassword.code);
    EXPECT_EQ(open(u"a", {1, 2, 3}).GetReason().GetCode(), Messages::FileCorrupted.code);
    // Now the password is right but the file below fails, and that error must still be found in
    // the chain.
    wrapped.below->SetError(Error(Messages::CannotReadFile));
    const Error error = open(u"a", wrapped.information);
    EXPECT_TRUE(error.FindByCode(kDecryptingFileFailed));
    EXPECT_TRUE(error.FindByCode(Messages::CannotReadFile.code));

    // Asked directly for the key, the function reports the wrong password itself, without an outer
    // error.
    EXPECT_EQ(ThrownError([&] { GetRecoveredKey(u"b", wrapped.information); }).GetCode(),
              Messages::WrongPassword.code);
    EXPECT_EQ(ThrownError([&] { Wrapped().Wrap(u"a", &unknown); }).GetReason().GetCode(),
              Messages::NotSupported.code);
    // There is no algorithm, no information and no key, so there is nothing to get a key from.
    EXPECT_TRUE(ThrownError([&] { Wrapped().Wrap(u"a", nullptr); }));
}

}  // namespace
}  // namespace VizOdiziv
