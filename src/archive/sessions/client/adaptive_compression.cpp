/*
 * Compresses blobs with a method chosen by their content, and decompresses them again. Writing
 * samples the data and takes LZ4 for what hardly shrinks and Deflate for the rest, either for a
 * whole buffer or, in a stream, once by its first piece. Reading isn't told the method: it tries
 * to decompress the first read as a whole and falls back to a stream over the same bytes.
 */
#include "archive/sessions/client/adaptive_compression.h"

#include <lz4.h>

#include "archive/sessions/client/blob_coding.h"
#include "backup/compression/compressed_buffer.h"
#include "backup/compression/decompressing_file.h"
#include "backup/error_codes.h"
#include "io/streams/files_over_streams.h"
#include "io/streams/input_streams.h"
#include "io/streams/output_streams.h"

namespace VizOdiziv {
namespace {

using Bytes = std::span<const uint8_t>;

Bytes GetBytes(Buffer& buffer) { return {buffer.GetData(), buffer.GetDataSize()}; }

// ---- Writing

constexpr size_t kSmallBlob = 64 << 10;  // isn't worth a look
constexpr size_t kSamples = 8;
constexpr int kSampleSize = 4096;

// Much of what is backed up is compressed already, and would take the encoder as long as the rest.
// A few samples tell.
bool LooksCompressed(Bytes data) {
    // Beyond this size the subtraction below can't wrap and the samples don't overlap.
    if (data.size() <= kSmallBlob) return false;
    // Sized for LZ4's worst case, so even a sample that grows fits and is counted in full.
    char packed[LZ4_COMPRESSBOUND(kSampleSize)];
    size_t size = 0;
    for (size_t i = 0; i < kSamples; ++i) {
        // Spreads the samples evenly, with the last one ending at the end of the data. For 70000
        // bytes the offsets are 0, 9414 and so on up to 65904, which is 70000 - 4096.
        const uint8_t* const sample = &data[i * (data.size() - kSampleSize) / (kSamples - 1)];
        size += LZ4_compress_default(reinterpret_cast<const char*>(sample), packed, kSampleSize,
                                     sizeof packed);
    }
    // The limit is 32768 * 95 / 100 = 31129 bytes: samples that save less than about a twentieth
    // count as compressed.
    return size >= kSamples * kSampleSize * 95 / 100;
}

CompressionMethod ChooseMethod(Bytes data, CompressionLevel level) {
    // Zlib's level 0 doesn't compress, so no samples are taken then and Deflate stays.
    const bool compresses = GetZlibCompressionLevel(level) != 0;
    return compresses && LooksCompressed(data) ? CompressionMethod::Lz4
                                               : CompressionMethod::Deflate;
}

// The first piece decides how all are compressed.
class AdaptiveOutputStream final : public OutputStream {
public:
    AdaptiveOutputStream(std::shared_ptr<OutputStream> stored, CompressionLevel level)
        : stored_(std::move(stored)), level_(level) {}

    ~AdaptiveOutputStream() override {
        // A compressing file that goes without an error completes its stream.
        if (file_) file_->SetError(Common::Error(kStreamIsFinished));
    }

    void Write(std::shared_ptr<Buffer> data) override {
        // An empty piece must not choose the method, as it says nothing about the data that
        // follows.
        if (data->GetDataSize() == 0) return;
        // Has to look at the data before the next line gives the buffer away.
        Begin(GetBytes(*data));
        compressing_->Write(std::move(data));
    }

    void Close() override {
        // If nothing was written, this still sets up the compressor, so that an empty blob is
        // closed through it as well. Empty data gets Deflate.
        Begin({});
        compressing_->Close();
    }

private:
    void Begin(Bytes data) {
        if (compressing_) return;
        file_ = CreateCompressingStream(CreateOFileOverOutputStream(stored_), level_, true, false,
                                        ChooseMethod(data, level_));
        compressing_ = CreateOutputStreamOverOFile(file_, stored_);
    }

