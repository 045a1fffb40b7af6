#pragma once

#include <optional>
#include <span>
#include <vector>

#include "archive/format/records/attribute_records.h"
#include "archive/format/units/hash_data.h"
#include "archive/format/units/output_streams.h"

namespace ArchiveApi {

class InputItem;
class NonresidentAttributeHash;
class OutputArchive;
class OutputItem;

// Writes the non-resident attributes of an item into the data file, one at a time. Its stream there
// has a sub-stream for each pass over an attribute:
//
//     0xC0 | u32 id | bytes ...      the first time
//     bytes ...                      when the attribute goes on
//
// An attribute is cut into blocks, and each is digested. A block that the item's earlier version
// has at the same place, or that the archive's index of digests knows, is not stored again: a part
// of the attribute then lies where it was found. The digests of an attribute become part of the
// item's hash record:
//
//     0x20 | u64 item id | u32 count | for each attribute: u32 id | u32 count |
//                                          for each part: the part's record | hash data
//
// Digests cover an attribute from its start on, without a gap: a short last block has none.
class NonresidentWriter {
public:
    explicit NonresidentWriter(OutputItem& item);

    // Appends to the attribute, or begins it. After a Flush, only Reopen lets an attribute go on,
    // and new ones are refused with InvalidApiUsage. Throws QuotaExceeded for an archive that is
    // too large, and ArchiveWriteError when the file has failed.
    void Write(uint32_t id, const uint8_t* data, uint64_t size);
    void Reopen(uint32_t id);
    void Reset(uint32_t id);  // forgets the attribute
    // The next byte written has this offset in its attribute, and may become a key point.
    void SetKeyPoint(uint64_t offset) { next_key_point_ = offset; }
    void Derive(const std::vector<NonresidentAttribute>& attributes);
    void Flush();
    bool IsOpen() const { return stream_ != nullptr; }  // there may be data to flush

    const std::vector<NonresidentAttribute>& GetAttributes() const { return attributes_; }

    // Writes the hash record, once the data has reached the file.
    void FlushUpdatedHash(OutputStream& hashes);
    std::shared_ptr<Mark> GetHashMark() const;  // null without a record that is in the file
    uint32_t GetHashRawSize() const;            // throws InvalidApiUsage without a record

private:
    using Bytes = std::span<const uint8_t>;
    enum class Source { None, Own, OwnWithoutDigest, Base, Index };

    struct AttributeHash {
        uint32_t id;
        std::vector<std::vector<HashBlock>> parts;  // the first ones of the attribute
    };

    void ClosePass();
    uint32_t GetBlockSize() const;
    void AddBlock(Bytes block, bool is_hashed);
    void AddHashedBlock(Bytes block);
    std::shared_ptr<Mark> FindInBase(const HashBlock& block) const;
    std::shared_ptr<Mark> Store(Bytes block);
    void WriteData(Bytes bytes);
    void AddPart(std::shared_ptr<Mark> block, uint32_t size, bool follows);
    void AddDigest(const HashBlock& block);

    OutputItem& item_;
    OutputArchive& archive_;
    std::vector<NonresidentAttribute> attributes_;  // the last one is that of the open pass
    std::vector<AttributeHash> hashes_;
    std::shared_ptr<Mark> hash_begin_, hash_end_;

    std::unique_ptr<OutputStream> stream_;
    std::unique_ptr<OutputSubStream> pass_;
    bool needs_prefix_ = false;     // the pass begins an attribute and has stored nothing yet
    std::vector<uint8_t> pending_;  // the beginning of a block
    uint32_t block_size_ = 0;
    Source last_source_ = Source::None;  // of the last block of the pass
    uint64_t last_number_ = 0;           // its number in the index, when it is from there

    // Of the attribute in the item's earlier version; null when all its blocks were compared.
    NonresidentAttributeHash* base_hash_ = nullptr;
    uint32_t base_block_ = 0;

    struct KeyPoint {
        uint64_t offset;
        size_t offset_in_block;
    };
    std::vector<KeyPoint> key_points_;  // of the block that has begun
    uint64_t previous_key_point_ = 0;
    std::optional<uint64_t> next_key_point_;
};

}  // namespace ArchiveApi
