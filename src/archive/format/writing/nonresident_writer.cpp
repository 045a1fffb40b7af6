/*
 * Cuts the attributes of an item into blocks, and stores those it does not find in the item's
 * earlier version or the archive's index. Write gathers bytes until a block is full; AddBlock then
 * finds or stores it, adds it to a part of the attribute and notes its digest. The helpers work on
 * the last entry of attributes_, so Reopen puts the attribute of the open pass there before any
 * block is added. Flush ends the pass and the stream, and FlushUpdatedHash can write the digests
 * only once that data has reached the file.
 */
#include "archive/format/writing/nonresident_writer.h"

#include <algorithm>

#include "archive/format/reading/input_item.h"
#include "archive/format/records/attribute_hash.h"
#include "archive/format/units/marks.h"
#include "archive/format/units/output_stream_manager.h"
#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {
namespace {

// The record of an item must fit a unit. So blocks are no longer shared once it is this large, and
// key points lie further apart where the attribute is long.
constexpr uint64_t kMostSharedSize = 4'000'000;
constexpr uint64_t kKeyPointDistance = 0x40000, kKeyPointCount = 0x2000;
constexpr uint32_t kLeastBlockSize = 0x1000, kMostBlockSize = 0x100000;

// For the blocks that come in pieces. Fresh memory for each item takes longer than the digests.
thread_local std::vector<uint8_t> spare_buffer;

// These are stored as they come.
bool IsNeverHashed(uint32_t attribute_id) { return attribute_id == 1 || attribute_id == 5; }

// The two highest values mean that there is no quota. An archive that is exactly as large as its
// quota still passes.
void CheckQuota(OutputArchive& archive) {
    const uint64_t quota = archive.GetOptions().GetQuota();
    constexpr uint64_t kNoQuota = ~uint64_t{0} - 1;  // and above
    if (quota < kNoQuota && archive.GetCurrentSize() > quota)
        throw Common::Error(Messages::QuotaExceeded);
}

// Writing and closing tell only that they failed, so the reason comes from the stream manager.
[[noreturn]] void ThrowWriteError(OutputArchive& archive, Common::Here here = {}) {
    throw Common::Error(Common::RaisedText(Messages::ArchiveWriteError, here))
        .AddReason(archive.GetDataStreamManager().GetError());
}

}  // namespace

NonresidentWriter::NonresidentWriter(OutputItem& item) : item_(item), archive_(item.GetArchive()) {}

// ---- Passes

void NonresidentWriter::Write(uint32_t id, const uint8_t* data, uint64_t size) {
    CheckQuota(archive_);
    // Attributes without a stream were flushed, or came from Derive. Only a direct call of Reopen
    // gets past this.
    if (!attributes_.empty() && !stream_) throw Common::Error(Messages::InvalidApiUsage);
    if (!pass_ || attributes_.back().id != id) Reopen(id);
    // Only now, so that an empty attribute gets its entry too. A key point that was set waits for
    // the next bytes.
    if (size == 0) return;

    // Up to an offset of 2 GiB the distance is 0x40000, since 0x80000000 / 0x2000 gives just that.
    // At 8 GiB it is 0x100000.
    if (next_key_point_ && *next_key_point_ - previous_key_point_ >=
                               std::max(kKeyPointDistance, *next_key_point_ / kKeyPointCount)) {
        key_points_.push_back({*next_key_point_, pending_.size()});
        previous_key_point_ = *next_key_point_;
    }
    // It is meant for the first byte of this call, so it lapses even when it was too near to the
    // previous one.
    next_key_point_.reset();

    Bytes bytes(data, size);
    // A block that lies whole in the caller's memory is used from there, without a copy. AddBlock
    // may change block_size_, so each round compares with the new one. Afterwards less than a
    // block is pending.
    while (pending_.size() + bytes.size() >= block_size_) {
        const Bytes piece = bytes.first(block_size_ - pending_.size());
        bytes = bytes.subspan(piece.size());
        if (pending_.empty()) {
            AddBlock(piece, true);
        } else {
            pending_.insert(pending_.end(), piece.begin(), piece.end());
            AddBlock(pending_, true);
            pending_.clear();
        }
    }
    pending_.insert(pending_.end(), bytes.begin(), bytes.end());
}

void NonresidentWriter::Reopen(uint32_t id) {
    // Must come before attributes_ changes: the rest of the old pass belongs to the entry that is
    // still the last.
    ClosePass();
    if (!stream_) {
        archive_.SetCurrentNonresidentItem(item_);
        stream_ = archive_.GetDataStreamManager().CreateStream(TYPE_DATA_NON_RESIDENT, true);
    }
    pass_ = stream_->CreateSubStream();
    pending_ = std::move(spare_buffer);
    // No block has this source, so the first one of a pass begins a new part, wherever the
    // previous pass ended.
    last_source_ = Source::None;
    base_hash_ = nullptr;
    base_block_ = 0;

    const auto found = std::ranges::find(attributes_, id, &NonresidentAttribute::id);
    needs_prefix_ = found == attributes_.end();
    if (needs_prefix_) {
        attributes_.push_back({id});
        // Only a new attribute is compared with the earlier version: base_block_ starts at 0,
        // which fits nothing but the beginning.
        const auto& base = item_.GetBaseItem();
        if (base && base->IsHashAvailable()) base_hash_ = base->GetAttributeHash(id);
    } else {
        std::swap(*found, attributes_.back());
    }
    block_size_ = GetBlockSize();
}

