#include <zlib.h>

#include <chrono>
#include <fstream>
#include <iterator>
#include <random>

#include "backup/crypt/genkey.h"
#include "backup/crypt/recover_key.h"
#include "backup/messages.h"
#include "core/file/posix_folder.h"

namespace Crypto {
namespace {

using Common::Error;
using Common::PosixFolder;
using Bytes = std::vector<uint8_t>;

constexpr uint32_t kFileCorrupted = Messages::FileCorrupted.code;
constexpr uint32_t kNotSupported = Messages::NotSupported.code;
constexpr uint32_t kWrongPassword = Messages::WrongPassword.code;

EncryptionParameters ForPasswords(std::initializer_list<std::u16string_view> passwords) {
    EncryptionParameters parameters;
    parameters.pbkdf2Exponent = 4;
    parameters.scryptLogN = 4;
    for (const auto password : passwords)
        parameters.protectors.push_back({{}, SecretText(password)});
    return parameters;
}

struct GeneratedKey {
    KeyBlob key;
    KeyInformation record;
};

GeneratedKey Generate(const EncryptionParameters& parameters) {
    GeneratedKey generated;
    EXPECT_FALSE(GenerateKey(parameters, generated.key, generated.record));
    return generated;
}

std::unique_ptr<RecoverKeyProcessor> Open(const KeyInformation& record) {
    std::unique_ptr<RecoverKeyProcessor> processor;
    EXPECT_FALSE(CreateRecoverKeyProcessor(record, processor));
    return processor;
}

uint32_t Recover(const KeyInformation& record, std::u16string_view password, KeyBlob& key) {
    return RecoverKey(record, password, key).GetCode();
}

TEST(KeyRecovery, AnyOfThePasswordsGivesTheKeyBack) {
    const size_t lengths[] = {0, 16, 24, 32};
    for (int algorithm = 1; algorithm <= 3; ++algorithm) {
        for (uint32_t derivation = 0; derivation <= 2; ++derivation) {
            EncryptionParameters parameters = ForPasswords({u"first", u"zweites Paßwort 𝄞"});
            parameters.algorithm = algorithm;
            parameters.keyDerivation = derivation;
            const auto [key, record] = Generate(parameters);
            ASSERT_EQ(key.size(), 1 + lengths[algorithm]);

            for (const std::u16string_view password : {u"first", u"zweites Paßwort 𝄞"}) {
                KeyBlob recovered;
                EXPECT_EQ(Recover(record, password, recovered), 0u);
                EXPECT_EQ(recovered, key);
            }
            const auto processor = Open(record);
            EXPECT_EQ(processor->SetPassword(u"First").GetCode(), kWrongPassword);
            EXPECT_TRUE(processor->CanUsePassword());
            EXPECT_FALSE(processor->CanUsePrivateKey());
            EXPECT_FALSE(processor->SetPassword(u"first"));
            EXPECT_FALSE(processor->CanUsePassword());
            EXPECT_EQ(processor->GetAlgorithm(), uint32_t(algorithm));
            EXPECT_EQ(processor->GetKeyInformation(), record);
        }
    }
}

TEST(KeyRecovery, AKeyKeepsWorkingUnderNewPasswords) {
    const auto [key, record] = Generate(ForPasswords({u"old"}));
    KeyInformation changed;
    EXPECT_FALSE(ChangeEncryptionParameters(ForPasswords({u"new"}), key, changed));
    KeyBlob recovered;
    EXPECT_EQ(Recover(changed, u"old", recovered), kWrongPassword);
    EXPECT_EQ(Recover(changed, u"new", recovered), 0u);
    EXPECT_EQ(recovered, key);
}

TEST(KeyRecovery, RefusesParametersThatMakeNoKey) {
    const auto check = [](uint32_t code, auto change) {
        EncryptionParameters parameters = ForPasswords({u"a"});
        change(parameters);
        KeyBlob key;
        KeyInformation record;
        EXPECT_EQ(GenerateKey(parameters, key, record).GetCode(), code);
    };
    const auto scrypt = [](uint8_t n, uint8_t r, uint8_t p) {
        return [=](EncryptionParameters& parameters) {
            parameters.keyDerivation = 2;
            parameters.scryptLogN = n, parameters.scryptR = r, parameters.scryptP = p;
        };
    };
    check(kNotSupported, [](auto& parameters) { parameters.algorithm = 4; });
    check(kNotSupported, [](auto& parameters) { parameters.keyDerivation = 3; });
    check(kNotSupported, [](auto& parameters) { parameters.pbkdf2Exponent = 0; });
    check(kNotSupported, [](auto& parameters) { parameters.pbkdf2Exponent = 25; });
    check(kNotSupported, [](auto& parameters) { parameters.protectors.clear(); });
    check(kNotSupported, [](auto& parameters) { parameters.protectors.emplace_back(); });
    check(kFileCorrupted, [](auto& parameters) { parameters.protectors[0].certificate = {1}; });
    check(kNotSupported, scrypt(16, 8, 40));
    check(kNotSupported, scrypt(24, 2, 1));
    check(kNotSupported, scrypt(4, 0, 0));
    check(kNotSupported, scrypt(4, 0, 1));
    check(kNotSupported, scrypt(4, 1, 0));
    check(0, scrypt(17, 1, 2));

    KeyInformation record;
    const auto change = [&](const KeyBlob& key) {
        return ChangeEncryptionParameters(ForPasswords({u"a"}), key, record).GetCode();
    };
    EXPECT_EQ(change({}), kFileCorrupted);
    EXPECT_EQ(change(KeyBlob(20, kAesKey)), kFileCorrupted);
    EXPECT_EQ(change(KeyBlob(25, kAesKey)), kNotSupported);  // not the one of the parameters
    EXPECT_EQ(change({kWidePasswordKey, 'a', 0}), kNotSupported);
}

// ---- What openssl says ----

std::string ToHex(std::span<const uint8_t> bytes) {
    std::string text;
    for (const uint8_t byte : bytes) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

class KeyRecoveryWithOpenSsl : public PosixFolder {
protected:
    Bytes ReadFile(const std::string& name) const {
        std::ifstream file(path_ + "/" + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // "name.der" and "name.p12", whose password is "Schlüssel".
    void MakeCertificate(const std::string& name, const std::string& options = "") const {
        Shell("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=" + name +
              " -keyout key.pem -out cert.pem; openssl x509 -in cert.pem -outform der -out " +
              name +
              ".der; openssl pkcs12 -export -inkey key.pem -in cert.pem -passout pass:Schlüssel " +
              options + " -out " + name + ".p12");
    }
};

TEST_F(KeyRecoveryWithOpenSsl, ItDerivesAndUnwrapsTheSameKey) {
    const struct {
        uint32_t derivation;
        size_t key_length;
        std::string kdf, cipher;
    } cases[] = {
        {1, 16, "-kdfopt digest:SHA256 -kdfopt iter:16 PBKDF2", "aes-128-cbc"},
        {1, 24, "-kdfopt digest:SHA256 -kdfopt iter:16 PBKDF2", "aes-192-cbc-cts"},
        {2, 32, "-kdfopt n:16 -kdfopt r:8 -kdfopt p:3 SCRYPT", "aes-256-cbc"},
    };
    for (const auto& c : cases) {
        const size_t length = c.key_length;
        EncryptionParameters parameters = ForPasswords({u"käse"});
        parameters.algorithm = int(length / 8) - 1;
        parameters.keyDerivation = c.derivation;
        parameters.scryptP = 3;
        const auto [key, record] = Generate(parameters);

        // kind, type and size, salt, wrapped key
        const auto salt = std::span(record).subspan(3, length);
        Bytes wrapped(record.begin() + 3 + length, record.begin() + 3 + 2 * length);
        if (length == 24) std::rotate(wrapped.begin(), wrapped.begin() + 16, wrapped.end());
        std::ofstream(path_ + "/wrapped").write(reinterpret_cast<char*>(wrapped.data()), length);
        const std::string unwrapped =
            Shell("derived=$(openssl kdf -keylen " + std::to_string(length) +
                  " -kdfopt pass:käse -kdfopt hexsalt:" + ToHex(salt) + " " + c.kdf +
                  " | tr -d :) && openssl enc -d -nopad -" + c.cipher + " -K $derived -iv " +
                  ToHex(salt.last(16)) + " -in wrapped | xxd -p -c 99");
        EXPECT_EQ(unwrapped, ToHex(std::span(key).subspan(1)) + "\n");
    }
}

TEST_F(KeyRecoveryWithOpenSsl, ThePrivateKeyOfACertificateGivesTheKeyBack) {
    MakeCertificate("owner");
    MakeCertificate("other", "-legacy");
    const std::u16string_view container_password = u"Schlüssel";

    EncryptionParameters parameters;
    parameters.protectors = {{ReadFile("owner.der"), {}}, {ReadFile("other.der"), {}}};
    const auto [key, record] = Generate(parameters);
    EXPECT_EQ(record.size() / 100, 5u);  // two entries of 278 bytes, no check
    KeyBlob recovered;
    EXPECT_EQ(Recover(record, u"a", recovered), kNotSupported);
    for (const char* container : {"owner.p12", "other.p12"}) {
        const auto processor = Open(record);
        EXPECT_TRUE(processor->CanUsePrivateKey());
        EXPECT_EQ(processor->SetPrivateKey(ReadFile(container), u"Schluss").GetCode(),
                  kFileCorrupted);
        EXPECT_FALSE(processor->SetPrivateKey(ReadFile(container), container_password));
        EXPECT_FALSE(processor->GetRecoveredKey(recovered));
        EXPECT_EQ(recovered, key);
    }

    // Both are needed: the private key first, then the password.
    for (const uint32_t derivation : {0, 1}) {
        parameters = ForPasswords({u"a"});
        parameters.keyDerivation = derivation;
        parameters.protectors[0].certificate = ReadFile("owner.der");
        const auto [both_key, both_record] = Generate(parameters);
        const auto processor = Open(both_record);
        EXPECT_FALSE(processor->CanUsePassword());
        EXPECT_EQ(processor->SetPassword(u"a").GetCode(), kWrongPassword);
        EXPECT_EQ(processor->SetPrivateKey(ReadFile("other.p12"), container_password).GetCode(),
                  kWrongPassword);
        EXPECT_FALSE(processor->SetPrivateKey(ReadFile("owner.p12"), container_password));
        EXPECT_EQ(processor->GetRecoveredKey(recovered).GetCode(), kNotSupported);
        EXPECT_TRUE(processor->CanUsePassword());
        EXPECT_EQ(Recover(processor->GetKeyInformation(), u"a", recovered), 0u);
        EXPECT_EQ(recovered, both_key);
    }
}

TEST_F(KeyRecoveryWithOpenSsl, RefusesCertificatesThatCannotProtectAKey) {
    MakeCertificate("owner");
    Shell(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=a"
        " -keyout ec.pem -outform der -out curve.der");
    // A number of 8192 bits in place of a modulus: its cipher texts don't fit into an entry.
    std::ofstream(path_ + "/key.conf")
        << "asn1=SEQUENCE:info\n[info]\nalgorithm=SEQUENCE:rsa\nkey=BITWRAP,SEQUENCE:key\n"
           "[rsa]\nid=OID:rsaEncryption\nnone=NULL\n[key]\nn=INTEGER:0x"
        << std::string(2048, 'F') << "\ne=INTEGER:65537\n";
    Shell(
        "openssl asn1parse -genconf key.conf -noout -out key.der;"
        "openssl pkey -pubin -inform der -in key.der -out public.pem;"
        "openssl x509 -in cert.pem -signkey key.pem -force_pubkey public.pem -outform der"
        " -out large.der");
    for (const auto& [name, code] :
         {std::pair("curve", kFileCorrupted), {"large", kNotSupported}}) {
        EncryptionParameters parameters;
        parameters.protectors = {{ReadFile(name + std::string(".der")), {}}};
        EXPECT_GT(parameters.protectors[0].certificate.size(), 100u);
        KeyBlob key;
        KeyInformation record;
        EXPECT_EQ(GenerateKey(parameters, key, record).GetCode(), code) << name;
    }
}

// ---- Records of passwords that are themselves the key ----

TEST_F(KeyRecoveryWithOpenSsl, OldPasswordsAreCheckedByMd5Crypt) {
    EncryptionParameters parameters = ForPasswords({u"grün"});
    parameters.algorithm = 0;
    const auto [key, record] = Generate(parameters);
    EXPECT_EQ(std::string(key.begin(), key.end()), std::string("\0grün", 6));
    ASSERT_EQ(record.size(), 21u);
    KeyBlob recovered;
    EXPECT_EQ(Recover(record, u"grün", recovered), 0u);
    EXPECT_EQ(recovered, key);
    EXPECT_EQ(Recover(record, u"grun", recovered), kWrongPassword);

    // The digest of openssl is a text of six bits a character, in an order of its own. The password
    // was stored as Latin-1.
    const std::string crypt = Shell("openssl passwd -1 -salt salt $(printf 'gr\\374n')").substr(8);
    KeyInformation stored = {0, 's', 'a', 'l', 't'};
    stored.resize(21);
    const int order[][3] = {{0, 6, 12}, {1, 7, 13}, {2, 8, 14},
                            {3, 9, 15}, {4, 10, 5}, {11, 11, 11}};
    const std::string digits = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    for (size_t group = 0; group < 6; ++group) {
        uint32_t bits = 0;
        for (size_t i = 0; i < 4 && group * 4 + i < 22; ++i)
            bits |= uint32_t(digits.find(crypt.at(group * 4 + i))) << 6 * i;
        for (int i = 0; i < (group == 5 ? 1 : 3); ++i)
            stored[5 + order[group][2 - i]] = uint8_t(bits >> 8 * i);
    }
    EXPECT_EQ(Recover(stored, u"grün", recovered), 0u);
    EXPECT_EQ(std::string(recovered.begin(), recovered.end()), std::string("\0gr\374n", 5));

    parameters.protectors.emplace_back();
    EXPECT_EQ(GenerateKey(parameters, recovered, stored).GetCode(), kNotSupported);
}

TEST(KeyRecovery, OlderPasswordsAreCheckedByTheirCrc) {
    const KeyBlob key = {2, '1', 0, '2', 0};
    const uint32_t crc = crc32(0, &key[1], 4);
    const KeyInformation record = {2, uint8_t(crc), uint8_t(crc >> 8), uint8_t(crc >> 16),
                                   uint8_t(crc >> 24)};
    KeyBlob recovered;
    EXPECT_EQ(Recover(record, u"12", recovered), 0u);
    EXPECT_EQ(recovered, key);
    EXPECT_EQ(Recover(record, u"21", recovered), kWrongPassword);
    EXPECT_EQ(Open(record)->SetPrivateKey({}, u"").GetCode(), kNotSupported);

    EXPECT_FALSE(ValidateRecoveredKey(record, key));
    EXPECT_EQ(ValidateRecoveredKey(record, {2, '1', 0}).GetCode(), kWrongPassword);
    EXPECT_EQ(ValidateRecoveredKey(record, {0, '1'}).GetCode(), kFileCorrupted);
    EXPECT_EQ(ValidateRecoveredKey({2, 1}, key).GetCode(), kFileCorrupted);
    EXPECT_FALSE(ValidateRecoveredKey({1}, KeyBlob(17, 1)));
    EXPECT_EQ(ValidateRecoveredKey({1}, KeyBlob(18, 1)).GetCode(), kFileCorrupted);
}

// ---- Damage ----

TEST(DamagedKeyInformation, IsToldFromAWrongPassword) {
    EncryptionParameters parameters = ForPasswords({u"a", u"b"});
    const KeyInformation record = Generate(parameters).record;
    const auto check = [](const KeyInformation& damaged, size_t place) {
        std::unique_ptr<RecoverKeyProcessor> processor;
        EXPECT_EQ(CreateRecoverKeyProcessor(damaged, processor).GetCode(), kFileCorrupted) << place;
        EXPECT_EQ(processor, nullptr);
    };
    for (size_t place = 0; place < record.size(); ++place) {
        check({record.begin(), record.begin() + place}, place);
        for (int bit = 0; bit < 8; ++bit) {
            KeyInformation damaged = record;
            damaged[place] ^= 1 << bit;
            check(damaged, place);
        }
    }
}

TEST(DamagedKeyInformation, KeepsNobodyBusyForDays) {
    const auto open = [](size_t count, const DerivationParameters& parameters) {
        KeyEntry entry{KeyEntry::kPassword, Bytes(32)};
        entry.data.insert(entry.data.end(), parameters.begin(), parameters.end());
        std::unique_ptr<RecoverKeyProcessor> processor;
        const std::vector entries(count, entry);
        return CreateRecoverKeyProcessor(WriteKeyEntries(entries), processor).GetCode();
    };
    for (const DerivationParameters& slowest :
         {DerivationParameters{24}, DerivationParameters{20, 8, 2}}) {
        EXPECT_EQ(open(4, slowest), 0u);
        EXPECT_EQ(open(5, slowest), kFileCorrupted);
    }
    EXPECT_EQ(open(200, {18}), 0u);
}

TEST(DamagedKeyInformation, HoldsUpNobodyWithTheRightPassword) {
    const auto [key, record] = Generate(ForPasswords({u"a"}));
    std::vector<KeyEntry> entries;
    ASSERT_TRUE(ReadKeyEntries(record, entries));
    KeyEntry slow = entries.front();
    slow.data[slow.data.size() - sizeof(DerivationParameters)] = 24;
    entries.insert(entries.begin(), slow);
    const auto start = std::chrono::steady_clock::now();
    KeyBlob recovered;
    EXPECT_EQ(Recover(WriteKeyEntries(entries), u"a", recovered), 0u);
    EXPECT_EQ(recovered, key);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

// Whoever makes a record can give it a checksum that fits.
TEST(DamagedKeyInformation, IsHarmlessWithAValidChecksum) {
    EncryptionParameters parameters = ForPasswords({u"a", u"b"});
    parameters.keyDerivation = 0;
    const KeyInformation sound = Generate(parameters).record;
    std::minstd_rand random;
    for (int i = 0; i < 500; ++i) {
        KeyInformation record = sound;
        for (int changes = random() % 4; changes >= 0; --changes)
            record[1 + random() % (record.size() - 1)] = uint8_t(random() >> 8);
        record.resize(8 + random() % record.size());
        for (uint32_t rest = ~crc32_z(0, record.data(), record.size()); rest != 0; rest >>= 8)
            record.push_back(uint8_t(rest));
        std::unique_ptr<RecoverKeyProcessor> processor;
        if (CreateRecoverKeyProcessor(record, processor)) continue;
        processor->CanUsePrivateKey();
        processor->GetKeyInformation();
        KeyBlob key;
        if (processor->CanUsePassword() && !processor->SetPassword(u"a")) {
            EXPECT_FALSE(processor->GetRecoveredKey(key));
            EXPECT_TRUE(IsValidKeyBlob(key));
        }
    }
}

}  // namespace
}  // namespace Crypto
