#pragma once

#include "core/file/file.h"
#include "core/text/utf16.h"
#include "io/streams/stream.h"

namespace VizOdiziv {

// Bytes of a stream.
struct BlockRange {
    uint64_t Position = 0;
    uint64_t Size = 0;

    bool operator==(const BlockRange&) const = default;
};

// Reads named streams, on any thread.
class PositionalReader {
public:
    // Fewer bytes at the end of the stream.
    virtual std::unique_ptr<Buffer> ReadBlock(const Common::String& name,
                                              const BlockRange& range) = 0;
    virtual uint64_t GetSize(const Common::String& name) = 0;
    virtual ~PositionalReader() = default;
};

// Writes named streams at their ends, on any thread.
class PositionalWriter {
public:
    // Where the bytes are now; of an empty buffer, where the next ones will be.
    virtual BlockRange WriteBlock(const Common::String& name, Buffer& data) = 0;

    // Flushes all streams. Whoever writes on opens them again.
    virtual void Close() = 0;

    virtual ~PositionalWriter() = default;
};

// One file, whatever the name.
std::shared_ptr<PositionalReader> CreatePositionalReaderOverFile(
    std::shared_ptr<Common::ri_file> file);

// The bytes of the range as a stream. One that ends within the range throws EndOfFile.
std::shared_ptr<RandomAccessInputStream> CreateStreamOverPositionalReader(
    std::shared_ptr<PositionalReader> reader, const Common::String& name, const BlockRange& range);

}  // namespace VizOdiziv
