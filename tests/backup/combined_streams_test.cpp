/*
 * Reads compressed units back through encryption, segments and volumes stacked on each other.
 * Units builds the plain stream, WriteSegments encrypts its first half into a file, and the test
 * appends the second half through a crypting file opened over the first. The text is compared
 * during the growth and after the flush, and at last each unit is decompressed from the decrypted
 * stream.
 */
#include <gtest/gtest.h>

#include <random>

#include "backup/compression/compressing_stream.h"
#include "backup/compression/decompressing_file.h"
#include "backup/crypt/crypt_with_password.h"
#include "backup/crypt/encrypted_file.h"
#include "backup/crypt/genkey.h"
#include "backup/crypt/segment.h"
#include "backup/ioctl_requests.h"
#include "core/file/memory_file.h"
#include "io/files/file_delegate.h"
#include "io/streams/files_over_streams.h"
#include "support/file_driver.h"

namespace VizOdiziv {
namespace {

using namespace Common;

// Each password gets a protector of its own, so any one of them opens the file. A volume_size of 0
// means no volumes.
struct Case {
    uint32_t algorithm, derivation;
    std::vector<std::u16string_view> passwords;
    size_t segment_size, volume_size;
};

// Archives are written in units that are compressed one by one; segments and volumes cut them
// anywhere.
struct Units {
    struct Unit {
        size_t offset;
        std::string data;
    };
    std::vector<Unit> units;
    std::string stream;

    Units() {
        for (const auto method : {CompressionMethod::Deflate, CompressionMethod::Lz4})
            for (CompressionLevel level = 0; level <= 12; ++level) Add(method, level);
    }

    void Add(CompressionMethod method, CompressionLevel level) {
        // The seed depends on the level alone, so both methods compress the same data at the same
        // level.
        std::minstd_rand random(level + 1);
        std::string data(1 + random() % 3000, '\0');
        // Every 500 bytes start with 100 random ones, which the next 400 repeat, so there is
        // something to compress. Indexes below 100 take the random branch, so i - 100 cannot wrap
        // around.
        for (size_t i = 0; i < data.size(); ++i)
            data[i] = i % 500 < 100 ? char(random() >> 8) : data[i - 100];

        const auto target = std::make_shared<OFileOverBlob>();
        const auto file = CreateCompressingStream(target, level, true, false, method);
        Write(*file, data.data(), data.size());
        file->Flush();
        EXPECT_TRUE(file->IsOk());
        // Must come before the append, while the size of the stream is still the offset where this
        // unit begins.
        units.push_back({stream.size(), std::move(data)});
        stream.append(target->GetBlob().begin(), target->GetBlob().end());
    }

    void ExpectIn(const std::shared_ptr<ri_file>& file) const {
        // Going from the last unit to the first makes each step seek backwards.
        for (size_t i = units.size(); i-- > 0;) {
            file->Seek(units[i].offset);
            std::string data(units[i].data.size(), '\0');
            const auto unit = CreateDecompressingIFile(file);
            Read(*unit, data.data(), data.size());
            EXPECT_TRUE(unit->IsOk() && data == units[i].data) << i;
        }
    }
};

// Cut into volumes of one size, or into none.
class VolumeFile final : public RioFileDelegate {
public:
    VolumeFile(std::shared_ptr<rio_file> file, size_t size)
        : RioFileDelegate(std::move(file)), size_(size) {}

