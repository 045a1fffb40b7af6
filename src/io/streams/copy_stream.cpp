/*
 * Hands each block on to the output until a read gives no bytes.
 */
#include "io/streams/copy_stream.h"

#include "core/common/exception.h"

namespace VizOdiziv {

void CopyStream(InputStream& input, OutputStream& output, uint64_t block_size) {
    // With zero the first read would already look like the end.
    Common::CheckExpression(block_size != 0, "blockSize");
    for (;;) {
        auto buffer = input.Read(block_size);
        if (buffer->GetDataSize() == 0) return;
        output.Write(std::move(buffer));
    }
}

}  // namespace VizOdiziv
