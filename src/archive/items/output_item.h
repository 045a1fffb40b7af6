#pragma once

#include <deque>

#include "archive/items/input_archive.h"

namespace ArchiveApi {

class InputItem;
class OutputArchive;
class OutputStream;

// An item of the session that is being written. The archive owns it, and hands out handles; when
// the last one goes, the item is closed, and its record is written with the next flush.
class OutputItem {
public:
    OutputItem(OutputArchive& archive, uint64_t id, uint64_t parent_id)
        : archive_(archive), id_(id), parent_id_(parent_id) {}
    virtual ~OutputItem() = default;
    OutputItem(const OutputItem&) = delete;

    uint64_t GetId() const { return id_; }
    uint64_t GetParentId() const { return parent_id_; }
    OutputArchive& GetArchive() const { return archive_; }

    // The children whose records are not written yet, in the order in which they came.
    std::vector<uint64_t>& GetSubitemIds() { return subitem_ids_; }
    const std::map<uint16_t, uint64_t>& GetLinks() const { return links_; }
    void SetLink(uint64_t linked_id, uint16_t policy);  // one a policy, never to the root: 0x1703E9

    // ---- Writing; an item taken over from the input refuses with 0x1703E9

    virtual std::shared_ptr<OutputItem> CreateSubitem();
    virtual std::shared_ptr<OutputItem> CreateLinkedSubitem(uint64_t link_to, uint16_t policy);
    virtual void WriteResidentAttribute(uint32_t id, const void* data, uint64_t size);
    virtual void WriteNonResidentAttribute(uint32_t id, const void* data, uint64_t size);
    virtual void DeriveNonresidentAttributes(uint64_t source_id);
    virtual void ResetAttribute(uint32_t id, uint32_t type);
    virtual void AppendAttribute(uint32_t id, uint32_t type);
    virtual void SetKeyPoint(uint64_t offset);

    // ---- What the archive and its metadata writer call

    virtual const std::deque<ResidentAttribute>& GetResidentAttributes() = 0;
    virtual const std::deque<NonresidentAttribute>& GetNonresidentAttributes() = 0;
    virtual std::shared_ptr<Mark> GetHashMark() = 0;  // null when there is none, or none that lasts
    virtual uint32_t GetHashRawSize() = 0;
    virtual void FlushNonresident() {}
    virtual void FlushUpdatedHash(OutputStream& /*hashes*/) {}
    virtual void Close() {}
    void SetMemorized() { memorized_ = true; }
    bool IsMemorized() const { return memorized_; }
    // About how many bytes the record will take.
    uint64_t GetMetadataSize();

protected:
    void ResetMetadataSize() { metadata_size_ = 0; }

    OutputArchive& archive_;
    uint64_t id_, parent_id_;
    std::vector<uint64_t> subitem_ids_;

private:
    std::map<uint16_t, uint64_t> links_;
    uint64_t metadata_size_ = 0;  // 0: not computed
    bool memorized_ = false;
};

}  // namespace ArchiveApi
