/*
 * Reads X.509 certificates and their private keys from PEM files, answers questions about them and
 * writes them out again. EnumCertificates splits a location into path and thumbprint and passes
 * files to LoadCertificatesFromFile, directly or by way of a directory walk; there OpenSSL's
 * parsed entries become CertificateObjects. Such an object holds counted references, so copies
 * share the OpenSSL structures instead of duplicating them. Path and EnumCertificates must agree
 * on the form of the thumbprint, which ToHex gives to both.
 */
#include "network/tls/certificates.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <cstring>
#include <ctime>

#include "core/common/tracing.h"
#include "core/file/posix_dir.h"
#include "core/file/read_all_text.h"
#include "core/file/tree_walk.h"
#include "core/uri/uri.h"
#include "core/uri/uri_escaping.h"
#include "io/files/does_file_exist.h"
#include "io/files/file_open.h"
#include "network/tls/messages.h"
#include "network/tls/ssl_utils.h"

namespace Network {
namespace {

using Common::Error;
using Common::String;
using Crypto::OpenSslPointer;

// Errors without a text.
constexpr uint32_t kCertificateNotWritten = 0x303F5;
constexpr uint32_t kPrivateKeyNotWritten = 0x303FD;

constexpr size_t kLargestFile = 16 << 20;  // all authorities of a system take less than 1 MiB

// OPENSSL_free is a macro, so it takes a function to serve as a deleter.
void FreeText(char* text) { OPENSSL_free(text); }
// Frees the entries along with the stack; a certificate or key that is to outlive it needs a
// reference of its own, as Share takes.
void FreeInfos(STACK_OF(X509_INFO) * infos) { sk_X509_INFO_pop_free(infos, X509_INFO_free); }

// Adds a reference for the new owner to drop, so the caller's pointer stays as valid as it was,
// and is still the caller's to free if it was before.
std::shared_ptr<X509> Share(X509* certificate) {
    X509_up_ref(certificate);
    return {certificate, X509_free};
}

std::shared_ptr<EVP_PKEY> Share(EVP_PKEY* key) {
    EVP_PKEY_up_ref(key);
    return {key, EVP_PKEY_free};
}

// Nothing for a name with a zero: who reads it only up to there would take it for another one.
String ToName(const uint8_t* utf8, int size) {
    // A failed conversion reports a negative size, which counts as no bytes here.
    const std::string name(utf8, utf8 + std::max(size, 0));
    return name.find('\0') == name.npos ? Common::Utf16FromUtf8(name) : String();
}

// Given no buffer, X509_NAME_oneline allocates the text itself, hence the owner.
String ToOneLine(const X509_NAME* name) {
    const OpenSslPointer<char, FreeText> text(X509_NAME_oneline(name, nullptr, 0));
    return Common::AsciiToWide(text.get());
}

String ToHex(const std::array<uint8_t, 20>& bytes) {
    // Two digits for each of the 20 bytes and the final zero; '\0' as the separator puts nothing
    // between the bytes. The digits are upper-case: 0xAB 0x01 begins "AB01".
    char text[41];
    OPENSSL_buf2hexstr_ex(text, sizeof(text), nullptr, bytes.data(), bytes.size(), '\0');
    return Common::AsciiToWide(text);
}

// These numbers end up in the blob of KeyData, so changing one would make keys already handed over
// unreadable.
uint32_t EVP2KeyType(const EVP_PKEY* key) {
    switch (EVP_PKEY_get_base_id(key)) {
        case EVP_PKEY_RSA:
            return 1;
        case EVP_PKEY_DSA:
            return 3;
        case EVP_PKEY_DH:
            return 5;
        case EVP_PKEY_EC:
            return 6;
        default:
            throw Error(kUnknownKeyType);
    }
}

using CertificateList = std::vector<std::shared_ptr<CertificateObject>>;

void LoadCertificatesFromFile(Common::i_dir& directory, const String& name,
                              const String& thumbprint, CertificateList& list) {
    const auto file = VizOdiziv::OpenFile(directory, name, Common::kShared);
    const std::string text = Common::ReadAllBytes(*file, kLargestFile);
    Common::EnsureFileValid(*file);
    // Exactly 16 MiB still pass. Anything larger is refused before OpenSSL parses it, with the
    // same error as a file without certificates.
    if (text.size() > kLargestFile) throw Error(kNoCertificateInFile);

    // The error queue belongs to the thread and may hold leftovers of earlier calls; emptied, it
    // can only give reasons that stem from this parse.
    ERR_clear_error();
    // OpenSSL's default callback would ask for a passphrase at the terminal; this one supplies
    // none.
    const auto ask_nobody = [](char*, int, int, void*) { return -1; };
    const OpenSslPointer<BIO, BIO_free_all> source(BIO_new_mem_buf(text.data(), text.size()));
    const OpenSslPointer<STACK_OF(X509_INFO), FreeInfos> infos(
        PEM_X509_INFO_read_bio(source.get(), nullptr, ask_nobody, nullptr));
    // The count is -1 for a null stack, so this covers a failed parse as well as an empty result.
    if (sk_X509_INFO_num(infos.get()) <= 0)
        throw Error(kNoCertificateInFile).AddReason(RaiseSslError({}));

    for (int i = 0; i < sk_X509_INFO_num(infos.get()); ++i) {
        const X509_INFO& info = *sk_X509_INFO_value(infos.get(), i);
        if (!info.x509) continue;
        // An entry can have a key that is still encrypted; dec_pkey is null then, and the
        // certificate is loaded without a key.
        EVP_PKEY* key = info.x_pkey ? info.x_pkey->dec_pkey : nullptr;
        auto certificate = std::make_shared<CertificateObject>(
            Share(info.x509), key ? Share(key) : nullptr, directory.GetDirPath() + name);
        // The comparison is exact, so a thumbprint in lower-case digits matches nothing.
        if (thumbprint.empty() || thumbprint == ToHex(certificate->GetThumbprint()))
            list.push_back(std::move(certificate));
    }
}

void LoadCertificatesFromDir(Common::i_dir& root, const String& thumbprint, CertificateList& list) {
    Common::FilesIterator files(root, {.hides_directories = true});
    Common::i_dir* directory;
    String name;
    while (files.Next(directory, name)) {
        // Opening anything else, such as a pipe, might wait for ever.
        const Common::EntryType type = files.GetCurrentIterator()->GetType();
        if (type != Common::EntryType::File && type != Common::EntryType::SymLink) continue;
        // One unreadable file, or one without certificates, is traced and costs only itself; the
        // walk goes on.
        try {
            LoadCertificatesFromFile(*directory, name, thumbprint, list);
        } catch (const Error& error) {
            Common::TraceErrorAtLevel1(error);
        }
    }
    Common::ThrowIfFileFailed(files);
}

}  // namespace

std::vector<uint8_t> KeyData::GetBlob() const {
    std::vector<uint8_t> blob(sizeof(Type) + Der.size());
    // The type is copied in the machine's byte order: on a little-endian one, the blob of an RSA
    // key begins 01 00 00 00.
    std::memcpy(blob.data(), &Type, sizeof(Type));
    std::copy(Der.begin(), Der.end(), blob.begin() + sizeof(Type));
    return blob;
}

CertificateObject::CertificateObject(std::shared_ptr<X509> certificate,
                                     std::shared_ptr<EVP_PKEY> key, String file)
    : certificate_(std::move(certificate)), key_(std::move(key)), file_(std::move(file)) {}

// The verification must have a current certificate, since Share takes a reference through the
// pointer; Judge checks that first. The chain belongs to the context, so each of its certificates
// is shared to outlive it.
CertificateObject::CertificateObject(X509_STORE_CTX& verification)
    : certificate_(Share(X509_STORE_CTX_get_current_cert(&verification))),
      verify_error_(X509_STORE_CTX_get_error(&verification)) {
    STACK_OF(X509)* chain = X509_STORE_CTX_get0_chain(&verification);
    for (int i = 0; i < sk_X509_num(chain); ++i) chain_.push_back(Share(sk_X509_value(chain, i)));
}

std::shared_ptr<CertificateObject> CertificateObject::Clone() const {
    // The new object starts with X509_V_OK, so its IsVerified tells nothing of an earlier
    // verification.
    return std::make_shared<CertificateObject>(certificate_, key_, file_);
}

bool CertificateObject::IsTimeInvalid() const {
    // Only the verdict of a verification counts, not the clock: a certificate loaded from a file
    // answers false, however old it is.
    return verify_error_ == X509_V_ERR_CERT_NOT_YET_VALID ||
           verify_error_ == X509_V_ERR_CERT_HAS_EXPIRED;
}

bool CertificateObject::IsSelfSigned() const {
    // Asks whether the certificate could be its own issuer, going by names, key identifiers and
    // key usage; no signature is computed.
    return X509_check_issued(GetX509(), GetX509()) == X509_V_OK;
}

String CertificateObject::GetSubjectName() const {
    return ToOneLine(X509_get_subject_name(GetX509()));
}

String CertificateObject::GetIssuerName() const {
    return ToOneLine(X509_get_issuer_name(GetX509()));
}

String CertificateObject::GetCommonName() const {
    const X509_NAME* name = X509_get_subject_name(GetX509());
    // Starting after -1 searches from the beginning, so the first of several common names is
    // taken.
    const int index = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
    if (index < 0) return {};
    uint8_t* text = nullptr;
    // Whatever string type the name has, the result is a new UTF-8 buffer that we must free. On
    // failure the size is negative, and ToName makes an empty name of it.
    const int size =
        ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, index)));
    const OpenSslPointer<uint8_t, FreeBytes> owner(text);
    return ToName(text, size);
}

