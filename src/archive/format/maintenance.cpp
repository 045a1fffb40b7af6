/*
 * Runs work on whole archives: consolidating into a new file, freeing unneeded data, and checks.
 * Consolidation and repair each return an Operation that holds its streams and a work function;
 * nothing is read until Execute, which opens the input, builds an output archive on the target and
 * hands that to the work. FreeUnusedData and EnsureMetadataWhole act at once on the caller's
 * streams and throw, where an Operation gives its errors as a result. Apart from repair, each
 * first asks EnsureEnded whether the last session can be relied on.
 */
#include "archive/format/maintenance.h"

#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/archive_file.h"
#include "archive/format/writing/freed_space.h"
#include "archive/format/writing/kept_items.h"
#include "archive/format/writing/output_archive.h"
#include "archive/format/writing/repair.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/checked_operations.h"

namespace ArchiveApi {

using Common::Error;

namespace {

// Damage is told where it has taken something from an item.
void EnsureEnded(InputArchive& input) {
    // An archive without sessions passes, so callers that need one must test for SF_EMPTY
    // themselves.
    const PreloadSessionResult last = input.GetPreloadSessionResult();
    if (input.GetMetadataEnd().revert_count != 0 || (last != SF_FINISHED && last != SF_EMPTY))
        throw Error(Messages::MetadataReadError);
}

}  // namespace

Operation::Operation(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                     std::shared_ptr<Stream> target, Work work)
    : metadata_(std::move(metadata)),
      data_(std::move(data)),
      target_(std::move(target)),
      work_(std::move(work)) {
    SetEventHandler(nullptr);
}

void Operation::SetEventHandler(EventHandler handler) {
    // There is a handler at all times, so Execute calls it without a test for null.
    event_handler_ = handler ? std::move(handler) : Common::TraceCommonError;
}

// Only the address of the text is stored, which one atomic write can do from any thread. Of
// several calls the last one counts.
void Operation::Stop() { interruption_ = &Messages::OperationStopped; }
void Operation::Cancel() { interruption_ = &Messages::OperationCanceled; }

Error Operation::Execute() {
    // When skipped, result_ is still that of the call before, or empty if there was none.
    if (!interruption_) result_ = DoExecute();

    Error result = result_;
    int32_t level = result ? 4 : 2;
    // Read again after the work, to notice a stop that came meanwhile. The interruption goes into
    // the copy only; result_ keeps the outcome of the work, which becomes the reason.
    if (const Common::ErrorText* const interruption = interruption_) {
        result = Error(*interruption).AddReason(result_);
        level = 3;
    }
    event_handler_(level, result);
    return result;
}

// The try block spans the whole function, so exceptions from opening the streams and from the work
// become the result too.
Error Operation::DoExecute() try {
    Common::ri_file &metadata_file = metadata_->RequireIFile(), &data_file = data_->RequireIFile();
    uint64_t target_size;
    if (!target_->GetOFile(target_size)) return Error(Messages::InvalidApiUsage);
    // It may have taken its place already, and have new backups.
    if (target_->GetIFile()->GetSize() > target_size) return Error(Messages::InvalidApiUsage);
    // Kept from the first run on. If the target was empty then and that run wrote 500 bytes, the
    // next still continues at 0 and not at 500.
    if (!target_start_) target_start_ = target_size;
    Common::ThrowIfError(target_->ContinueAt(*target_start_));

    RiFilesInputArchive input(metadata_file, &data_file, options_);
    options_->current_size = input.GetDataSize(TYPE_DATA_NON_RESIDENT);
    // Declared after the input that it uses, and so destroyed before it.
    OutputArchive output(target_, data_, input, options_, false);
    // After an error the options still have the data size of the input, not of what was written.
    if (Error error = work_(output)) return error;
    options_->current_size = output.GetCurrentSize();
    return {};
} catch (...) {
    return Common::ConvertCurrentExceptionToError();
}

std::unique_ptr<Operation> CreateConsolidateOperation(std::shared_ptr<Stream> metadata,
                                                      std::shared_ptr<Stream> data,
                                                      std::shared_ptr<Stream> target,
                                                      std::optional<uint64_t> used_data_size) {
    return std::make_unique<Operation>(std::move(metadata), std::move(data), std::move(target),
                                       [used_data_size](OutputArchive& archive) {
                                           // Runs inside Execute, where the exception turns into
                                           // the result, and before Consolidate starts.
                                           EnsureEnded(archive.GetUsedInputArchive());
                                           return archive.Consolidate(used_data_size);
                                       });
}

uint64_t FreeUnusedData(Stream& metadata, Stream& data) {
    uint64_t size;
    Common::o_file* const metadata_file = metadata.GetOFile(size);
    // Must come second: both calls fill the same variable, and the sparser below needs the size of
    // the data file.
    Common::o_file* const data_file = data.GetOFile(size);
    if (!metadata_file || !data_file) throw Error(Messages::InvalidApiUsage);
    // What is read may lie in the cache only. After a power cut, backups would be there again whose
    // data is gone.
    Common::CheckedFlush(*metadata_file);

    RiFilesInputArchive input(metadata.RequireIFile(), &data.RequireIFile(),
                              std::make_shared<ArchiveOptions>());
    EnsureEnded(input);
    if (input.GetPreloadSessionResult() == SF_EMPTY) return 0;
    // Nobody can tell which items a lost one has used. The next deletion finds their data.
    if (input.GetMetadataEnd().is_damaged) return input.GetDataSize(TYPE_DATA_NON_RESIDENT);
    const ItemTable items(input);
    const KeptItems kept(input, items);
    // The sparser's test looks into the kept items by reference, so they have to live until the
    // blocks are done.
    BlockSparser sparser(input, items, *data_file, size,
                         [&](uint64_t id) { return kept.Contains(id); });
    sparser.SparseBlocks();
    return sparser.GetUsedSize();
}

// Stricter than EnsureEnded: damage that took nothing from an item is refused as well, and so is
// an archive without sessions. No data file is opened.
void EnsureMetadataWhole(Stream& metadata) {
    RiFilesInputArchive input(metadata.RequireIFile(), nullptr, std::make_shared<ArchiveOptions>());
    EnsureEnded(input);
    if (input.GetMetadataEnd().is_damaged || input.GetPreloadSessionResult() == SF_EMPTY)
        throw Error(Messages::MetadataReadError);
}

std::unique_ptr<Operation> CreateRepairOperation(std::shared_ptr<Stream> metadata,
                                                 std::shared_ptr<Stream> data,
                                                 std::shared_ptr<Stream> target) {
    return std::make_unique<Operation>(std::move(metadata), std::move(data), std::move(target),
                                       RepairImpl);
}

}  // namespace ArchiveApi
