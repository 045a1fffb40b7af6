/*
 * Checks how certificates are found, read, exported and matched against a host, and how a TLS
 * client decides about its peer. The openssl tool makes each certificate in a temporary folder, so
 * its properties are known before our code reads the file back. What our code exports goes through
 * the same tool again and is compared by its output. The last test runs a real server and shows
 * when the callback is asked and what its answer does.
 */
#include "network/tls/certificates.h"

#include <gtest/gtest.h>

#include <fstream>

#include "network/sockets/connected_socket.h"
#include "network/tls/check_certificate.h"
#include "network/tls/ssl_client.h"
#include "support/openssl_tool.h"
#include "support/thrown_error.h"

namespace Network {
namespace {

using Common::String;
using Common::Utf16FromUtf8;

TEST(Certificate, TellsWhatItBears) {
    const TemporaryFolder folder;
    const std::string pem = folder.Path() / "a b.pem";
    // The organization is the single value "x, CN=victim". The common name must come from the real
    // CN entry, srv1, and not from a search through the printed subject.
    MakeCertificate(pem, "/C=DE/O=x, CN=victim/CN=srv1/OU=y",
                    "-addext subjectAltName=DNS:a.example,IP:127.0.0.1,DNS:b.example -days 10 "
                    "-addext nsComment=hello");
    const auto certificate = FindCertificateByUri(Utf16FromUtf8(pem));
    ASSERT_TRUE(certificate);
    EXPECT_EQ(certificate->GetSubjectName(), u"/C=DE/O=x, CN=victim/CN=srv1/OU=y");
    EXPECT_EQ(certificate->GetIssuerName(), certificate->GetSubjectName());
    EXPECT_EQ(certificate->GetCommonName(), u"srv1");
    // Only the DNS names are listed, in their order; the IP entry between them is left out.
    EXPECT_EQ(certificate->GetSubjectAltNames(), (std::vector<String>{u"a.example", u"b.example"}));
    EXPECT_TRUE(certificate->IsSelfSigned());
    const auto [begin, end] = certificate->GetValidity();
    // Times are in milliseconds and a day has 86,400,000 of them, so ten days make 864,000,000.
    EXPECT_EQ(end - begin, 10 * 86'400'000LL);
    EXPECT_NEAR(begin / 1000, time(nullptr), 600);
    const CertificateExtension comment = certificate->GetExtensions().back();
    EXPECT_EQ(comment.Name + "=" + comment.Value, "nsComment=hello");

    // OpenSSL reads what is written.
    const std::string copy = folder.Path() / "copy";
    for (const CertificateFormat format : {CertificateFormat::Der, CertificateFormat::Pem}) {
        const std::vector<uint8_t> bytes = certificate->GetCertificate(format);
        std::ofstream(copy).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        const std::string print = "openssl x509 -noout -fingerprint -in '";
        // The fingerprint is a hash over the DER bytes, so it is the same for both formats if
        // nothing was changed on the way.
        EXPECT_EQ(OutputOf(print + copy + "'"), OutputOf(print + pem + "'"));
    }
    const KeyData key = certificate->GetPrivateKey();
    EXPECT_EQ(key.Type, 6u);
    std::ofstream(copy).write(reinterpret_cast<const char*>(key.Der.data()), key.Der.size());
    EXPECT_EQ(OutputOf("openssl ec -inform DER -in " + copy + " 2>&-"),
              OutputOf("openssl ec -in '" + pem + "' 2>&-"));

    // The chain grows in a copy, and Clone then gives a certificate without it.
    CertificateObject with_chain = *certificate;
    with_chain.AddToChain(certificate->GetCertificate(CertificateFormat::Der));
    EXPECT_EQ(with_chain.GetChainOfTrust().size(), 1u);
    EXPECT_TRUE(with_chain.Clone()->GetChainOfTrust().empty());
    EXPECT_EQ(ThrownError([&] {
                  with_chain.AddToChain({1, 2, 3});
              })
                  .GetReason()
                  .GetCode(),
              0x30411u);
}

TEST(Certificate, IsFoundByFolderFileAndThumbprint) {
    const TemporaryFolder folder;
    const std::string inner = folder.Path() / "inner", both = inner + "/both.pem";
    std::filesystem::create_directory(inner);
    MakeCertificate(folder.Path() / "a.pem", "/CN=a");
    MakeCertificate(folder.Path() / "b.pem", "/CN=b");
    // Both certificates now lie only in the inner folder, a before b. The outer folder gets things
    // a search must pass over: plain text, a pipe, whose opening for reading would wait for a
    // writer, and a file whose last PEM block lacks its end.
    OutputOf("cd " + folder.Path().string() +
             "; cat a.pem b.pem >inner/both.pem; rm a.pem b.pem; " +
             "echo text >text; mkfifo pipe; head -c -99 inner/both.pem >cut.pem");

    // Joins the common names in the order found, so "ab" checks number and order at once, and ""
    // means that nothing was found.
    const auto names = [](const String& location) {
        std::string text;
        for (const auto& certificate : EnumCertificates(location))
            text += Common::Utf8FromUtf16(certificate->GetCommonName());
        return text;
    };
    const String path = Utf16FromUtf8(both), root = Utf16FromUtf8(folder.Path());
    const String second = EnumCertificates(path).at(1)->Path();
    // The path of a certificate ends in "#" and 40 characters of thumbprint, which tell apart the
    // certificates of one file.
    EXPECT_EQ(second.substr(0, second.size() - 40), u"file://" + path + u"#");
    EXPECT_EQ(names(second), "b");
    // A thumbprint that fits no certificate gives an empty list and no error, as a missing path
    // does below.
    EXPECT_EQ(names(Utf16FromUtf8("file://" + both + "#00")), "");
    EXPECT_EQ(names(root), "ab");
    EXPECT_EQ(names(root + u"/"), "ab");
    EXPECT_EQ(names(root + u"/missing"), "");
    // A file named directly must be readable as certificates. The same file is passed over when
    // its folder is searched.
    EXPECT_EQ(ThrownError([&] { names(root + u"/text"); }).GetCode(), 0x303E9u);
    EXPECT_EQ(ThrownError([&] { names(root + u"/cut.pem"); }).GetCode(), 0x303E9u);
    const Common::Error error = ThrownError([&] { names(u"urn:x"); });
    EXPECT_EQ(error.GetCode(), 0x30406u);
    EXPECT_EQ(error.GetMessage(), u"urn:x");
}

TEST(Certificate, ReadsTimes) {
    // Two-digit years from 50 on belong to the 1900s and those below to the 2000s. So 49 is 2049,
    // and 50 is 1950 with a negative time. The last case has a four-digit year.
    struct {
        const char* text;
        int64_t seconds;
    } const cases[] = {
        {"700101000000Z", 0},
        {"491231235959Z", 2524607999},
        {"500101000000Z", -631152000},
        {"20240229120000Z", 1709208000},
    };
    ASN1_TIME* time = ASN1_TIME_new();
    for (const auto& c : cases) {
        ASSERT_TRUE(ASN1_TIME_set_string(time, c.text));
        EXPECT_EQ(ConvertTime(*time), c.seconds * 1000) << c.text;
    }
    // ASN1_STRING_set stores the bytes unchecked, which lets month 13 in; ASN1_TIME_set_string
    // would refuse it. The type stays that of the last case above, so that case must keep its
    // four-digit year.
    ASN1_STRING_set(time, "20241301000000Z", -1);
    EXPECT_EQ(ThrownError([&] { ConvertTime(*time); }).GetCode(), 0x30002u);
    ASN1_TIME_free(time);
}

TEST(CheckCertificate, ComparesNamesWhole) {
    const TemporaryFolder folder;
    const std::string pem = folder.Path() / "a.pem";
    // The second name holds a zero byte, and read as a C string it would end as "b". One such name
    // takes the whole list out of the comparison: not even a.example matches then, while the
    // common name srv still does.
    const std::string cut_name =
        "subjectAltName=DER:30:10:82:09:61:2e:65:78:61:6d:70:6c:65:82:03:"
        "62:00:78";  // "a.example" and "b\0x"
    // Letter case is ignored, also outside ASCII. The common name counts beside the alternative
    // names, and a wildcard matches nothing. An empty host fails even where the certificate has no
    // common name.
    struct {
        std::string subject, extension;
        String host;
        bool matches;
    } const cases[] = {
        {"/CN=srv", "subjectAltName=DNS:host.example", u"Host.Example", true},
        {"/CN=srv", "subjectAltName=DNS:host.example", u"SRV", true},
        {"/CN=srv", "subjectAltName=DNS:bücher", u"Bücher", true},
        {"/CN=srv", "subjectAltName=DNS:*.example", u"a.example", false},
        {"/CN=srv", cut_name, u"a.example", false},
        {"/CN=srv", cut_name, u"b", false},
        {"/CN=srv", cut_name, u"srv", true},
        {"/O=x, CN=victim", "nsComment=x", u"victim", false},
        {"/O=x", "nsComment=x", u"", false},
    };
    for (const auto& c : cases) {
        MakeCertificate(pem, c.subject, "-addext '" + c.extension + "'");
        CertificateCheckInfo info{.HostName = c.host};
        const bool matches = CheckCertificateAgainstHostname().Check(
            *FindCertificateByUri(Utf16FromUtf8(pem)), info);
        EXPECT_EQ(matches, c.matches) << c.subject << c.extension;
        // The outcome is both returned and left in Status, and the two must agree.
        EXPECT_EQ(info.Status,
                  matches ? CertificateCheckInfo::Verified : CertificateCheckInfo::WrongHostName);
    }
}

// Notes each question, and gives the same answer to all.
struct Judge final : CheckCertificateCallback {
    Judge(bool accepts, bool every) : Accepts(accepts), Every(every) {}