void NonresidentWriter::ClosePass() {
    if (!pass_) return;
    // A rest below the threshold gets no digest. An empty one must not reach Store, which splits
    // off the last byte.
    if (!pending_.empty())
        AddBlock(pending_, pending_.size() >= archive_.GetOptions().GetHashTailThreshold());
    pending_.clear();
    spare_buffer = std::move(pending_);
    pass_.reset();
}

void NonresidentWriter::Flush() {
    ClosePass();
    if (!stream_) return;
    const bool is_written = stream_->Close();
    stream_.reset();
    if (!is_written) ThrowWriteError(archive_);
}

void NonresidentWriter::Reset(uint32_t id) {
    const auto found = std::ranges::find(attributes_, id, &NonresidentAttribute::id);
    if (found == attributes_.end()) return;
    // With pending_ empty, ClosePass stores nothing more. Blocks stored before stay in the data
    // file.
    if (pass_ && attributes_.back().id == id) {
        pending_.clear();
        key_points_.clear();
        ClosePass();
    }
    attributes_.erase(found);
    std::erase_if(hashes_, [id](const AttributeHash& hash) { return hash.id == id; });
    hash_begin_.reset();  // the record would still tell of it
}

void NonresidentWriter::Derive(const std::vector<NonresidentAttribute>& attributes) {
    if (!attributes_.empty()) throw Common::Error(Messages::InvalidApiUsage);
    attributes_ = attributes;
}

// ---- Blocks

uint32_t NonresidentWriter::GetBlockSize() const {
    // With three blocks in the earlier version, blocks 0 and 1 take their sizes from there, and
    // block 2 that of the options. If the data ends before that is full, ClosePass hands over the
    // rest, which can still match the old last block.
    uint64_t size = archive_.GetOptions().GetHashBlockSize();
    // The blocks are those of the earlier version, to find them again. Where it ended, more may
    // follow now.
    if (base_hash_ && base_block_ + 1 < base_hash_->GetCount()) {
        size = base_hash_->GetSize(base_block_);
        if (base_block_ != 0 && size < 0x2000) size = 0x10000;
    }
    return std::clamp<uint64_t>(size, kLeastBlockSize, kMostBlockSize);
}

void NonresidentWriter::AddBlock(Bytes block, bool is_hashed) {
    if (is_hashed && !IsNeverHashed(attributes_.back().id)) {
        AddHashedBlock(block);
    } else {
        // Blocks with and without a digest never share a part, since a change of source begins a
        // new one.
        AddPart(Store(block), block.size(), last_source_ == Source::OwnWithoutDigest);
        last_source_ = Source::OwnWithoutDigest;
    }
    key_points_.clear();  // those in a block that is not stored again are lost
}

// Looks in the earlier version, then in the index, and stores the block only if neither has it. It
// extends the part before it only if both come from the same source and follow each other there:
// after number 7 of the index, number 8 does, while 9 begins a new part.
void NonresidentWriter::AddHashedBlock(Bytes block) {
    const HashBlock hash(block.size(), ArchiveMd5(block.data(), block.size()));
    HashBlockIndex* const index = archive_.GetHashBlockIndex();

    const bool may_share = item_.GetMetadataSize() < kMostSharedSize;
    Source source = Source::Own;
    bool follows = true;
    std::shared_ptr<Mark> mark;
    if (may_share && (mark = FindInBase(hash))) {
        source = Source::Base;
        follows = base_hash_->GetIndexFlag(base_block_);
    } else if (const auto known = may_share && index ? index->Find(hash.digest) : std::nullopt) {
        source = Source::Index;
        mark = known->mark;
        follows = known->number == last_number_ + 1;
        last_number_ = known->number;
    } else {
        mark = Store(block);
        if (index) index->Add(hash.digest, mark, last_source_ == Source::Own);
    }
    follows = follows && source == last_source_;
    AddPart(mark, hash.size, follows);
    AddDigest(hash);
    last_source_ = source;

    // Counts each digested block, found or not, so that those behind a changed one can match
    // again.
    if (base_hash_ && ++base_block_ == base_hash_->GetCount()) base_hash_ = nullptr;
    block_size_ = GetBlockSize();
}

std::shared_ptr<Mark> NonresidentWriter::FindInBase(const HashBlock& block) const {
    if (!base_hash_ || base_hash_->GetSize(base_block_) != block.size ||
        !base_hash_->IsDigestCorrect(base_block_, block.digest))
        return nullptr;
    return item_.GetBaseItem()->GetNonresidentMark(attributes_.back().id, base_block_);
}

