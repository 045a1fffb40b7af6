// The fast deflate encoder against libdeflate at its level 1, and the LZ4 streams against LZ4F on
// one large buffer: on the headers below /usr/include, and on this program's own file.

#include <libdeflate.h>
#include <lz4frame.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "backup/compression/compressing_stream.h"
#include "backup/compression/decompressing_file.h"
#include "backup/compression/fast_zip.h"
#include "core/file/checked_operations.h"
#include "core/file/memory_file.h"
#include "side_by_side.h"

namespace {

using Bytes = std::vector<uint8_t>;

// A threshold, not an exact size: both readers append whole files until they have at least this
// much.
constexpr size_t kSize = 16 << 20;

// A file that cannot be opened adds nothing, since its stream is at the end from the start.
void Append(Bytes& bytes, const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    bytes.insert(bytes.end(), std::istreambuf_iterator<char>(stream), {});
}

Bytes ReadHeaders() {
    Bytes bytes;
    for (const auto& entry : std::filesystem::recursive_directory_iterator("/usr/include")) {
        if (entry.is_regular_file()) Append(bytes, entry.path());
        // Looked at after every entry, so the walk ends early. With fewer headers installed the
        // data is simply smaller.
        if (bytes.size() >= kSize) break;
    }
    return bytes;
}

Bytes ReadProgram() {
    Bytes bytes;
    while (bytes.size() < kSize) Append(bytes, "/proc/self/exe");
    // Holds whole copies in a row: a program of 3 MiB is appended six times and gives 18 MiB. The
    // copies do not make compression easier if the program is larger than the windows, 32 KB in
    // deflate and 64 KB in LZ4.
    return bytes;
}

// Here a ratio above 1 means that our output is the smaller one.
void PrintSizes(const char* what, size_t ours, size_t theirs) {
    std::printf("| %-34s | %9zu KB | %9zu KB | %5.2f |\n", what, ours >> 10, theirs >> 10,
                double(theirs) / ours);
}

void CompareDeflate(const Bytes& data) {
    const std::unique_ptr<libdeflate_compressor, void (*)(libdeflate_compressor*)> compressor(
        libdeflate_alloc_compressor(1), libdeflate_free_compressor);
    // Both buffers are sized for the worst case and filled with zeros before the clock starts, so
    // neither side pays for allocating or first touching its output. libdeflate would return 0 if
    // the result did not fit.
    Bytes ours(VizOdiziv::FastZipBound(data.size()));
    Bytes theirs(libdeflate_deflate_compress_bound(compressor.get(), data.size()));
    size_t our_size = 0, their_size = 0;
    Bench::Compare(
        "deflate",
        [&] {
            return Bench::Time([&] {
                our_size = VizOdiziv::FastZipCompress(data.data(), data.size(), ours.data());
            });
        },
        [&] {
            return Bench::Time([&] {
                their_size = libdeflate_deflate_compress(compressor.get(), data.data(), data.size(),
                                                         theirs.data(), theirs.size());
            });
        });
    PrintSizes("deflate: size", our_size, their_size);
}

// Takes what is written into memory that is there already, as LZ4F does.
class BufferFile final : public Common::o_file {
public:
    explicit BufferFile(Bytes& bytes) : bytes_(bytes) {}

    void Write(const void* data, size_t size, size_t& written) override {
        // Near the end it takes what fits and reports the smaller count: with 10 bytes left, a
        // write of 15 gives 10. Nothing is ever written past the buffer.
        written = std::min(size, bytes_.size() - size_);
        std::memcpy(bytes_.data() + size_, data, written);
        size_ += written;
    }
    size_t GetSize() const { return size_; }

private:
    // Only a reference, so the vector must outlive the file and keep its size.
    Bytes& bytes_;
    size_t size_ = 0;
};

void CompareLz4(const Bytes& data) {
    LZ4F_preferences_t preferences{};
    // The rival's frame gets 64 KB blocks and a checksum of the content; the fields left at zero
    // mean the defaults of LZ4F.
    preferences.frameInfo.blockSizeID = LZ4F_max64KB;
    preferences.frameInfo.contentChecksumFlag = LZ4F_contentChecksumEnabled;
    Bytes ours(LZ4F_compressFrameBound(data.size(), &preferences)), theirs(ours.size());
    size_t our_size = 0, their_size = 0;
    Bench::Compare(
        "LZ4",
        [&] {
            return Bench::Time([&] {
                // A new file for each run, because its position only moves forward and a second
                // run would find the buffer partly used.
                const auto file = std::make_shared<BufferFile>(ours);
                const auto stream = VizOdiziv::CreateCompressingStream(
                    file, 1, true, false, VizOdiziv::CompressionMethod::Lz4);
                Common::CheckedWrite(*stream, data.data(), data.size());
                // The flush has to come before GetSize, which counts only what has reached the
                // file, not what the stream may still hold.
                Common::CheckedFlush(*stream);
                our_size = file->GetSize();
            });
        },
        [&] {
            return Bench::Time([&] {
                their_size = LZ4F_compressFrame(theirs.data(), theirs.size(), data.data(),
                                                data.size(), &preferences);
            });
        });
    PrintSizes("LZ4: size", our_size, their_size);

    Bytes back(data.size());
    // Both sides decode the frame that the rival wrote last, so they get the same input. This has
    // to follow the comparison above, which fills `theirs` and `their_size`.
    Bench::Compare(
        "LZ4: reading",
        [&] {
            return Bench::Time([&] {
                const auto file = VizOdiziv::CreateDecompressingIFile(
                    std::make_shared<Common::buf_ifile>(theirs.data(), their_size));
                Common::CheckedRead(*file, back.data(), back.size());
            });
        },
        [&] {
            return Bench::Time([&] {
                // Making and freeing the context is timed, as our side also builds its reader
                // within the time.
                LZ4F_dctx* context;
                LZ4F_createDecompressionContext(&context, LZ4F_VERSION);
                // Both go in as limits and come out as the bytes produced and consumed. The output
                // has room for all the data, so one call can decode the whole frame.
                size_t size = back.size(), read = their_size;
                LZ4F_decompress(context, back.data(), &size, theirs.data(), &read, nullptr);
                LZ4F_freeDecompressionContext(context);
            });
        });
}

}  // namespace

int main() {
    struct {
        const char* name;
        Bytes data;
    } const subjects[] = {{"16 MB of source text", ReadHeaders()},
                          {"16 MB of machine code", ReadProgram()}};
    for (const auto& subject : subjects) {
        Bench::PrintHead(subject.name, "theirs");
        CompareDeflate(subject.data);
        CompareLz4(subject.data);
    }
}
