/*
 * Stretches a password and a four-byte salt into 16 bytes through a chain of MD5 digests. A digest
 * of password, salt and password is mixed into a second one, which then passes through 1000 rounds
 * that each hash the result of the round before.
 */
#include "backup/crypt/md5_crypt.h"

#include <openssl/evp.h>

#include <algorithm>
#include <new>

#include "backup/crypt/openssl.h"

namespace VizOdiziv {
namespace {

using Crypto::CheckOpenSsl;
using Bytes = std::span<const uint8_t>;
using Digest = std::array<uint8_t, 16>;

class Md5 {
public:
    Md5() {
        if (!context_) throw std::bad_alloc();
        CheckOpenSsl(EVP_DigestInit_ex(context_.get(), EVP_md5(), nullptr), "EVP_DigestInit_ex");
    }
    void Add(Bytes bytes) {
        CheckOpenSsl(EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()),
                     "EVP_DigestUpdate");
    }
    Digest Finish() {
        Digest digest;
        CheckOpenSsl(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr),
                     "EVP_DigestFinal_ex");
        return digest;
    }

private:
    const Crypto::OpenSslPointer<EVP_MD_CTX, EVP_MD_CTX_free> context_{EVP_MD_CTX_new()};
};

Digest HashAll(std::initializer_list<Bytes> parts) {
    Md5 md5;
    for (const Bytes part : parts) md5.Add(part);
    return md5.Finish();
}

}  // namespace

Digest Md5Crypt(std::span<const uint8_t, 4> salt, Bytes password) {
    constexpr uint8_t kMagic[] = {'$', '1', '$'};
    constexpr uint8_t kZero[] = {0};

    const Digest alternate = HashAll({password, salt, password});
    Md5 md5;
    for (const Bytes part : {password, Bytes(kMagic), Bytes(salt)}) md5.Add(part);
    // Adds as many bytes of the alternate digest as the password has: for 20 bytes, all 16 and
    // then the first 4.
    for (size_t left = password.size(); left != 0; left -= std::min<size_t>(left, 16))
        md5.Add(Bytes(alternate).first(std::min<size_t>(left, 16)));
    // One byte for each bit of the length, lowest first: length 6 (binary 110) adds the first
    // password byte, then two zeros. An empty password skips the loop, so first(1) has a byte to
    // take.
    for (size_t bits = password.size(); bits != 0; bits >>= 1)
        md5.Add(bits % 2 ? Bytes(kZero) : password.first(1));

    Digest digest = md5.Finish();
    for (int round = 0; round < 1000; ++round) {
        const bool is_odd = round % 2;
        // Round 0 hashes digest, password; round 1 hashes password, salt, password, digest.
        digest = HashAll({is_odd ? password : digest, round % 3 ? salt : Bytes(),
                          round % 7 ? password : Bytes(), is_odd ? digest : password});
    }
    return digest;
}

}  // namespace VizOdiziv
