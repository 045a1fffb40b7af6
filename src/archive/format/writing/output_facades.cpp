#include "archive/format/writing/output_facades.h"

#include "archive/format/reading/attribute_enumerators.h"
#include "archive/format/reading/input_facades.h"
#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {
namespace {

uint64_t GetLinkedId(const OutputItem& item) {
    const auto link = item.GetLinks().find(LINK_VERSION);
    return link == item.GetLinks().end() ? ITEM_ID_MAX : link->second;
}

std::shared_ptr<Item> OpenLinkedItem(OutputArchive& archive, uint64_t id) {
    return WrapItem(OpenLinkTarget(archive, id));
}

// A child that somebody may be writing, or whose record may be written and the item gone.
class RestrictedOutputItem final : public Item {
public:
    explicit RestrictedOutputItem(OutputItem& item)
        : archive_(item.GetArchive()), id_(item.GetId()), linked_id_(GetLinkedId(item)) {}

    uint64_t GetId() override { return id_; }
    std::shared_ptr<Item> GetLinkedItem() override { return OpenLinkedItem(archive_, linked_id_); }
    std::shared_ptr<Item> Clone() override { return std::make_shared<RestrictedOutputItem>(*this); }

private:
    OutputArchive& archive_;
    uint64_t id_, linked_id_;
};

class OutputItemEnumeratorImpl final : public ItemEnumerator {
public:
    explicit OutputItemEnumeratorImpl(std::shared_ptr<OutputItem> item) : item_(std::move(item)) {}

    bool Next() override { return item_->GetSubitemIds().size() > next_++; }
    std::shared_ptr<Item> GetItem() override {
        const std::vector<uint64_t>& ids = item_->GetSubitemIds();
        if (next_ == 0 || next_ > ids.size()) return nullptr;
        OutputItem* const child = item_->GetArchive().FindItem(ids[next_ - 1]);
        if (!child) throw Common::Error(Messages::InvalidApiUsage);
        return std::make_shared<RestrictedOutputItem>(*child);
    }

private:
    std::shared_ptr<OutputItem> item_;
    size_t next_ = 0;  // behind the current one
};

}  // namespace

std::shared_ptr<Item> OutputItemImpl::CreateSubitem() {
    return std::make_shared<OutputItemImpl>(item_->CreateSubitem(), Clone());
}

std::shared_ptr<Item> OutputItemImpl::CreateLinkedSubitem(uint64_t link_to) {
    return std::make_shared<OutputItemImpl>(item_->CreateLinkedSubitem(link_to, LINK_VERSION),
                                            Clone());
}

std::shared_ptr<Item> OutputItemImpl::GetLinkedItem() {
    return OpenLinkedItem(item_->GetArchive(), GetLinkedId(*item_));
}

void OutputItemImpl::WriteAttribute(uint32_t id, uint32_t kind, const void* data, uint64_t size) {
    const uint32_t flagged_id = ApplyDedublicatedFlag(kind, id);
    if (ClearDedublicatedFlag(kind) == ATTRIBUTE_RESIDENT)
        item_->WriteResidentAttribute(flagged_id, data, size);
    else
        item_->WriteNonResidentAttribute(flagged_id, data, size);
}

void OutputItemImpl::DeriveNonresidentAttributes(Item& source) {
    item_->DeriveNonresidentAttributes(source.GetId());
}

void OutputItemImpl::ResetAttribute(uint32_t id, uint32_t kind) {
    item_->ResetAttribute(ApplyDedublicatedFlag(kind, id), ClearDedublicatedFlag(kind));
}

void OutputItemImpl::AppendAttribute(uint32_t id, uint32_t kind) {
    item_->AppendAttribute(ApplyDedublicatedFlag(kind, id), ClearDedublicatedFlag(kind));
}

std::shared_ptr<ItemEnumerator> OutputItemImpl::EnumSubitems() {
    return std::make_shared<OutputItemEnumeratorImpl>(item_);
}

std::shared_ptr<AttributeEnumerator> OutputItemImpl::EnumAttributes(uint32_t kind) {
    if (ClearDedublicatedFlag(kind) != ATTRIBUTE_RESIDENT)
        throw Common::Error(Messages::InvalidApiUsage);
    return std::make_shared<ResidentAttributeEnumerator>(item_, item_->GetResidentAttributes());
}

}  // namespace ArchiveApi
