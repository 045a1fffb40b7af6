#pragma once

#include "core/file/file.h"
#include "core/threads/mutex.h"
#include "io/streams/stream.h"

namespace VizOdiziv {

// Writes into a file. Close flushes the file and lets go of it; without it nothing is flushed.
std::unique_ptr<OutputStream> CreateOutputStreamOverOFile(PointerVariant<Common::o_file> file);

// The same for a file that changes what it gets, by encrypting say, and passes it on to `origin`:
// once the file is flushed, Close closes the origin too.
std::unique_ptr<OutputStream> CreateOutputStreamOverOFile(PointerVariant<Common::o_file> file,
                                                          PointerVariant<OutputStream> origin);

// Every call on the inner stream, and its end, hold the mutex. Streams over one file share it.
std::unique_ptr<OutputStream> CreateThreadSafeOutputStream(std::unique_ptr<OutputStream> inner,
                                                           std::shared_ptr<Common::Mutex> mutex);
std::unique_ptr<RandomAccessInputStream> CreateThreadSafeRandomAccessInputStream(
    std::unique_ptr<RandomAccessInputStream> inner, std::shared_ptr<Common::Mutex> mutex);

}  // namespace VizOdiziv