std::vector<String> CertificateObject::GetSubjectAltNames() const {
    const OpenSslPointer<GENERAL_NAMES, GENERAL_NAMES_free> entries(static_cast<GENERAL_NAMES*>(
        X509_get_ext_d2i(GetX509(), NID_subject_alt_name, nullptr, nullptr)));
    std::vector<String> names;
    // Without the extension the stack is null and its count -1, so the list stays empty.
    for (int i = 0; i < sk_GENERAL_NAME_num(entries.get()); ++i) {
        const GENERAL_NAME& entry = *sk_GENERAL_NAME_value(entries.get(), i);
        if (entry.type != GEN_DNS) continue;
        const ASN1_STRING* text = entry.d.dNSName;
        String name = ToName(ASN1_STRING_get0_data(text), ASN1_STRING_length(text));
        // An entry of length zero also empties the whole list, as ToName returns the same for it.
        if (name.empty()) return {};
        names.push_back(std::move(name));
    }
    return names;
}

CertificateValidity CertificateObject::GetValidity() const {
    return {ConvertTime(*X509_get0_notBefore(GetX509())),
            ConvertTime(*X509_get0_notAfter(GetX509()))};
}

std::array<uint8_t, 20> CertificateObject::GetThumbprint() const {
    // A SHA-1 digest has 20 bytes and fills the array exactly.
    std::array<uint8_t, 20> thumbprint{};
    X509_digest(GetX509(), EVP_sha1(), thumbprint.data(), nullptr);
    return thumbprint;
}

