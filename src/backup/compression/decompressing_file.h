#pragma once

#include <memory>
#include <span>

#include "core/file/file.h"

namespace VizOdiziv {

// What stands around the deflate data; archives have it raw.
enum class DeflateFormat : uint32_t { Raw = 0, Zlib = 1, Gzip = 2 };
int GetZlibWindowSize(DeflateFormat format);

bool IsLz4Frame(std::span<const uint8_t> stream);  // by its first bytes; otherwise it is deflate

// A file that reads what CreateCompressingStream wrote: LZ4 frames, or else a deflate stream, whose
// checksum is verified when the caller says that one follows. Read without a buffer skips the
// bytes.
//
// Damage ends a read early and is the error of the next one, so who throws a failed read away still
// has all that lies before. A wrong checksum speaks of all bytes: it comes with the last one. An
// error stays for good, even if taken.
std::shared_ptr<Common::i_file> CreateDecompressingIFile(std::shared_ptr<Common::i_file> source,
                                                         DeflateFormat format = DeflateFormat::Raw,
                                                         bool verifies_checksum = true);

}  // namespace VizOdiziv
