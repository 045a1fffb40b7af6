// The encrypted stream of archives against EVP on one large buffer, into which the rival must copy
// what it decrypts, as every reader must. And a try at a password against the bare derivation that
// the record states.

#include <openssl/evp.h>

#include <vector>

#include "backup/crypt/decrypt.h"
#include "backup/crypt/encrypt.h"
#include "backup/crypt/genkey.h"
#include "backup/crypt/recover_key.h"
#include "backup/ioctl_requests.h"
#include "core/file/memory_file.h"
#include "side_by_side.h"

namespace {

using namespace Common;
using namespace Crypto;

// A multiple of both piece sizes used below, and small enough for the int length that EVP takes.
constexpr size_t kSize = 256 << 20;

// Accepts everything and keeps nothing. Using the first byte keeps the compiler from dropping the
// work as unused.
class Sink final : public o_file {
public:
    void Write(const void* buffer, size_t size, size_t& count) override {
        Bench::Use(static_cast<const char*>(buffer)[0]);
        count = size;
    }
};

Bench::Seconds Encrypt(const KeyBlob& key, const std::vector<char>& data, size_t piece) {
    std::shared_ptr<o_file> file = std::make_shared<Sink>();
    WrapForEncryption(file, key);
    return Bench::Time([&] {
        VizOdiziv::WpadIoctlRequest open;
        file->IOCTL(open);
        // Writes full pieces only, so the size of the data must be a multiple of `piece`. The two
        // requests enclose the writes and are timed with them.
        for (size_t done = 0; done < data.size(); done += piece) Write(*file, &data[done], piece);
        VizOdiziv::FlenIoctlRequest close;
        file->IOCTL(close);
    });
}

Bench::Seconds Decrypt(const KeyBlob& key, const std::vector<char>& data, std::vector<char>& to,
                       size_t piece) {
    std::shared_ptr<ri_file> file = std::make_shared<buf_ifile>(data.data(), data.size());
    WrapForDecryption(file, key);
    file->Seek(16);
    return Bench::Time([&] {
        // Reading starts 16 bytes in, so a full last piece would run past the end of the data. The
        // strict comparison leaves it out: with pieces of 1 MiB, 255 are read.
        for (size_t done = 0; done + piece < data.size(); done += piece)
            Read(*file, &to[done], piece);
    });
}

Bench::Seconds RunEvp(const KeyBlob& key, const std::vector<char>& data, std::vector<char>& to,
                      bool encrypt) {
    EVP_CIPHER_CTX* const context = EVP_CIPHER_CTX_new();
    const unsigned char chain[16] = {};
    // The first byte of the blob is not part of the AES key: 17 bytes hold a key of 128 bits, 33
    // one of 256. The key is set up before the clock starts.
    EVP_CipherInit_ex(context, key.size() == 17 ? EVP_aes_128_cbc() : EVP_aes_256_cbc(), nullptr,
                      &key[1], chain, encrypt);
    const auto time = Bench::Time([&] {
        // The copy is part of the measured time; decrypting then works in place, with the same
        // buffer as input and output. Encrypting reads `data` directly.
        if (!encrypt) std::copy(data.begin(), data.end(), to.begin());
        int size;
        EVP_CipherUpdate(context, reinterpret_cast<unsigned char*>(to.data()), &size,
                         reinterpret_cast<const unsigned char*>(encrypt ? data.data() : to.data()),
                         int(data.size()));
    });
    EVP_CIPHER_CTX_free(context);
    return time;
}

void CompareStreams(int bits) {
    const KeyBlob key(1 + bits / 8, kAesKey);
    // Plain bytes serve as input for decrypting too. The output is not checked, and the work
    // depends on the number of blocks, not on what they hold.
    const std::vector<char> data(kSize, 'x');
    std::vector<char> to(kSize + 16);
    Bench::PrintHead(("AES-" + std::to_string(bits) + ", 256 MiB").c_str(), "EVP");
    // The piece size matters to our side alone; EVP gets the whole buffer in one call either way.
    for (const size_t piece : {size_t{4} << 10, size_t{1} << 20}) {
        const std::string size = std::to_string(piece >> 10) + " KiB at a time";
        Bench::Compare(("encrypting, " + size).c_str(), [&] { return Encrypt(key, data, piece); },
                       [&] { return RunEvp(key, data, to, true); }, 10);
        Bench::Compare(("decrypting, " + size).c_str(),
                       [&] { return Decrypt(key, data, to, piece); },
                       [&] { return RunEvp(key, data, to, false); }, 10);
    }
}

void CompareGuesses() {
    // Makes a record for a known password once, outside the time, then measures how long a wrong
    // guess takes. The rival does nothing but derive a key, so the difference is what RecoverKey
    // adds.
    const auto compare = [](const char* what, uint32_t derivation, auto derive) {
        EncryptionParameters parameters;
        parameters.keyDerivation = derivation;
        parameters.protectors.push_back({{}, SecretText(u"password")});
        KeyBlob key;
        KeyInformation record;
        GenerateKey(parameters, key, record);
        Bench::Compare(
            what, [&] { return Bench::Time([&] { RecoverKey(record, u"guess", key); }); },
            [&] { return Bench::Time(derive); }, 10);
    };
    const unsigned char salt[16] = {};
    unsigned char key[32];
    Bench::PrintHead("one wrong password", "EVP");
    compare("PBKDF2, 262,144 rounds", 1, [&] {
        PKCS5_PBKDF2_HMAC("guess", 5, salt, 16, 1 << 18, EVP_sha256(), sizeof key, key);
    });
    // scrypt needs 128 * N * r bytes, here 64 MiB. That is above the default limit of OpenSSL, so
    // the call passes 1 GiB as its own.
    compare("scrypt, N 65,536, r 8, p 1", 2,
            [&] { EVP_PBE_scrypt("guess", 5, salt, 16, 1 << 16, 8, 1, 1 << 30, key, sizeof key); });
}

}  // namespace

int main() {
    CompareStreams(128);
    CompareStreams(256);
    CompareGuesses();
}
