/*
 * Compresses what is written to a file and passes the result to a target file, through zlib, the
 * fast deflate encoder or LZ4. The shared base decides when a stream begins and ends: it is open
 * from construction, writes go to Compress, Flush calls Finish, and a later write calls Begin if
 * reuse is allowed. The deflate writers end a stream with a trailer for the checksum, while an LZ4
 * frame carries its own.
 */
#include "backup/compression/compressing_stream.h"

#include <libdeflate.h>
#include <zlib.h>

#include <algorithm>
#include <deque>
#include <future>
#include <new>
#include <vector>

#include "backup/compression/compressibility.h"
#include "backup/compression/fast_zip.h"
#include "backup/compression/lz4_preferences.h"
#include "backup/error_codes.h"
#include "core/common/safe_assert.h"
#include "core/common/tracing.h"
#include "core/file/file_checks.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::o_file;

// The most that the fast encoder and LZ4 get at once. Their buffers take memory only as far as they
// are used.
constexpr size_t kPieceSize = 0x100000;

// What the writers have in common: the life of a stream, and what lies at its end.
class CompressingFile : public Detail::DelegateBase<o_file> {
public:
    CompressingFile(std::shared_ptr<o_file> target, bool has_checksum, bool may_be_reused)
        : DelegateBase(std::move(target)),
          has_checksum_(has_checksum),
          may_be_reused_(may_be_reused) {}

    void Write(const void* data, size_t size, size_t& written) final {
        written = 0;
        if (size == 0 || !CanBeUsed()) return;
        const auto* const bytes = static_cast<const uint8_t*>(data);
        // The constructors open the first stream, so only a write after a Flush or a failure gets
        // in here. The checksum restarts because each stream has its own.
        if (std::exchange(is_finished_, true)) {  // which it stays when something throws
            checksum_ = 0;
            Begin();
        }
        if (has_checksum_) checksum_ = libdeflate_crc32(checksum_, bytes, size);
        if (IsOk()) Compress(bytes, size);
        // After an error the stream counts as finished, so neither Flush nor the destructor puts a
        // valid ending behind broken data.
        is_finished_ = HasError();
        if (IsOk()) written = size;
    }

    void Flush() final {
        if (!CanBeUsed()) return;
        // The flag is set before Finish runs, so the destructor doesn't repeat a Finish that
        // threw. A stream without a single write is completed too, as a valid empty one.
        if (!std::exchange(is_finished_, true)) Finish();
        Forward([](o_file& target) { target.Flush(); });
    }

    void IOCTL(Common::IoctlRequest& request) final {
        if (CanBeUsed()) DelegateBase::IOCTL(request);
    }

protected:
    virtual void Begin() = 0;  // another stream, behind a finished one
    virtual void Compress(const uint8_t* data, size_t size) = 0;
    virtual void Finish() = 0;

    // For the destructors.
    void FlushUnlessFinished() {
        // Has to run in the destructor of the derived class, before that frees its encoder: Flush
        // needs the derived Finish, which the base can no longer reach in its own destructor.
        if (!is_finished_) Common::TraceExceptionOf([&] { Flush(); });
    }

    void WriteToTarget(const void* data, size_t size) {
        if (size != 0) Forward([&](o_file& target) { Common::Write(target, data, size); });
    }

    // Ends a deflate stream.
    void WriteTrailer() {
        // The reader takes both numbers with the lowest byte first. With a checksum 8 bytes go
        // out, a 1 and then the CRC-32 of the uncompressed data; without one, just 4 zero bytes.
        const uint32_t trailer[] = {has_checksum_, checksum_};
        WriteToTarget(trailer, has_checksum_ ? sizeof trailer : sizeof trailer[0]);
    }

private:
    bool CanBeUsed() {
        // In a finished stream that may not be reused, even a second Flush or an IOCTL ends in
        // this error.
        if (IsOk() && is_finished_ && !may_be_reused_) SetError(Error(kStreamIsFinished));
        return IsOk();
    }

    const bool has_checksum_;
    const bool may_be_reused_;
    bool is_finished_ = false;
    uint32_t checksum_ = 0;
};

