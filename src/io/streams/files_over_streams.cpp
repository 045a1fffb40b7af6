/*
 * Adapts streams and a vector to the file interface, where a failed transfer is kept as the file's
 * error instead of being thrown. Each read or write first sets its count to zero and does nothing
 * while an error is set, so one failure stops what follows. The count is filled in only after the
 * bytes have been passed on.
 */
#include "io/streams/files_over_streams.h"

#include <algorithm>

#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

using Common::Error;

class OFileOverOutputStream final : public Common::o_file {
public:
    explicit OFileOverOutputStream(PointerVariant<OutputStream> stream)
        : stream_(std::move(stream)) {}

    void Write(const void* data, size_t size, size_t& written) override {
        written = 0;
        if (HasError() || size == 0) return;
        try {
            // A stream that throws leaves the count at zero, so a write reports either the full
            // size or nothing.
            stream_->Write(ToBuffer(data, size));
            written = size;
        } catch (const Error& error) {
            SetError(Error(Messages::CannotWriteFile).AddReason(error));
        }
    }

private:
    const PointerVariant<OutputStream> stream_;
};

class IFileOverInputStream final : public Common::i_file {
public:
    explicit IFileOverInputStream(PointerVariant<InputStream> stream)
        : stream_(std::move(stream)) {}

    void Read(void* data, size_t size, size_t& count) override {
        count = 0;
        if (HasError() || size == 0) return;
        try {
            const auto buffer = stream_->Read(size);
            const uint64_t received = buffer->GetDataSize();
            // What a peer sent may be longer than asked.
            if (received > size) throw Error(Messages::CannotReadFile);
            // Has to follow the length check, as `data` has room for `size` bytes only.
            std::copy_n(buffer->GetData(), received, static_cast<uint8_t*>(data));
            count = received;
        } catch (const Error& error) {
            // To files that is the end of a whole one. Streams throw it where data is missing.
            const bool is_cut = error.GetCode() == Messages::EndOfFile.code;
            // Only EndOfFile is wrapped; other errors are kept as they came.
            SetError(is_cut ? Error(Messages::CannotReadFile).AddReason(error) : error);
        }
    }

private:
    const PointerVariant<InputStream> stream_;
};

}  // namespace

void OFileOverBlob::Write(const void* data, size_t size, size_t& written) {
    written = 0;
    if (HasError() || size == 0) return;
    // This goes to the caller and is not kept as the file's error. A null pointer with size zero
    // has already returned above.
    Common::CheckExpression(data != nullptr, "buffer");
    const auto* const bytes = static_cast<const uint8_t*>(data);
    try {
        // If memory runs out here, the vector stays as it was: earlier bytes are kept and
        // `written` remains zero.
        blob_.insert(blob_.end(), bytes, bytes + size);
        written = size;
    } catch (const std::exception&) {  // no memory for so many
        SetError(Error(Messages::DiskFull));
    }
}

std::unique_ptr<Common::o_file> CreateOFileOverOutputStream(PointerVariant<OutputStream> stream) {
    return std::make_unique<OFileOverOutputStream>(std::move(stream));
}

std::unique_ptr<Common::i_file> CreateIFileOverInputStream(PointerVariant<InputStream> stream) {
    return std::make_unique<IFileOverInputStream>(std::move(stream));
}

}  // namespace VizOdiziv
