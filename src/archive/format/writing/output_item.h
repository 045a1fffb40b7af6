#pragma once

#include "archive/format/reading/input_archive.h"
#include "archive/format/writing/nonresident_writer.h"

namespace ArchiveApi {

class StoredItem;

// An item of the session that is being written. The archive owns it, and hands out handles; when
// the last one goes, the item is closed, and its record is written with the next flush.
//
// What writes is refused with InvalidApiUsage here: by items that are taken over from the input.
class OutputItem {
public:
    OutputItem(OutputArchive& archive, uint64_t id, uint64_t parent_id)
        : archive_(archive), id_(id), parent_id_(parent_id) {}
    virtual ~OutputItem() = default;
    OutputItem(const OutputItem&) = delete;

    uint64_t GetId() const { return id_; }
    uint64_t GetParentId() const { return parent_id_; }
    OutputArchive& GetArchive() const { return archive_; }
    // The item of the input that this is a new version of, or null.
    const std::shared_ptr<InputItem>& GetBaseItem() const { return base_item_; }
    void SetBaseItem(std::shared_ptr<InputItem> item) { base_item_ = std::move(item); }

    // The children whose records are not written yet, in the order in which they came.
    std::vector<uint64_t>& GetSubitemIds() { return subitem_ids_; }
    const std::map<uint16_t, uint64_t>& GetLinks() const { return links_; }
    // InvalidApiUsage for a second link of a policy, and for one to the root.
    void SetLink(uint64_t linked_id, uint16_t policy);

    // ---- Writing

    virtual std::shared_ptr<OutputItem> CreateSubitem();
    virtual std::shared_ptr<OutputItem> CreateLinkedSubitem(uint64_t link_to, uint16_t policy);
    virtual void WriteResidentAttribute(uint32_t id, const void* data, uint64_t size);
    virtual void WriteNonResidentAttribute(uint32_t id, const void* data, uint64_t size);
    virtual void DeriveNonresidentAttributes(uint64_t source_id);
    virtual void ResetAttribute(uint32_t id, uint32_t type);
    virtual void AppendAttribute(uint32_t id, uint32_t type);
    virtual void SetKeyPoint(uint64_t offset);

    // ---- What the archive and its metadata writer call

    // The record, if the input has it. Else it is made of what the next ones give.
    virtual const StoredItem* GetStoredItem() const { return nullptr; }
    virtual const std::vector<ResidentAttribute>& GetResidentAttributes();
    virtual const std::vector<NonresidentAttribute>& GetNonresidentAttributes();
    virtual std::shared_ptr<Mark> GetHashMark() { return {}; }  // null also for one that won't last
    virtual uint32_t GetHashRawSize() { return 0; }
    virtual void FlushNonresident() {}
    virtual void FlushUpdatedHash(OutputStream& /*hashes*/) {}
    virtual void Close() {}
    // About how many bytes the record will take.
    uint64_t GetMetadataSize();

protected:
    OutputArchive& archive_;
    uint64_t id_, parent_id_;
    std::vector<uint64_t> subitem_ids_;

private:
    std::shared_ptr<InputItem> base_item_;
    std::map<uint16_t, uint64_t> links_;
};

// An item of the input that this session links to; null for others.
std::shared_ptr<InputItem> OpenLinkTarget(OutputArchive& archive, uint64_t id);

// An item that is new, or a new version of an item of the input.
class OutputItemCommon final : public OutputItem {
public:
    using OutputItem::OutputItem;

    std::shared_ptr<OutputItem> CreateSubitem() override;
    // With LINK_VERSION, data that did not change is not stored again.
    std::shared_ptr<OutputItem> CreateLinkedSubitem(uint64_t link_to, uint16_t policy) override;

    // Both append to the attribute, or begin it. A resident one takes at most kMostResidentSize.
    void WriteResidentAttribute(uint32_t id, const void* data, uint64_t size) override;
    void WriteNonResidentAttribute(uint32_t id, const void* data, uint64_t size) override {
        nonresident_.Write(id, static_cast<const uint8_t*>(data), size);
    }
    // Gives this item the non-resident attributes of another one that is open, here or in the
    // input, without copying data. It must have none yet.
    void DeriveNonresidentAttributes(uint64_t source_id) override;
    void ResetAttribute(uint32_t id, uint32_t type) override;
    void AppendAttribute(uint32_t id, uint32_t type) override;
    void SetKeyPoint(uint64_t offset) override { nonresident_.SetKeyPoint(offset); }

    const std::vector<ResidentAttribute>& GetResidentAttributes() override { return resident_; }
    const std::vector<NonresidentAttribute>& GetNonresidentAttributes() override {
        return nonresident_.GetAttributes();
    }
    std::shared_ptr<Mark> GetHashMark() override { return nonresident_.GetHashMark(); }
    uint32_t GetHashRawSize() override { return nonresident_.GetHashRawSize(); }
    void FlushNonresident() override { nonresident_.Flush(); }
    void FlushUpdatedHash(OutputStream& hashes) override { nonresident_.FlushUpdatedHash(hashes); }
    void Close() override;

private:
    std::vector<ResidentAttribute> resident_;
    NonresidentWriter nonresident_{*this};
    bool closed_ = false;
};

}  // namespace ArchiveApi
