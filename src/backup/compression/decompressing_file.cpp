#include "backup/compression/decompressing_file.h"

#include <libdeflate.h>
#include <lz4frame.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <span>
#include <vector>

#include "backup/error_codes.h"
#include "core/file/file_checks.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::i_file;

constexpr uint32_t kLz4Magic = 0x184D2204;
constexpr size_t kBufferSize = 0x10000;

// What the readers have in common: one decodes piece by piece, and this hands out the pieces.
class DecompressingFile : public Detail::DelegateBase<i_file> {
public:
    // `start` are the bytes already taken from the source.
    DecompressingFile(std::shared_ptr<i_file> source, std::span<const uint8_t> start)
        : DelegateBase(std::move(source)) {
        std::copy(start.begin(), start.end(), input_buffer_.begin());
        input_ = std::span(input_buffer_).first(start.size());
    }

    void Read(void* buffer, size_t size, size_t& count) final {
        count = 0;
        if (size == 0 || HasError()) return;
        // One piece is always decoded ahead, so the last byte is known to be the last.
        while (true) {
            uint8_t* const next = buffer ? static_cast<uint8_t*>(buffer) + count : nullptr;
            const size_t left = size - count;
            if (output_.empty() && !is_at_end_ && !error_)
                Decode(!next || left < kBufferSize ? std::span(output_buffer_)
                                                   : std::span(next, kBufferSize));
            if (output_.empty() || left == 0) break;
            const size_t taken = std::min(left, output_.size());
            if (next && output_.data() != next) std::memcpy(next, output_.data(), taken);
            output_ = output_.subspan(taken);
            count += taken;
        }
        if (output_.empty() && (count == 0 || is_at_end_)) SetError(error_);
    }

protected:
    // Decodes the next piece into `room` and makes it the output, unless an error or the end comes
    // first.
    virtual void Decode(std::span<uint8_t> room) = 0;

    // Reads more input, once the last is used up. A source that ends where it must not is damaged.
    bool Refill(bool may_end = false) {
        size_t count = 0;
        GetDelegatee().Read(input_buffer_.data(), input_buffer_.size(), count);
        input_ = std::span(input_buffer_).first(count);
        if (count != 0) return true;  // an error that came with the bytes is there next time, too

        const Error error = GetDelegatee().TakeError();
        if (error && error.GetCode() != Messages::EndOfFile.code)
            error_ = error;
        else if (!may_end)
            error_ = Error(kCannotDecompress).AddReason(Error(Messages::EndOfFile));
        return false;
    }

    std::span<const uint8_t> input_;
    std::span<const uint8_t> output_;
    // What follows the output, once it is known.
    bool is_at_end_ = false;
    Error error_;

private:
    std::vector<uint8_t> input_buffer_ = std::vector<uint8_t>(kBufferSize);
    std::vector<uint8_t> output_buffer_ = std::vector<uint8_t>(kBufferSize);
};

class DecompressingIStream final : public DecompressingFile {
public:
    DecompressingIStream(std::shared_ptr<i_file> source, std::span<const uint8_t> start,
                         DeflateFormat format, bool verifies_checksum)
        : DecompressingFile(std::move(source), start), verifies_checksum_(verifies_checksum) {
        if (inflateInit2(&stream_, GetZlibWindowSize(format)) != Z_OK)
            SetError(Error(kCannotStartStream));
    }
    ~DecompressingIStream() override { inflateEnd(&stream_); }

private:
    void Decode(std::span<uint8_t> room) override {
        do {
            stream_.next_in = const_cast<Bytef*>(input_.data());
            stream_.avail_in = input_.size();
            stream_.next_out = room.data();
            stream_.avail_out = room.size();
            const int result = inflate(&stream_, Z_NO_FLUSH);
            input_ = input_.last(stream_.avail_in);
            output_ = room.first(room.size() - stream_.avail_out);
            checksum_ = libdeflate_crc32(checksum_, output_.data(), output_.size());

            if (result == Z_STREAM_END) {
                is_at_end_ = true;
                if (verifies_checksum_) VerifyCheckSum();
            } else if (result != Z_OK && result != Z_BUF_ERROR) {
                error_ = Error(kCannotDecompress);
            }
        } while (output_.empty() && !is_at_end_ && !error_ && Refill());
    }

