// Blobs that are compressed, encrypted or both on their way into an archive, and back.

#include <gtest/gtest.h>

#include <random>

#include "archive/sessions/client/adaptive_compression.h"
#include "archive/sessions/client/blob_encryption.h"
#include "backup/compression/decompressing_file.h"
#include "backup/error_codes.h"
#include "core/file/messages.h"
#include "io/streams/forward_only_streams.h"
#include "io/streams/input_streams.h"
#include "support/thrown_error.h"
#include "support/tree_item_writer.h"

namespace VizOdiziv {
namespace {

const Crypto::KeyBlob kKey(33, Crypto::kAesKey);

std::string MakeText(size_t size) {
    std::string text;
    for (int i = 0; text.size() < size; ++i) text += "line " + std::to_string(i) + "\n";
    text.resize(size);
    return text;
}

std::string MakeNoise(size_t size) {
    // The fixed seed gives the same bytes in each run, and they hardly compress.
    std::mt19937 random(1);
    std::string noise(size, 0);
    for (char& byte : noise) byte = random();
    return noise;
}

std::string ToText(Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetDataSize()};
}

std::string ReadAll(InputStream& stream, uint64_t piece) {
    std::string text;
    for (;;) {
        const auto buffer = stream.Read(piece);
        // An empty buffer is the one sign of the end; a short one just means that more has to be
        // asked for.
        if (buffer->GetDataSize() == 0) return text;
        text += ToText(*buffer);
    }
}

// Gives few bytes at a time, as peers may. Storages know how long a blob is, and that one was cut.
class ShortReadingItem final : public DataReader {
public:
    explicit ShortReadingItem(std::string blob, bool is_cut = false)
        : blob_(std::move(blob)), is_cut_(is_cut) {}

    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t) const override {
        struct Stream final : InputStream {
            std::unique_ptr<Buffer> Read(uint64_t size) override {
                // However much is asked for, at most 1000 bytes come, so a decoder has to gather
                // its headers and blocks over several reads.
                auto buffer = Source->Read(std::min<uint64_t>(size, 1000));
                // Turns the quiet end of the data into an error, as a storage does that knows the
                // full length.
                if (IsCut && buffer->GetDataSize() == 0) throw Common::Error(Messages::EndOfFile);
                return buffer;
            }
            std::unique_ptr<InputStream> Source;
            bool IsCut;
        };
        auto stream = std::make_unique<Stream>();
        stream->Source = CreateInputStreamOverBuffer(ToBuffer(blob_.data(), blob_.size()));
        stream->IsCut = is_cut_;
        return CreateRandomAccessInputStreamStub(std::move(stream));
    }

private:
    const std::string blob_;
    const bool is_cut_;
};

struct Coding {
    // No value means no compression. That differs from level 0, which still wraps the writer.
    std::optional<uint32_t> Level;
    bool Encrypts = false;

    std::shared_ptr<ItemWriter> Wrap(std::shared_ptr<ItemWriter> writer) const {
        // The compressing writer goes outermost, so data is compressed first and encrypted after.
        // The other way round the compressor would get ciphertext, in which there is next to
        // nothing to gain.
        if (Encrypts) writer = CreateEncryptingItemWriter(writer, kKey);
        if (Level) writer = CreateAdaptiveCompressingItemWriter(writer, *Level);
        return writer;
    }
    std::shared_ptr<DataReader> Wrap(std::shared_ptr<DataReader> reader) const {
        // Mirrors the writers: the decrypting reader sits next to the stored bytes, and the
        // decompressing one reads from it.
        if (Encrypts) reader = CreateDecryptingDataReader(reader, kKey);
        if (Level) reader = CreateDecompressingDataReader(reader);
        return reader;
    }
};