std::vector<CertificateExtension> CertificateObject::GetExtensions() const {
    std::vector<CertificateExtension> extensions;
    for (int i = 0; i < X509_get_ext_count(GetX509()); ++i) {
        X509_EXTENSION* extension = X509_get_ext(GetX509(), i);
        const ASN1_STRING* data = X509_EXTENSION_get_data(extension);
        const std::string value(reinterpret_cast<const char*>(ASN1_STRING_get0_data(data)),
                                ASN1_STRING_length(data));
        // An extension whose identifier OpenSSL doesn't know is named "UNDEF". For a value such as
        // 0C 03 61 62 63, the text below is "abc".
        const char* name = OBJ_nid2sn(OBJ_obj2nid(X509_EXTENSION_get_object(extension)));

        // Behind the tag and the length of a short text, up to the first zero.
        extensions.push_back({name, value.size() > 2 ? value.c_str() + 2 : ""});
    }
    return extensions;
}

String CertificateObject::Path() const {
    if (file_.empty()) throw Error(kNotInFile);
    return u"file://" + Common::EscapeUri(file_, Common::kKeepSeparators) + u'#' +
           ToHex(GetThumbprint());
}

std::vector<uint8_t> CertificateObject::GetCertificate(CertificateFormat format) const {
    ERR_clear_error();
    if (format == CertificateFormat::Der) {
        // An empty result stands for a failed encoding and leads to the error at the end, as a
        // failure to write PEM does.
        std::vector<uint8_t> der = EncodeDer(i2d_X509, GetX509());
        if (!der.empty()) return der;
    } else {
        const OpenSslPointer<BIO, BIO_free_all> memory(BIO_new(BIO_s_mem()));
        if (memory && PEM_write_bio_X509(memory.get(), GetX509())) {
            if (key_ && !PEM_write_bio_PrivateKey(memory.get(), GetKey(), nullptr, nullptr, 0,
                                                  nullptr, nullptr))
                throw RaiseSslError(Error(Messages::PrivateKeyNotDumped));
            // The pointer leads into the BIO's own memory, so the bytes are copied before the BIO
            // is freed on return.
            char* data;
            const long size = BIO_get_mem_data(memory.get(), &data);
            return {data, data + size};
        }
    }
    throw Error(kCertificateNotWritten)
        .AddReason(RaiseSslError(Error(Messages::CertificateNotSerialized)));
}