// Writes in pieces, to take marks between them. With a key point at 0x3000, a block of 0x10000
// bytes goes out as 0x3000 bytes, 0xCFFF bytes and the last one.
std::shared_ptr<Mark> NonresidentWriter::Store(Bytes block) {
    if (needs_prefix_) {
        pass_->WriteValue<uint8_t>(0xC0);
        pass_->WriteValue(attributes_.back().id);
        needs_prefix_ = false;
    }
    // Taken behind the prefix, so that the part begins with data.
    const std::shared_ptr<Mark> first = pass_->GetMark();
    size_t written = 0;
    for (const KeyPoint& key_point : key_points_) {
        WriteData(block.subspan(written, key_point.offset_in_block - written));
        written = key_point.offset_in_block;
        attributes_.back().key_points.emplace(key_point.offset, pass_->GetMark());
    }
    // The last byte can lie in a later unit than the first.
    WriteData(block.subspan(written, block.size() - 1 - written));
    const std::shared_ptr<Mark> last = pass_->GetMark();
    WriteData(block.last(1));
    return std::make_shared<BlockMark>(first, last);
}

void NonresidentWriter::WriteData(Bytes bytes) {
    if (pass_->Write(bytes.data(), bytes.size()) != bytes.size()) ThrowWriteError(archive_);
}

void NonresidentWriter::AddPart(std::shared_ptr<Mark> block, uint32_t size, bool follows) {
    std::vector<NonresidentPart>& parts = attributes_.back().parts;
    // Only the last block of a pass can be shorter than kLeastBlockSize, so a part of this size
    // has at most kMostHashBlocks blocks.
    constexpr uint32_t kMostPartSize = kMostHashBlocks * kLeastBlockSize;
    if (!follows || parts.back().size + size > kMostPartSize) parts.push_back({block, nullptr, 0});
    parts.back().size += size;
    parts.back().end = std::make_shared<EmulateSummEndMark>(std::move(block));
}

// ---- Digests

void NonresidentWriter::AddDigest(const HashBlock& block) {
    // AddPart comes first, as the digest goes to the attribute's last part. If part 1 has digests
    // and part 2 is a short rest without any, a later pass begins part 3: 1 + 1 < 3, so its
    // digests are dropped.
    const NonresidentAttribute& attribute = attributes_.back();
    auto hash = std::ranges::find(hashes_, attribute.id, &AttributeHash::id);
    const size_t known_parts = hash == hashes_.end() ? 0 : hash->parts.size();
    if (known_parts + 1 < attribute.parts.size()) return;  // there would be a gap

    if (hash == hashes_.end()) hash = hashes_.insert(hash, {attribute.id, {}});
    hash->parts.resize(attribute.parts.size());
    hash->parts.back().push_back(block);
}

void NonresidentWriter::FlushUpdatedHash(OutputStream& hashes) {
    // The digests leave hashes_ in any case. If one of their parts is not in the file yet, they
    // are given up and no record is written.
    const std::vector<AttributeHash> updated = std::exchange(hashes_, {});
    const auto get_parts = [this](const AttributeHash& hash) -> const auto& {
        return std::ranges::find(attributes_, hash.id, &NonresidentAttribute::id)->parts;
    };
    const auto is_in_file = [&](const AttributeHash& hash) {
        return std::ranges::all_of(std::span(get_parts(hash)).first(hash.parts.size()),
                                   [](const NonresidentPart& part) {
                                       return part.begin->Resolve() && part.end->Resolve();
                                   });
    };
    if (updated.empty() || !std::ranges::all_of(updated, is_in_file)) return;

    const std::unique_ptr<OutputSubStream> record = hashes.CreateSubStream();
    hash_begin_ = record->GetMark();
    record->WriteValue<uint8_t>(0x20);
    record->WriteValue(item_.GetId());
    record->WriteValue<uint32_t>(updated.size());
    for (const AttributeHash& hash : updated) {
        record->WriteValue(hash.id);
        record->WriteValue<uint32_t>(hash.parts.size());
        for (size_t i = 0; i != hash.parts.size(); ++i) {
            WriteNonresidentToStream(*record, get_parts(hash)[i]);
            WriteHashData(*record, hash.parts[i]);
        }
    }
    hash_end_ = std::make_shared<EmulateSummEndMark>(record->GetMark());
}

std::shared_ptr<Mark> NonresidentWriter::GetHashMark() const {
    return hash_begin_ && hash_end_->Resolve() ? hash_begin_ : nullptr;
}

uint32_t NonresidentWriter::GetHashRawSize() const {
    if (!hash_begin_) throw Common::Error(Messages::InvalidApiUsage);
    return GetUnitSpan(*hash_begin_, *hash_end_);
}

}  // namespace ArchiveApi