class CompressingStream final : public CompressingFile {
public:
    CompressingStream(std::shared_ptr<o_file> target, CompressionLevel level, bool has_checksum,
                      bool may_be_reused)
        : CompressingFile(std::move(target), has_checksum, may_be_reused) {
        if (deflateInit2(&stream_, GetZlibCompressionLevel(level), Z_DEFLATED, -MAX_WBITS,
                         MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY) != Z_OK)
            SetError(Error(kCannotStartStream));
    }
    ~CompressingStream() override {
        FlushUnlessFinished();
        deflateEnd(&stream_);
    }

private:
    void Begin() override {
        if (deflateReset(&stream_) != Z_OK) SetError(Error(kCannotStartStream));
    }

    void Compress(const uint8_t* data, size_t size) override {
        while (size != 0 && IsOk()) {
            // avail_in is a uInt, which may be narrower than size_t. With 32 bits, a write of 5
            // GiB goes as 4294967295 bytes and then 1073741825.
            const uInt count = std::min<size_t>(size, ~uInt{0});
            Deflate(data, count, Z_NO_FLUSH);
            data += count;
            size -= count;
        }
    }

    void Finish() override {
        Deflate(nullptr, 0, Z_FINISH);
        WriteTrailer();
    }

    void Deflate(const uint8_t* data, uInt size, int mode) {
        stream_.next_in = const_cast<Bytef*>(data);
        stream_.avail_in = size;
        do {
            stream_.next_out = output_.data();
            stream_.avail_out = output_.size();
            // Z_BUF_ERROR is no failure here. When the output has exactly filled the buffer, one
            // more call may find nothing to do; it leaves all 65536 bytes free, and that ends the
            // loop.
            if (deflate(&stream_, mode) == Z_STREAM_ERROR) return SetError(Error(kCannotCompress));
            WriteToTarget(output_.data(), output_.size() - stream_.avail_out);
        } while (stream_.avail_out == 0 && IsOk());
    }

    z_stream stream_{};
    std::vector<uint8_t> output_ = std::vector<uint8_t>(0x10000);
};

// Compresses piece by piece. A stream that fits into one is a single deflate block.
//
// The pieces don't depend on each other. So those of a long stream, which one thread alone writes,
// are compressed on several; the target gets them in their order.
class FastZipCompressingStream final : public CompressingFile {
public:
    FastZipCompressingStream(std::shared_ptr<o_file> target, bool has_checksum, bool may_be_reused)
        : CompressingFile(std::move(target), has_checksum, may_be_reused) {}
    ~FastZipCompressingStream() override { FlushUnlessFinished(); }

private:
    struct Output {
        std::unique_ptr<uint8_t[]> data;
        size_t size;
    };

    void Begin() override {  // what a failed write left goes
        // Finish leaves the last piece in place, so without this the next stream would start with
        // old bytes.
        piece_.clear();
        pending_.clear();
    }

    void Compress(const uint8_t* data, size_t size) override {
        while (size != 0 && IsOk()) {
            // A full piece is sent off only when more bytes follow, so Finish still has the last
            // one and can mark it as the end. Exactly 1 MiB stays one piece; a byte more makes
            // two.
            if (piece_.size() == kPieceSize) {
                pending_.push_back(std::async(CompressPiece, std::move(piece_), false));
                piece_.clear();
                WritePending(kPiecesAtOnce);
            }
            piece_.reserve(kPieceSize);
            const size_t count = std::min(size, kPieceSize - piece_.size());
            piece_.insert(piece_.end(), data, data + count);
            data += count;
            size -= count;
        }
    }

    void Finish() override {
        // Compressed on this thread before waiting for the pending pieces, so that they can run
        // meanwhile, but written after them.
        const Output last = CompressPiece(piece_, true);
        WritePending(0);
        WriteToTarget(last.data.get(), last.size);
        WriteTrailer();
    }

    // The encoder gains by repetitions alone. Long streams are often images or archives, parts of
    // which have none.
    static bool IsWorthEncoding(const std::vector<uint8_t>& piece) {
        const size_t wanted = piece.size() / 20;
        return piece.size() < kPieceSize ||
               resizer::EstimateCompressibility(piece.data(), piece.size(), wanted) >= wanted;
    }