    bool Check(const CertificateObject& certificate, CertificateCheckInfo& info) override {
        EXPECT_EQ(certificate.GetCommonName(), u"server");
        EXPECT_EQ(certificate.GetChainOfTrust().size(), 1u);
        // Each question becomes "status:error:depth " in one string, so a comparison covers their
        // number, order and content. It is noted before a possible throw.
        Questions += std::to_string(info.Status) + ":" + std::to_string(info.Error) + ":" +
                     std::to_string(info.Depth) + " ";
        if (Throws) throw std::runtime_error("no answer");
        return Accepts;
    }
    bool CheckEveryCertificate() const override { return Every; }

    const bool Accepts, Every;
    bool Throws = false;
    std::string Questions;
};

TEST(CheckCertificate, ThePeerNeedsTheCallbacksWord) {
    const TemporaryFolder folder;
    const std::string pem = folder.Path() / "server.pem";
    MakeCertificate(pem, "/CN=server");
    const TlsServer server("-quiet -cert " + pem);
    SSLClientSettings settings;
    settings.Policy = CertificatePolicy::ServerOnly;
    settings.ServerName = "server";
    // Each call opens a new connection. The settings are captured by reference, so a callback set
    // later takes effect at the next call.
    const auto connect = [&] {
        CreateSSLClient(settings, CreateInterruptibleSocket(server.Connect(), PipeSocketType));
    };
    // Without a callback nobody can accept a self-signed certificate, so the connection is
    // refused. The code is searched for along the chain of reasons.
    const Common::Error error = ThrownError(connect).FindByCode(0x30412);
    EXPECT_STREQ(error.GetAnsiParameter("ServerName"), "server");

    // Gives whether the connection was made, and the questions asked on the way.
    const auto ask = [&](std::shared_ptr<Judge> judge) {
        settings.Callback = judge;
        return std::pair(!ThrownError(connect), judge->Questions);
    };
    // 18: it signs itself.
    EXPECT_EQ(ask(std::make_shared<Judge>(true, false)), std::pair(true, std::string("3:18:0 ")));
    EXPECT_EQ(ask(std::make_shared<Judge>(false, false)), std::pair(false, std::string("3:18:0 ")));
    // A judge who wants to see every certificate is asked twice about the same one, and the second
    // question repeats the numbers of the first.
    EXPECT_EQ(ask(std::make_shared<Judge>(true, true)),
              std::pair(true, std::string("3:18:0 3:18:0 ")));
    const auto failing = std::make_shared<Judge>(true, false);
    // An exception from the callback counts as a refusal and makes the connection fail.
    failing->Throws = true;
    EXPECT_FALSE(ask(failing).first);
}

}  // namespace
}  // namespace Network
