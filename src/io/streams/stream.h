#pragma once

#include <cstdint>
#include <memory>

#include "io/buffer.h"

// Streams hand on whole buffers and throw their errors, where core files fill the caller's memory
// and keep theirs. One thread at a time uses a stream unless it says otherwise.
//
// Streams over files and buffers: io/streams/input_streams.h, io/streams/output_streams.h. Files
// over streams: io/streams/files_over_streams.h.
namespace VizOdiziv {

class InputStream {
public:
    // The next bytes, at most `size`. It may be fewer before the end too; none is the end.
    virtual std::unique_ptr<Buffer> Read(uint64_t size) = 0;

    virtual ~InputStream() = default;
};

class RandomAccessStream {
public:
    // Where the next Read or Write starts. Past the end there is nothing to read.
    virtual uint64_t GetPosition() = 0;
    virtual void SetPosition(uint64_t position) = 0;

    virtual ~RandomAccessStream() = default;
};

class RandomAccessInputStream : public InputStream, public RandomAccessStream {
public:
    // Reads at the offset and leaves the position where it was.
    virtual std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) = 0;
};

class OutputStream {
public:
    // Writes all bytes or throws. The stream may keep the buffer, so nobody changes it afterwards.
    virtual void Write(std::shared_ptr<Buffer> buffer) = 0;

    // Completes what was written; the stream takes no more. One that is destroyed without it is
    // abandoned.
    virtual void Close() = 0;

    virtual ~OutputStream() = default;
};

class RandomAccessOutputStream : public OutputStream, public RandomAccessStream {
public:
    // Writes at the offset and leaves the position where it was.
    virtual void PWrite(uint64_t offset, std::shared_ptr<Buffer> buffer) = 0;

    virtual void Truncate(uint64_t size) = 0;
};

}  // namespace VizOdiziv