    const std::shared_ptr<OutputStream> stored_;
    const CompressionLevel level_;
    // Kept beside the stream that writes to it, so that the destructor can put an error on it
    // before both are destroyed.
    std::shared_ptr<Common::o_file> file_;
    std::unique_ptr<OutputStream> compressing_;
};

class AdaptiveCompressor final : public BlobEncoder {
public:
    explicit AdaptiveCompressor(CompressionLevel level) : level_(level) {}

    std::shared_ptr<Buffer> Encode(Buffer& buffer) const override {
        const Bytes data = GetBytes(buffer);
        return CompressBuffer(data, level_, ChooseMethod(data, level_));
    }
    std::unique_ptr<OutputStream> Encode(std::shared_ptr<OutputStream> stored) const override {
        return std::make_unique<AdaptiveOutputStream>(std::move(stored), level_);
    }

private:
    const CompressionLevel level_;
};

// ---- Reading

// Gives the beginning of a stream, which was read already, and then the rest.
class ResumedStream final : public InputStream {
public:
    ResumedStream(std::shared_ptr<Buffer> beginning, std::shared_ptr<InputStream> rest)
        : beginning_(CreateInputStreamOverBuffer(std::move(beginning))), rest_(std::move(rest)) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override {
        auto buffer = beginning_->Read(size);
        // An empty buffer means that the beginning is used up. A read doesn't join the two parts,
        // so it may return less than was asked for at the seam.
        return buffer->GetDataSize() != 0 ? std::move(buffer) : rest_->Read(size);
    }

private:
    const std::unique_ptr<InputStream> beginning_;
    const std::shared_ptr<InputStream> rest_;
};

// Most blobs come with the first read and are decompressed at once. What isn't whole then, or is
// damaged, goes piece by piece.
class DecompressingStream final : public InputStream {
public:
    explicit DecompressingStream(std::shared_ptr<InputStream> stored)
        : stored_(std::move(stored)) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override {
        if (data_) return data_->Read(size);
        constexpr uint64_t kReadAtOnce = 4 << 20;
        std::shared_ptr<Buffer> beginning = stored_->Read(kReadAtOnce);
        auto whole = TryDecompressBuffer(GetBytes(*beginning));
        // The bytes already taken from stored_ are put in front of the rest, so the decompressor
        // sees the stream from its start. Damage is then reported by the reads that reach it.
        if (!whole) {
            data_ = CreateInputStreamOverIFile(CreateDecompressingIFile(CreateIFileOverInputStream(
                std::make_unique<ResumedStream>(std::move(beginning), stored_))));
        } else if (whole->GetDataSize() > size) {
            data_ = CreateInputStreamOverBuffer(std::move(whole));
        } else {
            // The whole blob is returned directly. The empty stream makes later reads report the
            // end instead of starting again on stored_.
            data_ = CreateInputStreamOverBuffer(CreateEmptyBuffer());
            return whole;
        }
        return data_->Read(size);
    }

private:
    const std::shared_ptr<InputStream> stored_;
    std::unique_ptr<InputStream> data_;  // null before the first read
};

}  // namespace

std::shared_ptr<ItemWriter> CreateAdaptiveCompressingItemWriter(std::shared_ptr<ItemWriter> writer,
                                                                uint32_t compression_level) {
    return CreateEncodingItemWriter(std::move(writer),
                                    std::make_shared<AdaptiveCompressor>(compression_level));
}

// Nothing is read from the stored stream until the first Read, so errors in the data appear there
// and not here.
std::unique_ptr<InputStream> DecorateInputStreamWithDecompression(
    std::shared_ptr<InputStream> stored) {
    return std::make_unique<DecompressingStream>(std::move(stored));
}

std::shared_ptr<DataReader> CreateDecompressingDataReader(std::shared_ptr<DataReader> reader) {
    return CreateDecodingDataReader(std::move(reader), DecorateInputStreamWithDecompression);
}

}  // namespace VizOdiziv