    // Zeros in place of a lost sector end the data early, and say that it has no checksum. But they
    // leave bytes over.
    void VerifyCheckSum() {
        uint32_t has_checksum = 0, checksum = 0;
        if (!ReadNumber(has_checksum)) return;
        if (has_checksum ? ReadNumber(checksum) && checksum != checksum_
                         : !input_.empty() || Refill(true))
            error_ = Error(kInvalidStreamData);
    }

    bool ReadNumber(uint32_t& number) {
        for (int i = 0; i < 4; ++i) {
            if (input_.empty() && !Refill()) return false;
            number |= uint32_t{input_.front()} << 8 * i;
            input_ = input_.subspan(1);
        }
        return true;
    }

    const bool verifies_checksum_;
    uint32_t checksum_ = 0;
    z_stream stream_{};
};

class LZ4DecompressingIFile final : public DecompressingFile {
public:
    LZ4DecompressingIFile(std::shared_ptr<i_file> source, std::span<const uint8_t> start)
        : DecompressingFile(std::move(source), start) {
        if (LZ4F_isError(LZ4F_createDecompressionContext(&context_, LZ4F_VERSION)))
            throw std::bad_alloc();
    }
    ~LZ4DecompressingIFile() override { LZ4F_freeDecompressionContext(context_); }

private:
    void Decode(std::span<uint8_t> room) override {
        do {
            size_t consumed = std::min(input_.size(), next_size_);
            size_t produced = room.size();
            const size_t expected = LZ4F_decompress(context_, room.data(), &produced, input_.data(),
                                                    &consumed, nullptr);
            if (LZ4F_isError(expected)) return SetDamaged(expected);
            output_ = room.first(produced);
            input_ = input_.subspan(consumed);
            if (consumed != 0) is_in_frame_ = expected != 0;
            // What is expected ends with the header of the next block. That one goes alone, or its
            // damage would cost the block before it.
            next_size_ = expected > kHeaderSize ? expected - kHeaderSize : kHeaderSize;
        } while (output_.empty() && (!input_.empty() || Refill(!is_in_frame_)));
        is_at_end_ = output_.empty() && !error_;
    }

    void SetDamaged(size_t result) {
        error_ = Error(kCannotDecompress);
        is_at_end_ = !std::strcmp(LZ4F_getErrorName(result), "ERROR_contentChecksum_invalid");
    }

    static constexpr size_t kHeaderSize = 4;

    LZ4F_dctx* context_ = nullptr;
    size_t next_size_ = kHeaderSize;
    bool is_in_frame_ = true;
};

}  // namespace

int GetZlibWindowSize(DeflateFormat format) {
    switch (format) {
        case DeflateFormat::Raw:
            return -MAX_WBITS;
        case DeflateFormat::Zlib:
            return MAX_WBITS;
        case DeflateFormat::Gzip:
            return MAX_WBITS + 16;
    }
    throw Error(kInvalidStreamData);
}

bool IsLz4Frame(std::span<const uint8_t> stream) {
    return stream.size() >= sizeof kLz4Magic &&
           std::memcmp(stream.data(), &kLz4Magic, sizeof kLz4Magic) == 0;
}

std::shared_ptr<i_file> CreateDecompressingIFile(std::shared_ptr<i_file> source,
                                                 DeflateFormat format, bool verifies_checksum) {
    Common::EnsureFileObjectNotNull(source.get());
    uint8_t start[sizeof kLz4Magic];
    size_t size = 0;
    for (size_t count = 1; count != 0 && size < sizeof start; size += count)
        source->Read(start + size, sizeof start - size, count);

    if (IsLz4Frame({start, size}))
        return std::make_shared<LZ4DecompressingIFile>(std::move(source), std::span(start));
    return std::make_shared<DecompressingIStream>(std::move(source), std::span(start, size), format,
                                                  verifies_checksum);
}

}  // namespace VizOdiziv