    // Size 0 refuses every request, like a plain file. Otherwise the volume follows from integer
    // division: with size 77, offset 200 lies in volume 2, which starts at 154.
    void IOCTL(IoctlRequest& request) override {
        if (size_ != 0 && request.tag == IoctlRequest("PRLD").tag) return;
        if (size_ == 0 || request.tag != IoctlRequest("GVIN").tag) return SetNotSupported();
        auto& volume = static_cast<GvinIoctlRequest&>(request);
        volume.volume_number = volume.query_offset / size_;
        volume.volume_start = volume.volume_number * size_;
        volume.volume_size = size_;
    }

private:
    const size_t size_;
};

// Writes segments with a key that costs no work.
void WriteSegments(const std::shared_ptr<rio_file>& file, const Case& c, const std::string& text) {
    Crypto::EncryptionParameters parameters;
    parameters.algorithm = c.algorithm;
    parameters.keyDerivation = c.derivation;
    parameters.pbkdf2Exponent = parameters.scryptLogN = 1;
    for (const auto password : c.passwords)
        parameters.protectors.push_back({{}, Crypto::SecretText(password)});
    Crypto::KeyBlob key;
    Backup::Streams::Crypto::DecryptionData segment;
    // The key is generated once and shared by all segments of this call.
    ASSERT_FALSE(Crypto::GenerateKey(parameters, key, segment.information));

    // The step uses the data_size set in the body, so a shorter last segment ends the loop: 1000
    // bytes in segments of 333 give 333, 333, 333 and 1.
    for (size_t start = 0; start < text.size(); start += segment.data_size) {
        // start_offset counts bytes of the file, behind the previous trailer, while logical_offset
        // counts bytes of the text.
        segment.start_offset = file->SeekEnd(0);
        segment.logical_offset = start;
        segment.data_size = std::min(c.segment_size, text.size() - start);
        uint32_t alignment;
        const auto encrypting =
            WrapForEncrypting(file, {}, nullptr, segment.start_offset, segment.information,
                              segment.head_size, alignment, key);
        Write(*encrypting, &text[start], segment.data_size);
        // Sent after the data and before the trailer, because the trailer records the filler size
        // that comes back.
        FlenIoctlRequest end;
        Backup::Streams::Crypto::SendIfSupported(*encrypting, end);
        ASSERT_TRUE(encrypting->IsOk());
        segment.tail_size = end.filler_size;
        segment.WriteTrailer(*file);
    }
}

void ExpectText(const std::shared_ptr<ri_file>& file, const std::string& text) {
    // The delegate hides whatever else the file can do, so the comparison gets only the reading
    // interface.
    RIFileDelegate reader(file);  // nothing but a reader
    reader.Seek(0);
    DriveBesidePlainFile(reader, text);
}

TEST(CombinedStreams, ReadBackWholeAlsoWhileTheyGrow) {
    // The segment of 100'000 holds the whole first half, while 1001 bytes of data over volumes of
    // 77 cross many volume borders.
    const Case cases[] = {
        {0, 0, {u"one"}, 700, 0},
        {0, 0, {u"one"}, 5000, 512},
        {1, 0, {u"one"}, 333, 1000},
        {1, 1, {u"one", u"zweites Paßwort"}, 100'000, 0},
        {2, 1, {u"one", u"two", u"three"}, 4096, 4096},
        {3, 2, {u"one", u"two"}, 1001, 77},
    };
    const Units units;
    const std::string& text = units.stream;
    const size_t half = text.size() / 2;
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto file =
            std::make_shared<VolumeFile>(std::make_shared<MemoryFile>(), c.volume_size);
        WriteSegments(file, c, text.substr(0, half));
        // Marks where the finished segments stop, before anything is appended.
        const uint64_t end = file->GetSize();

        const auto growing = CreateCryptingRIOFile(file, c.passwords.back(), c.algorithm);
        for (size_t start = half; start < text.size(); start += 9999) {
            Write(*growing, &text[start], std::min<size_t>(9999, text.size() - start));
            // Until the flush only the first half is visible. The check also moves the position of
            // growing, yet the next piece has to land at the end.
            ExpectText(growing, text.substr(0, half));
        }
        // A second reader, with another password where there are several, is given the old end and
        // must not be disturbed by what was appended since.
        ExpectText(CreateDecryptingRIFile(file, c.passwords[0], nullptr, end),
                   text.substr(0, half));

        // The new segment has a key of its own, for the password that it was opened with.
        growing->Flush();
        EXPECT_TRUE(growing->IsOk());
        ExpectText(growing, text);
        units.ExpectIn(growing);
    }
}

}  // namespace
}  // namespace VizOdiziv
