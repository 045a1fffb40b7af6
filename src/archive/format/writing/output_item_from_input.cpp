/*
 * Takes over an item of the input archive for the output: the input's item is looked up once and
 * set as the base item, and the getters for attributes and hash forward to it. They keep nothing
 * themselves, so the base item has to be set before they are called.
 */
#include "archive/format/writing/output_item_from_input.h"

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {

void OutputItemFromInput::PreloadFromItem(uint64_t input_parent_id) {
    InputArchive& input = archive_.GetUsedInputArchive();
    std::shared_ptr<InputItem> item = input.FindOpenItem(id_);
    // Only the root is loaded by its own id; another item is found through its parent in the
    // input.
    if (!item)
        item = id_ == ITEM_ID_ROOT ? input.GetItem(id_, input_parent_id)
                                   : input.GetItem(input_parent_id)->FindSubitem(id_);
    if (!item) throw Common::Error(Messages::LibraryInternalError);
    SetBaseItem(item);
}

const std::vector<ResidentAttribute>& OutputItemFromInput::GetResidentAttributes() {
    return GetBaseItem()->GetResidentAttributes();
}
const std::vector<NonresidentAttribute>& OutputItemFromInput::GetNonresidentAttributes() {
    return GetBaseItem()->GetNonresidentAttributes();
}
std::shared_ptr<Mark> OutputItemFromInput::GetHashMark() { return GetBaseItem()->GetHashMark(); }
uint32_t OutputItemFromInput::GetHashRawSize() { return GetBaseItem()->GetHashRawSize(); }

}  // namespace ArchiveApi
