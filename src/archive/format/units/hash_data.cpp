/*
 * Computes MD5 digests, and keeps, writes and reads lists of hash blocks, which are a size and a
 * digest each. WriteHashData stores equal sizes only once, and ReadHashDataInfo spreads them over
 * the blocks again. The HashDataInfo that it gives has a running end for each block, by which
 * FindHashBlock finds the one that covers an offset.
 */
#include "archive/format/units/hash_data.h"

#include <openssl/evp.h>

#include <algorithm>
#include <ranges>

#include "archive/format/units/output_streams.h"
#include "backup/crypt/openssl.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// Which sizes follow the count: one for each block, one for all, or one for all but the last and
// then that of the last.
enum SizeKind : uint8_t { SIZE_EACH = 0x40, SIZE_SAME = 0x80, SIZE_SAME_BUT_LAST = 0xC0 };

template <class T>
void ReadAll(SimpleInputStream& stream, std::vector<T>& values) {
    // The vector has its final length beforehand; a stream that ends earlier is an error.
    const size_t size = values.size() * sizeof(T);
    if (stream.Read(values.data(), size) != size)
        throw Error(Messages::DataReadError).AddReason(stream.GetError());
}

}  // namespace

Md5Digest ArchiveMd5(const void* data, size_t size) {
    // Finding the algorithm takes as long as a small block.
    thread_local const Crypto::OpenSslPointer<EVP_MD_CTX, EVP_MD_CTX_free> context = [] {
        Crypto::OpenSslPointer<EVP_MD_CTX, EVP_MD_CTX_free> created(EVP_MD_CTX_new());
        if (!created) throw std::bad_alloc();
        Crypto::CheckOpenSsl(EVP_DigestInit_ex(created.get(), EVP_md5(), nullptr),
                             "EVP_DigestInit_ex");
        return created;
    }();
    Md5Digest digest;
    // Without a type, the context keeps its algorithm and only starts anew, whatever an earlier
    // call left in it.
    Crypto::CheckOpenSsl(EVP_DigestInit_ex(context.get(), nullptr, nullptr) &&
                             EVP_DigestUpdate(context.get(), data, size) &&
                             EVP_DigestFinal_ex(context.get(), digest.data(), nullptr),
                         "EVP_Digest");
    return digest;
}

HashDataInfo::HashDataInfo(std::span<const HashBlock> record) {
    blocks_.reserve(record.size());
    // The first block of a record follows none; the others follow the one before.
    for (const HashBlock& block : record) Add(block, !blocks_.empty());
}

void HashDataInfo::Append(const HashDataInfo& other) {
    // The flags are kept, so the first block of the other still marks a beginning, but the ends
    // are counted on: 4096 bytes behind an end of 8192 end at 12288. The other must not be this
    // object, whose vector grows in the loop.
    for (const Block& block : other.blocks_) Add(block, block.follows);
}

void HashDataInfo::Add(const HashBlock& block, bool follows) {
    const uint64_t start = blocks_.empty() ? 0 : blocks_.back().end;
    blocks_.push_back({block, follows, start + block.size});
}

const HashDataInfo::Block& HashDataInfo::GetBlock(uint32_t index) const {
    if (index >= blocks_.size()) throw Error(Messages::InvalidApiUsage);
    return blocks_[index];
}

void WriteHashData(SimpleOutputStream& stream, std::span<const HashBlock> blocks) {
    // There must be at least one block.
    const uint32_t size = blocks.front().size, last_size = blocks.back().size;
    const bool is_same =
        std::ranges::all_of(blocks.first(blocks.size() - 1),
                            [&](const HashBlock& block) { return block.size == size; });
    // Sizes of 4096, 4096 and 100 give SIZE_SAME_BUT_LAST. A single block gives SIZE_SAME, as
    // there is nothing to compare.
    const SizeKind kind = !is_same ? SIZE_EACH : last_size == size ? SIZE_SAME : SIZE_SAME_BUT_LAST;

    stream.WriteValue<uint8_t>(kind);
    stream.WriteValue<uint32_t>(blocks.size());
    if (kind == SIZE_EACH) {
        for (const HashBlock& block : blocks) stream.WriteValue(block.size);
    } else {
        stream.WriteValue(size);
        if (kind == SIZE_SAME_BUT_LAST) stream.WriteValue(last_size);
    }
    for (const HashBlock& block : blocks) stream.WriteValue(block.digest);
}

HashDataInfo ReadHashDataInfo(SimpleInputStream& stream) {
    const uint8_t kind = ReadExact<uint8_t>(stream);
    const uint32_t count = ReadExact<uint32_t>(stream);
    if (count == 0) return {};
    // Checked before the vectors below take memory for that many blocks.
    if (count > kMostHashBlocks) throw Error(Messages::DataReadError);

    std::vector<uint32_t> sizes(count);
    if (kind == SIZE_EACH) {
        ReadAll(stream, sizes);
    } else if (kind == SIZE_SAME || kind == SIZE_SAME_BUT_LAST) {
        std::ranges::fill(sizes, ReadExact<uint32_t>(stream));
        if (kind == SIZE_SAME_BUT_LAST) sizes.back() = ReadExact<uint32_t>(stream);
    } else {
        throw Error(Messages::LibraryInternalError);
    }
    std::vector<Md5Digest> digests(count);
    ReadAll(stream, digests);

    std::vector<HashBlock> blocks(count);
    for (size_t i = 0; i < count; ++i) blocks[i] = {sizes[i], digests[i]};
    return HashDataInfo(blocks);
}

HashBlockPlace FindHashBlock(const HashDataInfo& hash, uint64_t offset) {
    const uint32_t count = hash.GetCount();
    const auto indexes = std::views::iota(uint32_t{0}, count);
    // The first block that ends behind the offset. With ends at 4096 and 8192, offset 4096 is in
    // block 1, and blocks of size 0 are passed over. When none ends behind it, the iterator stands
    // at the end and gives `count`.
    const uint32_t index =
        *std::ranges::upper_bound(indexes, offset, {}, [&](uint32_t i) { return hash.GetEnd(i); });
    if (index < count)
        return {hash.GetEnd(index) - hash.GetSize(index), hash.GetSize(index), index};
    // At or behind the end of all blocks, the place is empty, begins at that end and has the count
    // as its index.
    return {count ? hash.GetEnd(count - 1) : 0, 0, count};
}

}  // namespace ArchiveApi
