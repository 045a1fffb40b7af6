#pragma once

#include <array>
#include <cstring>
#include <span>
#include <vector>

#include "archive/format/units/simple_input_stream.h"

// What an item stores in the data file is cut into blocks, and each has its MD5 digest. A hash data
// record has those of one run of blocks:
//
//     u8 kind | u32 count | sizes | count digests, 16 bytes each
//
//     kind 0x80    one u32: the size of every block
//     kind 0xC0    two: that of every block but the last, that of the last
//     kind 0x40    one for each block
namespace ArchiveApi {

class SimpleOutputStream;

using Md5Digest = std::array<uint8_t, 16>;
Md5Digest ArchiveMd5(const void* data, size_t size);

// For tables by digest.
struct DigestHash {
    size_t operator()(const Md5Digest& digest) const noexcept {
        size_t hash;
        std::memcpy(&hash, digest.data(), sizeof hash);
        return hash;
    }
};

constexpr uint32_t kMostHashBlocks = 0x34000;  // in one record

struct HashBlock {
    uint32_t size;
    Md5Digest digest;
};

// The blocks of one record, or of several that were put together. For an index that is not below
// the count, functions throw InvalidApiUsage.
class HashDataInfo {
public:
    HashDataInfo() = default;
    explicit HashDataInfo(std::span<const HashBlock> record);

    uint32_t GetCount() const { return blocks_.size(); }
    uint32_t GetSize(uint32_t index) const { return GetBlock(index).size; }
    uint64_t GetEnd(uint32_t index) const { return GetBlock(index).end; }  // with all before it
    const Md5Digest& GetHashDigest(uint32_t index) const { return GetBlock(index).digest; }
    bool IsDigestCorrect(uint32_t index, const Md5Digest& digest) const {
        return GetHashDigest(index) == digest;
    }
    // Whether the block follows the one before it in the file: not so for the first of a record.
    bool GetIndexFlag(uint32_t index) const { return GetBlock(index).follows; }

    void Append(const HashDataInfo& other);

private:
    struct Block : HashBlock {
        bool follows;
        uint64_t end;
    };
    const Block& GetBlock(uint32_t index) const;
    void Add(const HashBlock& block, bool follows);

    std::vector<Block> blocks_;
};

// There is at least one block. A stream that fails keeps its error.
void WriteHashData(SimpleOutputStream& stream, std::span<const HashBlock> blocks);
// Throws ArchiveReadError, DataReadError or LibraryInternalError for what is no such record.
HashDataInfo ReadHashDataInfo(SimpleInputStream& stream);

struct HashBlockPlace {
    uint64_t start;  // of the block, in the data that all blocks make up
    uint32_t size;
    uint32_t index;
};
// The block with this byte; behind the last one its end, 0 and the count.
HashBlockPlace FindHashBlock(const HashDataInfo& hash, uint64_t offset);

}  // namespace ArchiveApi