KeyData CertificateObject::GetPrivateKey() const {
    if (!key_) throw Error(kNoPrivateKey);
    // The type is found first, so an unknown kind of key throws before anything is encoded.
    KeyData key{EVP2KeyType(GetKey()), EncodeDer(i2d_PrivateKey, GetKey())};
    if (key.Der.empty()) throw Error(kPrivateKeyNotWritten).AddReason(RaiseSslError({}));
    return key;
}

std::vector<CertificateObject> CertificateObject::GetChainOfTrust() const {
    // Each element is made from the bare certificate, without key, file, chain or verdict.
    return {chain_.begin(), chain_.end()};
}

void CertificateObject::AddToChain(const std::vector<uint8_t>& der) {
    ERR_clear_error();
    // d2i_X509 moves the pointer it is given past what it read, hence a separate variable.
    const uint8_t* data = der.data();
    OpenSslPointer<X509, X509_free> certificate(d2i_X509(nullptr, &data, der.size()));
    if (!certificate) throw RaiseSslError(Error(Messages::CertificateNotRestored));
    chain_.push_back(std::move(certificate));
}

CertificateList EnumCertificates(const String& location) {
    const Common::Uri uri(location);
    if (uri.GetScheme() != u"file") throw Error(kNotInFile, location);
    // No fragment selects all certificates. A longer one is cut to 40 digits; a shorter one can't
    // match any.
    const String thumbprint = uri.GetFragment().substr(0, 40);
    CertificateList list;

    const std::unique_ptr<Common::i_dir> here = Common::OpenCurrentDirectory();
    // An empty name stands for the directory itself. Errors of a file named directly reach the
    // caller, whereas those of files found in a directory are only traced.
    const auto [parent, name] = VizOdiziv::OpenDirOfFile(*here, uri.GetPath());
    if (name.empty())
        LoadCertificatesFromDir(*parent, thumbprint, list);
    else if (VizOdiziv::DoesFileExist(*parent, name))
        LoadCertificatesFromFile(*parent, name, thumbprint, list);
    else if (VizOdiziv::DoesDirectoryExist(*parent, name))
        LoadCertificatesFromDir(*VizOdiziv::OpenDir(*parent, name), thumbprint, list);
    return list;
}

std::shared_ptr<CertificateObject> FindCertificateByUri(const String& location) {
    // Everything at the location is loaded before the first is picked, so a directory is read in
    // full.
    const CertificateList list = EnumCertificates(location);
    return list.empty() ? nullptr : list.front();
}

int64_t ConvertTime(const ASN1_TIME& time) {
    tm parts;
    if (!ASN1_TIME_to_tm(&time, &parts)) throw Error(kInvalidTime);
    // timegm takes the parts as UTC, whatever the local time zone. The start of 2000 is 946684800
    // seconds and gives 946684800000.
    return int64_t{timegm(&parts)} * 1000;
}

}  // namespace Network
