#pragma once

#include "io/files/throwing_file.h"
#include "io/streams/stream.h"

// Streams that read from a file or from memory. A file's failure is thrown, as FileOperationFailed
// with the file's error as the reason; the end of the file is none.
namespace VizOdiziv {

std::unique_ptr<InputStream> CreateInputStreamOverIFile(PointerVariant<Common::i_file> file);

// The position is that of the file: whoever moves one moves the other. Several threads may use such
// a stream, as long as nobody else uses the file.
std::unique_ptr<RandomAccessInputStream> CreateInputStreamOverRiFile(
    PointerVariant<Common::ri_file> file);
std::unique_ptr<RandomAccessInputStream> CreateInputStreamOverRIFileAdapter(
    PointerVariant<RIFileAdapter> adapter);

// Gives copies of the buffer's bytes.
std::unique_ptr<RandomAccessInputStream> CreateInputStreamOverBuffer(PointerVariant<Buffer> buffer);

}  // namespace VizOdiziv