    // Uses nothing of the object, so several can run at once without a lock. Both encoders end a
    // piece that isn't the last on a whole byte, so the outputs can simply follow each other. A
    // full piece gets room for 1048576 + 17 * 5 + 4 = 1048665 bytes.
    static Output CompressPiece(const std::vector<uint8_t>& piece, bool is_last) {
        Output output{std::make_unique_for_overwrite<uint8_t[]>(FastZipBound(piece.size())), 0};
        const auto encode = IsWorthEncoding(piece) ? FastZipCompress : StoreDeflate;
        output.size = encode(piece.data(), piece.size(), output.data.get(), is_last);
        return output;
    }

    // Leaves so many that are still being compressed.
    void WritePending(size_t left) {
        // Waiting for the oldest piece keeps the order and bounds the memory. In a long stream,
        // sending off the fifth piece waits for the first.
        for (; pending_.size() > left; pending_.pop_front()) {
            const Output output = pending_.front().get();
            WriteToTarget(output.data.get(), output.size);
        }
    }

    static constexpr size_t kPiecesAtOnce = 4;

    std::vector<uint8_t> piece_;
    std::deque<std::future<Output>> pending_;
};

class LZ4CompressingStream final : public CompressingFile {
public:
    // The base is told that there is no checksum, as the wish goes into the preferences instead.
    // So no CRC-32 is computed, and Finish writes no trailer.
    LZ4CompressingStream(std::shared_ptr<o_file> target, bool has_checksum, bool may_be_reused)
        : CompressingFile(std::move(target), false, may_be_reused),
          preferences_(MakeLz4Preferences(has_checksum)) {
        // Enough for one update with kPieceSize bytes, including what LZ4 held back earlier.
        // Compress must not pass more at once.
        capacity_ = LZ4F_compressBound(kPieceSize, &preferences_);
        output_ = std::make_unique_for_overwrite<uint8_t[]>(capacity_);
        if (LZ4F_isError(LZ4F_createCompressionContext(&context_, LZ4F_VERSION)))
            throw std::bad_alloc();
        // The base calls Begin only for later streams, so the header of the first frame is written
        // here, once context and buffer exist.
        Begin();
    }
    ~LZ4CompressingStream() override {
        FlushUnlessFinished();
        LZ4F_freeCompressionContext(context_);
    }

private:
    void Begin() override {
        WriteOutput(LZ4F_compressBegin(context_, output_.get(), capacity_, &preferences_));
    }

    void Compress(const uint8_t* data, size_t size) override {
        while (size != 0 && IsOk()) {
            const size_t count = std::min(size, kPieceSize);
            WriteOutput(
                LZ4F_compressUpdate(context_, output_.get(), capacity_, data, count, nullptr));
            data += count;
            size -= count;
        }
    }

    void Finish() override {
        WriteOutput(LZ4F_compressEnd(context_, output_.get(), capacity_, nullptr));
    }

    void WriteOutput(size_t size) {
        if (LZ4F_isError(size)) return SetError(Error(kCannotCompress));
        WriteToTarget(output_.get(), size);
    }

    const LZ4F_preferences_t preferences_;
    LZ4F_cctx* context_ = nullptr;
    size_t capacity_;
    std::unique_ptr<uint8_t[]> output_;
};

}  // namespace

int GetZlibCompressionLevel(CompressionLevel level) {
    // Level 1 stores just as 0 does, 10 gives zlib's 9, and 11 and 12 give its fastest, 1.
    constexpr int kLevels[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 1};
    SAFE_ASSERT(level < std::size(kLevels));
    return level < std::size(kLevels) ? kLevels[level] : 1;
}

bool UsesFastZip(CompressionLevel level) { return level == 2 || level == 3 || level == 12; }

std::shared_ptr<o_file> CreateCompressingStream(std::shared_ptr<o_file> target,
                                                CompressionLevel level, bool has_checksum,
                                                bool may_be_reused, CompressionMethod method) {
    Common::EnsureFileObjectNotNull(target.get());
    // LZ4 ignores the level. For deflate, levels 2, 3 and 12 take the fast encoder and the others
    // zlib.
    if (method == CompressionMethod::Lz4)
        return std::make_shared<LZ4CompressingStream>(std::move(target), has_checksum,
                                                      may_be_reused);
    if (UsesFastZip(level))
        return std::make_shared<FastZipCompressingStream>(std::move(target), has_checksum,
                                                          may_be_reused);
    return std::make_shared<CompressingStream>(std::move(target), level, has_checksum,
                                               may_be_reused);
}

}  // namespace VizOdiziv
