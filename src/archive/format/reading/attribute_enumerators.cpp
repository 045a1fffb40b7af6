/*
 * Walks through the attributes of an item and reads their contents, with one enumerator for
 * resident and one for non-resident ones. In both, Next moves an index that stands one behind the
 * current attribute, and the other calls get at that attribute through GetCurrent, which throws
 * when there is none. Resident data is copied out of memory; non-resident data comes from a stream
 * that is opened when first needed and dropped by Next. Check and GetCheckDataSize compare bytes
 * with the digests stored for the item.
 */
#include "archive/format/reading/attribute_enumerators.h"

#include <algorithm>
#include <cstring>

#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"

namespace ArchiveApi {

// ---- Resident

bool ResidentAttributeEnumerator::Next() {
    // With two attributes next_ goes 0, 1, 2; a third call leaves it at 2 and gives false, as does
    // each call after it.
    offset_ = 0;
    ended_ = next_ == attributes_.size();
    if (!ended_) ++next_;
    return !ended_;
}

const ResidentAttribute& ResidentAttributeEnumerator::GetCurrent(Common::Here here) const {
    if (ended_) throw Common::Error(Common::RaisedText(Messages::InvalidApiUsage, here));
    // Once Next has succeeded next_ is at least 1, so the subtraction can't wrap.
    return attributes_[next_ - 1];
}

uint64_t ResidentAttributeEnumerator::Read(void* buffer, uint64_t size) {
    const auto& data = GetCurrent().data;
    const uint64_t count = std::min<uint64_t>(size, data.size() - offset_);
    // An empty vector may give a null pointer, which memcpy must not get even for 0 bytes.
    if (count > 0) std::memcpy(buffer, data.data() + offset_, count);
    offset_ += count;
    return count;
}

uint64_t ResidentAttributeEnumerator::Skip(uint64_t count) {
    // The count is limited before it is added, so a huge one can't overflow. At offset 8 of 10,
    // skipping 5 gives 10.
    return offset_ += std::min(count, Size() - offset_);
}

uint64_t ResidentAttributeEnumerator::SetStreamToKeyPoint(uint64_t offset) {
    // Any offset of a resident attribute can be read from, so each counts as a key point; one
    // behind the end becomes the end.
    return offset_ = std::min(offset, Size());
}

uint64_t ResidentAttributeEnumerator::Check(uint64_t, const void*, uint64_t) {
    throw Common::Error(Messages::InvalidApiUsage);
}
uint64_t ResidentAttributeEnumerator::GetCheckDataSize(uint64_t) {
    throw Common::Error(Messages::InvalidApiUsage);
}

// ---- Non-resident

InputNonresidentAttributeEnumerator::InputNonresidentAttributeEnumerator(
    std::shared_ptr<InputItem> item)
    : item_(std::move(item)) {}
// Defined here because the header only declares the stream class, and unique_ptr needs the whole
// type to delete it.
InputNonresidentAttributeEnumerator::~InputNonresidentAttributeEnumerator() = default;

bool InputNonresidentAttributeEnumerator::Next() {
    const std::lock_guard lock(item_->GetArchive().GetMutex());
    // Otherwise the next read would go on in the attribute before.
    stream_.reset();
    ended_ = next_ == item_->GetNonresidentAttributes().size();
    if (!ended_) ++next_;
    return !ended_;
}

const NonresidentAttribute& InputNonresidentAttributeEnumerator::GetCurrent(
    Common::Here here) const {
    if (ended_) throw Common::Error(Common::RaisedText(Messages::InvalidApiUsage, here));
    return item_->GetNonresidentAttributes()[next_ - 1];
}

NonresidentInputStream& InputNonresidentAttributeEnumerator::GetStream() {
    const NonresidentAttribute& attribute = GetCurrent();
    // Kept between calls, so that Read and Skip go on where the last one stopped.
    if (!stream_) stream_ = item_->GetNonresidentStream(attribute);
    return *stream_;
}

uint64_t InputNonresidentAttributeEnumerator::Size() {
    uint64_t size = 0;
    for (const NonresidentPart& part : GetCurrent().parts) size += part.size;
    return size;
}

std::vector<RawBlock> InputNonresidentAttributeEnumerator::GetDataBlocks() {
    std::vector<RawBlock> blocks;
    // One entry for each part. Its size is that of the unit, which can differ from the size of the
    // part.
    for (const NonresidentPart& part : GetCurrent().parts)
        blocks.push_back({part.begin->GetUnitOffset(), part.begin->GetOffsetInUnit(),
                          part.begin->GetUnitSize()});
    return blocks;
}

std::vector<RawBlock> InputNonresidentAttributeEnumerator::GetHashBlocks() {
    // Called only to throw when there is no current attribute; the mark belongs to the item as a
    // whole.
    GetCurrent();
    const auto mark = item_->GetHashMark();
    if (!mark) return {};
    return {{mark->GetUnitOffset(), 0, mark->GetUnitSize()}};
}

uint64_t InputNonresidentAttributeEnumerator::Read(void* buffer, uint64_t size) {
    return GetStream().Read(buffer, size);
}
uint64_t InputNonresidentAttributeEnumerator::Skip(uint64_t count) {
    return GetStream().Skip(count);
}
uint64_t InputNonresidentAttributeEnumerator::SetStreamToKeyPoint(uint64_t offset) {
    return GetStream().SetStreamToKeyPoint(offset);
}

const HashDataInfo* InputNonresidentAttributeEnumerator::GetHash() {
    const uint32_t id = GetId();
    const std::lock_guard lock(item_->GetArchive().GetMutex());
    return item_->IsHashAvailable() ? item_->GetAttributeHash(id) : nullptr;
}

uint64_t InputNonresidentAttributeEnumerator::Check(uint64_t offset, const void* data,
                                                    uint64_t size) {
    const HashDataInfo* const hash = GetHash();
    if (!hash) return 0;
    // With blocks of 100 bytes, 250 bytes from offset 100 hold two whole blocks and half of a
    // third. The digest of the half does not match that of the whole block, so the result is 200.
    // An offset inside a block gives 0.
    HashBlockPlace block = FindHashBlock(*hash, offset);
    if (block.start != offset) return 0;

    uint64_t checked = 0;
    for (; checked < size && block.index < hash->GetCount(); ++block.index) {
        const uint64_t count = std::min<uint64_t>(hash->GetSize(block.index), size - checked);
        const auto digest = ArchiveMd5(static_cast<const uint8_t*>(data) + checked, count);
        if (!hash->IsDigestCorrect(block.index, digest)) break;
        checked += count;
    }
    return checked;
}

uint64_t InputNonresidentAttributeEnumerator::GetCheckDataSize(uint64_t offset) {
    const HashDataInfo* const hash = GetHash();
    if (!hash) return 0;
    const HashBlockPlace block = FindHashBlock(*hash, offset);
    // For a block of 100 bytes that begins at 100, offset 100 gives 100 and offset 130 gives 30,
    // which is how far the caller must step back.
    return block.start == offset ? block.size : offset - block.start;
}

}  // namespace ArchiveApi
