/*
 * Opens an archive for reading and answers for its root item. Versions and attributes of the root
 * come back as empty enumerators, while children are looked up in the input archive under its
 * mutex.
 */
#include "archive/format/read_only_archive.h"

#include "archive/format/reading/input_facades.h"

namespace ArchiveApi {
namespace {

class EmptyItemEnumerator final : public ItemEnumerator {
public:
    bool Next() override { return false; }
    std::shared_ptr<Item> GetItem() override { throw Common::Error(Messages::InvalidApiUsage); }
};

}  // namespace

InputArchiveImpl::InputArchiveImpl(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data)
    : metadata_(std::move(metadata)),
      data_(std::move(data)),
      options_(CheckArchiveOptions(metadata_->RequireIFile())),
      input_(metadata_->RequireIFile(), data_ ? &data_->RequireIFile() : nullptr, options_) {
    // Has to precede the check, so that what is declared invalid during it is recorded.
    input_.SetOutputInvalidateItemsSupp(&invalidation_);
    // Without force, an interrupted session is checked by its metadata alone, a broken one against
    // the data too.
    if (data_) input_.CheckLastSession(false);
}

std::shared_ptr<ItemEnumerator> InputArchiveImpl::EnumLinkedFromItems(uint64_t) {
    return std::make_shared<EmptyItemEnumerator>();
}

std::shared_ptr<ItemEnumerator> InputArchiveImpl::EnumLinkedToItems() {
    return std::make_shared<EmptyItemEnumerator>();
}

std::shared_ptr<AttributeEnumerator> InputArchiveImpl::EnumAttributes(uint32_t) {
    return InputItemImpl(input_.GetRoot()).EnumAttributes(ATTRIBUTE_RESIDENT);
}

std::shared_ptr<Item> InputArchiveImpl::FindSubitem(uint64_t id) {
    const std::lock_guard lock(GetMutex());
    return WrapItem(input_.GetRoot()->FindSubitem(id));
}

}  // namespace ArchiveApi
