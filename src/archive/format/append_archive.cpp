/*
 * Adds sessions to an archive kept in two files while its earlier items stay readable. The first
 * call that needs the archive opens an Append through GetAppend: an input over the files as they
 * are, and an output that writes the new session against it. Items are looked up in the input and
 * created in the output. Save finishes the output and sets the pair aside, so a later call opens
 * the files anew.
 */
#include "archive/format/append_archive.h"

#include "archive/format/reading/input_facades.h"
#include "archive/format/writing/output_facades.h"

namespace ArchiveApi {
namespace {

std::shared_ptr<OutputItem> GetOutputRoot(OutputArchive& output) {
    return output.GetOrCreateItem(ITEM_ID_ROOT, ITEM_ID_ROOT);
}

// With all items above it, which must stay open as long. Null when it isn't waiting to be written.
std::shared_ptr<Item> OpenPendingItem(OutputArchive& output, uint64_t id) {
    const auto item = output.TakeItem(id);
    if (!item) return {};
    // Goes up by parent ids: for an item 7 whose parent is 3, itself in the root, it takes 7, then
    // 3, then the root, which gets a null parent and ends the recursion.
    return std::make_shared<OutputItemImpl>(
        item, id == ITEM_ID_ROOT ? nullptr : OpenPendingItem(output, item->GetParentId()));
}

}  // namespace

AppendArchiveImpl::AppendArchiveImpl(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                                     uint32_t operation_value)
    : metadata_(std::move(metadata)),
      data_(std::move(data)),
      options_(std::make_shared<Options>(*this, *CheckArchiveOptions(metadata_->RequireIFile()))) {
    options_->SetOperationValue(operation_value);
    if (options_->GetArchiveVersion() == 0) options_->SetArchiveVersion(kDefaultFormatVersion);
}

AppendArchiveImpl::Append::Append(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                                  std::shared_ptr<Options> options)
    : input(metadata->RequireIFile(), &data->RequireIFile(), options) {
    output.emplace(metadata, data, input, options, true);
    input.SetOutputInvalidateItemsSupp(&output->GetInvalidateSupp());
    if (options->IsLastSessionCheck()) input.CheckLastSessionData();
    input.CheckLastSession(true);
}

void AppendArchiveImpl::Append::EndOutput() {
    // The input was given a pointer into the output, so it is cleared before the output is
    // destroyed. ~Append comes here again after Save, when output is already empty.
    input.SetOutputInvalidateItemsSupp(nullptr);
    output.reset();
}

AppendArchiveImpl::Append& AppendArchiveImpl::GetAppend() {
    const std::lock_guard lock(mutex_);
    // If opening throws, append_ stays null and the next call tries again.
    if (!append_) append_ = std::make_unique<Append>(metadata_, data_, options_);
    return *append_;
}

void AppendArchiveImpl::Options::EnableLastSessionCheck() {
    ArchiveOptions::EnableLastSessionCheck();
    const std::lock_guard lock(archive_.mutex_);
    // An archive that isn't open yet is checked later, when Append's constructor sees the flag.
    if (archive_.append_) archive_.append_->input.CheckLastSessionData();
}

uint64_t AppendArchiveImpl::GetNonresidentDataSize() try {
    const std::lock_guard lock(mutex_);
    // After Save the size is known, so asking for it doesn't open the files again.
    if (!append_ && saved_size_) return *saved_size_;
    return GetAppend().output->GetCurrentSize();
} catch (const Common::Error&) {
    return ~uint64_t{0};
}

void AppendArchiveImpl::Save() {
    const std::lock_guard lock(mutex_);
    if (!append_) return;
    append_->output->Finish();
    saved_size_ = append_->output->GetCurrentSize();
    append_->EndOutput();
    // Leaves append_ null, which makes the next GetAppend read the files with the new session in
    // them.
    saved_.push_back(std::move(append_));
}

void AppendArchiveImpl::GiveUp() {
    const std::lock_guard lock(mutex_);
    // append_ stays set, so later calls meet this same output and not a new one.
    if (append_) append_->output->TakeBackAfterFailure();
}

// What lies behind the data that items use may have been freed.
bool AppendArchiveImpl::HasLostData() {
    RiFilesInputArchive& input = GetInput();
    return !input.GetInputDataStreamManager()->HasUnits(0, input.GetDataSize(kDataEnd));
}

// ---- The new session

std::shared_ptr<Item> AppendArchiveImpl::CreateSubitem() {
    const auto root = GetOutputRoot(*GetAppend().output);
    return std::make_shared<OutputItemImpl>(root->CreateSubitem(), root);
}

std::shared_ptr<Item> AppendArchiveImpl::CreateLinkedSubitem(uint64_t link_to) {
    const auto root = GetOutputRoot(*GetAppend().output);
    return std::make_shared<OutputItemImpl>(root->CreateLinkedSubitem(link_to, LINK_VERSION), root);
}

void AppendArchiveImpl::InvalidateItem() { GetAppend().output->StartMetadata(); }

void AppendArchiveImpl::MemorizeItem(Item& item) {
    auto& [input, output] = GetAppend();
    // An item that is open in the input already has a position there, which is handed over; for
    // another the output goes by the id alone.
    if (const auto open_item = input.FindOpenItem(item.GetId()))
        output->SetItemPosition(item.GetId(), open_item->GetRawPosition());
    else
        output->MemorizeItem(item.GetId());
}

std::shared_ptr<Item> AppendArchiveImpl::GetMemorizedItem(uint64_t id) {
    auto& [input, output] = GetAppend();
    // An item still waiting to be written has no record to read, so the output is asked first,
    // then the memorized position, and last the items open in the input.
    if (auto item = OpenPendingItem(*output, id)) return item;
    const UnitPosition position = output->GetMemorizedItemPosition(id);
    return WrapItem(position.IsValid() ? input.GetItemAt(id, position) : input.FindOpenItem(id));
}

// ---- The archive as it was

std::shared_ptr<Item> AppendArchiveImpl::FindSubitem(uint64_t id) {
    RiFilesInputArchive& input = GetInput();
    const std::lock_guard lock(input.GetMutex());
    if (input.GetInvalidateItemsSupp().IsItemInvalidated(id)) return nullptr;
    return WrapItem(input.GetRoot()->FindSubitem(id));
}

}  // namespace ArchiveApi