// Writes the data in every way that there is, and gives the blobs as they are stored.
std::vector<std::string> Store(const Coding& coding, const std::string& data) {
    std::vector<TreeItem> items;
    const auto writer = coding.Wrap(std::make_shared<TreeItemWriter>(items));
    const auto buffer = std::shared_ptr(ToBuffer(data.data(), data.size()));
    // The same buffer is written twice, here and with the added child. The check after the writer
    // is closed makes sure that no coding step changed it in place.
    writer->WriteBlob({{.Tag = 1}, buffer});
    writer->AddChild({0, {}, {}, BlobData{{.Tag = 2}, buffer}});
    // These two children take the data as a stream, which makes four blobs in all with the two
    // above.
    for (const auto& child : {writer->CreateChild(0, {}), writer->CreateReferencedChild(0, {})}) {
        const auto stream = child->CreateBlob({.Tag = 3});
        // Pieces of 100,000 bytes, so 9 MiB come in 95 writes, the last of 37,184 bytes. Empty
        // data makes no write at all, but the closed stream still has to leave a blob.
        for (size_t i = 0; i < data.size(); i += 100'000)
            stream->Write(ToBuffer(&data[i], std::min<size_t>(100'000, data.size() - i)));
        stream->Close();
        child->Close();
    }
    writer->Close();
    EXPECT_EQ(ToText(*buffer), data);

    // The item's own blob comes first, then those of the children. Tests that need just one take
    // index 0.
    std::vector<std::string> blobs{ToText(*items[0].Blobs.at(0).Data)};
    for (const TreeItem& child : items[0].Children)
        blobs.push_back(ToText(*child.Blobs.at(0).Data));
    return blobs;
}

TEST(BlobCoding, GivesBackWhatWasWritten) {
    const std::string contents[] = {"", "a", MakeText(70'000), MakeText(9 << 20),
                                    MakeNoise(5 << 20)};
    for (const Coding& coding : {Coding{2}, {0}, {4}, {{}, true}, {2, true}})
        for (const std::string& data : contents)
            for (const std::string& blob : Store(coding, data)) {
                SCOPED_TRACE(testing::Message()
                             << data.size() << " bytes, level " << coding.Level.value_or(99));
                // Holds for empty data and for noise too, since each coding adds something of its
                // own.
                EXPECT_NE(blob, data);
                const auto item = coding.Wrap(std::make_shared<ShortReadingItem>(blob));
                // Comparing inside EXPECT_TRUE keeps a failure from printing megabytes.
                EXPECT_TRUE(ReadAll(*item->ReadBlob(1), 30'000) == data);

                std::vector<TreeItem> items{
                    {.Blobs = {{{.Tag = 1}, ToBuffer(&blob[0], blob.size())}}}};
                const auto tree = std::make_shared<ItemTree>(std::move(items[0]));
                // The second way to read goes through a real tree and asks for 16 MiB at once,
                // more than the longest content has.
                const auto stream = coding.Wrap(tree->OpenRoot())->ReadBlob(1);
                EXPECT_TRUE(ReadAll(*stream, 16 << 20) == data);
                // The position counts decoded bytes, not stored ones.
                EXPECT_EQ(stream->GetPosition(), data.size());
            }
}

TEST(BlobCoding, SparesTheEncoderWhatIsCompressedAlready) {
    const auto is_lz4 = [](const std::string& blob) {
        return IsLz4Frame({reinterpret_cast<const uint8_t*>(blob.data()), blob.size()});
    };
    // Noise doesn't shrink, so it ends up in an LZ4 frame, which may add less than 100 bytes to
    // the 200,000.
    for (const std::string& blob : Store({2}, MakeNoise(200'000))) {
        EXPECT_TRUE(is_lz4(blob));
        EXPECT_LT(blob.size(), 200'100u);
    }
    // Text is worth the effort: another format, and less than half the size.
    for (const std::string& blob : Store({2}, MakeText(200'000))) {
        EXPECT_FALSE(is_lz4(blob));
        EXPECT_LT(blob.size(), 100'000u);
    }
}

TEST(BlobCoding, LeavesOutWhatIsAbandoned) {
    for (const Coding& coding : {Coding{2}, {4}, {{}, true}, {2, true}}) {
        std::vector<TreeItem> items;
        const auto writer = coding.Wrap(std::make_shared<TreeItemWriter>(items));
        // The stream is a temporary that dies at the end of the statement without a Close, and
        // that abandons the blob.
        writer->CreateBlob({.Tag = 1})->Write(ToBuffer("abc", 3));
        // Closed without a write, this blob is empty but complete, so it is kept.
        writer->CreateBlob({.Tag = 2})->Close();
        writer->Close();
        ASSERT_EQ(items[0].Blobs.size(), 1u);
        EXPECT_EQ(items[0].Blobs[0].Tag.Tag, 2);
    }
}

TEST(BlobCoding, ReportsDamage) {
    for (const Coding& coding : {Coding{2}, {{}, true}, {2, true}})
        for (const std::string& data : {MakeText(300'000), MakeNoise(300'000)}) {
            const std::string blob = Store(coding, data)[0];
            // Nothing at all, a cut within the first bytes, half, and one byte too few. The item
            // ends without an error here, so the decoder itself has to notice that something is
            // missing, up to the last byte.
            for (const size_t size : {size_t{0}, size_t{3}, blob.size() / 2, blob.size() - 1}) {
                const auto item =
                    coding.Wrap(std::make_shared<ShortReadingItem>(blob.substr(0, size)));
                EXPECT_TRUE(ThrownError([&] { ReadAll(*item->ReadBlob(1), 1 << 20); })) << size;
            }
        }

    // Zeros look as if they were the end of an encrypted blob.
    const Coding encrypted{{}, true};
    const std::string blob = Store(encrypted, std::string(300'000, '\0'))[0];
    // The item is told that it was cut, so it throws once the 1600 bytes are used up, and the
    // decrypting reader has to let that error through.
    const auto item =
        encrypted.Wrap(std::make_shared<ShortReadingItem>(blob.substr(0, 1600), true));
    EXPECT_TRUE(ThrownError([&] { ReadAll(*item->ReadBlob(1), 1 << 20); }));

    std::vector<TreeItem> items;
    // An unusable key is accepted here and refused when the first blob is created.
    const auto writer =
        CreateEncryptingItemWriter(std::make_shared<TreeItemWriter>(items), {0, 'a'});
    EXPECT_EQ(ThrownError([&] { writer->CreateBlob({}); }).GetCode(), kInvalidStreamData);
}

}  // namespace
}  // namespace VizOdiziv
