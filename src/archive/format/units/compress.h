#pragma once

#include <memory>
#include <span>
#include <vector>

#include "archive/format/units/unit.h"

struct libdeflate_compressor;

namespace ArchiveApi {

constexpr uint32_t kMostCompressionLevel = 11;

// Packs the data of units. Each thread has one of its own.
class UnitCompressor {
public:
    UnitCompressor();
    ~UnitCompressor();

    // Packs the data, with its length in front, into a buffer for FinishUnit, which grows where it
    // has to. Gives the packed size. The levels 1 to 11 make a zlib stream, 2 without compressing;
    // 0 is for data that is stored as it is, and needs no packing. Throws LibraryInternalError for
    // others.
    size_t Pack(uint32_t level, std::span<const uint8_t> data, std::vector<uint8_t>& buffer);

private:
    struct Deleter {
        void operator()(libdeflate_compressor* compressor) const;
    };
    std::unique_ptr<libdeflate_compressor, Deleter> compressors_[kMostCompressionLevel];
    std::vector<uint8_t> sample_;
};

// Unpacks a zlib stream whose length is known. False when it is damaged or has another length; the
// buffer then holds anything.
bool UnpackWhole(std::span<const uint8_t> packed, std::span<uint8_t> data);

// Unpacks the beginning of a zlib stream that may be cut or damaged, as far as there is data and
// room for it. Slower.
struct UnpackedBeginning {
    size_t size;
    bool is_damaged;  // a stream that is merely cut is not
};
UnpackedBeginning UnpackBeginning(std::span<const uint8_t> packed, std::span<uint8_t> data);

}  // namespace ArchiveApi
