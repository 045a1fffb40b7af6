#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "core/file/file.h"

// Encrypted files, which show and take plain data. docs/stored_streams.md draws them.
//
// What is written is always added at the end, and can be read after a flush; the destructor flushes
// too. Each flush ends a segment with a key of its own, and every key costs its writer and each
// reader the work that makes passwords hard to guess. So flush seldom.
//
// All throw when the file can't be opened. A wrong password shows at the first read, but at once
// where there is something to extend.
namespace VizOdiziv {

// To read. The key information is in the file unless its owner keeps it and gives it here. A size
// that isn't negative is where the file ends for the reader, which must be the end of a segment.
// The version is that of the format; 1 for an empty file.
std::shared_ptr<Common::ri_file> CreateDecryptingRIFile(
    std::shared_ptr<Common::ri_file> source, std::u16string_view password,
    const std::vector<uint8_t>* information = nullptr, int64_t size = -1,
    uint32_t* version = nullptr);

// To read and extend. New segments are encrypted by the algorithm: 1, 2 and 3 are AES with 128, 192
// and 256 bits. The size is as above, but what the file has behind it stays there, less than 4 GiB,
// and readers pass over it.
std::shared_ptr<Common::rio_file> CreateCryptingRIOFile(std::shared_ptr<Common::rio_file> file,
                                                        std::u16string_view password,
                                                        uint32_t algorithm, int64_t size = -1);

// To write a new file.
std::shared_ptr<Common::o_file> CreateEncryptingOFile(std::shared_ptr<Common::o_file> target,
                                                      std::u16string_view password,
                                                      uint32_t algorithm);

}  // namespace VizOdiziv
