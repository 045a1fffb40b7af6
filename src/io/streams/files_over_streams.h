#pragma once

#include <vector>

#include "core/file/file.h"
#include "io/streams/stream.h"

// Files whose bytes go to memory or to a stream, or come from one: what compresses and encrypts
// files works on streams through them.
namespace VizOdiziv {

// Appends all that is written to a vector.
class OFileOverBlob final : public Common::o_file {
public:
    void Write(const void* data, size_t size, size_t& written) override;

    std::vector<uint8_t>& GetBlob() { return blob_; }  // may be moved out

private:
    std::vector<uint8_t> blob_;
};

// Neither flushing nor destroying the file closes the stream.
std::unique_ptr<Common::o_file> CreateOFileOverOutputStream(PointerVariant<OutputStream> stream);

// A read gives fewer bytes than asked whenever the stream does; none is the end.
std::unique_ptr<Common::i_file> CreateIFileOverInputStream(PointerVariant<InputStream> stream);

}  // namespace VizOdiziv
