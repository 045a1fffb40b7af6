#include "io/files/copy_file.h"

#include "core/common/exception.h"
#include "core/file/checked_operations.h"

namespace VizOdiziv {
namespace {

class SharedStreamBufferProvider final : public StreamBufferProvider {
public:
    void Generate(std::shared_ptr<std::vector<uint8_t>>& buffer) override {
        if (!buffer_) buffer_ = std::make_shared<std::vector<uint8_t>>(1 << 20);
        buffer = buffer_;
    }

private:
    std::shared_ptr<std::vector<uint8_t>> buffer_;
};

}  // namespace

std::shared_ptr<StreamBufferProvider> CreateSharedStreamBufferProvider() {
    return std::make_shared<SharedStreamBufferProvider>();
}

CopyResult CopyStream(Common::i_file& source, Common::o_file& destination,
                      const CopyOptions& options) {
    Common::CheckExpression(options.Progress && options.BufferProvider,
                            "options.Progress && options.BufferProvider");
    std::shared_ptr<std::vector<uint8_t>> buffer;
    options.BufferProvider->Generate(buffer);
    Common::CheckExpression(buffer && !buffer->empty(), "bufferPtr && !bufferPtr->empty()");

    uint64_t copied = 0;
    Common::Error error;
    while (true) {
        size_t count;
        if (!Common::CheckedReadSome(source, buffer->data(), buffer->size(), count, error))
            return {copied, CS_READ_FAILED, error};
        error = {};  // a file may report its end by an error
        if (count == 0) break;
        if (!Common::CheckedWrite(destination, buffer->data(), count, error))
            return {copied, CS_WRITE_FAILED, error};
        copied += count;
        options.Progress->IncreaseCurrent(static_cast<double>(count));
    }
    if (options.FlushOutput && !Common::CheckedFlush(destination, error))
        return {copied, CS_WRITE_FAILED, error};
    return {copied, CS_COMPLETED, {}};
}

}  // namespace VizOdiziv
