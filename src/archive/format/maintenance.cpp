#include "archive/format/maintenance.h"

#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/archive_file.h"
#include "archive/format/writing/output_archive.h"
#include "archive/format/writing/repair.h"
#include "core/common/tracing.h"

namespace ArchiveApi {

using Common::Error;

namespace {

Error Consolidate(OutputArchive& archive) {
    InputArchive& input = archive.GetUsedInputArchive();
    const PreloadSessionResult last = input.GetPreloadSessionResult();
    const MetadataEnd& end = input.GetMetadataEnd();
    if (end.tail != METADATA_GOOD || end.has_gap || (last != SF_FINISHED && last != SF_EMPTY))
        return Error(Messages::MetadataReadError);
    return archive.Consolidate();
}

}  // namespace

Operation::Operation(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                     std::shared_ptr<Stream> target, uint32_t operation_value, Work& work)
    : metadata_(std::move(metadata)),
      data_(std::move(data)),
      target_(std::move(target)),
      work_(work) {
    options_->SetOperationValue(operation_value);
    SetEventHandler(nullptr);
}

void Operation::SetEventHandler(EventHandler handler) {
    event_handler_ = handler ? std::move(handler) : Common::TraceCommonError;
}

void Operation::Stop() { interruption_ = &Messages::OperationStopped; }
void Operation::Cancel() { interruption_ = &Messages::OperationCanceled; }

Error Operation::Execute() {
    if (!interruption_) result_ = DoExecute();

    Error result = result_;
    int32_t level = result ? 4 : 2;
    if (const Common::ErrorText* const interruption = interruption_) {
        result = Error(*interruption).AddReason(result_);
        level = 3;
    }
    event_handler_(level, result);
    return result;
}

Error Operation::DoExecute() try {
    Common::ri_file &metadata_file = metadata_->RequireIFile(), &data_file = data_->RequireIFile();
    uint64_t target_size;
    if (!target_->GetOFile(target_size)) return Error(Messages::InvalidApiUsage);
    // It may have taken its place already, and have new backups.
    if (target_->GetIFile()->GetSize() > target_size) return Error(Messages::InvalidApiUsage);
    if (!target_start_) target_start_ = target_size;
    Common::ThrowIfError(target_->ContinueAt(*target_start_));

    RiFilesInputArchive input(metadata_file, &data_file, options_);
    options_->current_size = input.GetDataSize(TYPE_DATA_NON_RESIDENT);
    OutputArchive output(target_, data_, input, options_, false);
    if (Error error = work_(output)) return error;
    options_->current_size = output.GetCurrentSize();
    return {};
} catch (...) {
    return Common::ConvertCurrentExceptionToError();
}

std::unique_ptr<Operation> CreateConsolidateOperation(std::shared_ptr<Stream> metadata,
                                                      std::shared_ptr<Stream> data,
                                                      std::shared_ptr<Stream> target,
                                                      uint32_t operation_value) {
    return std::make_unique<Operation>(std::move(metadata), std::move(data), std::move(target),
                                       operation_value, Consolidate);
}

std::unique_ptr<Operation> CreateRepairOperation(std::shared_ptr<Stream> metadata,
                                                 std::shared_ptr<Stream> data,
                                                 std::shared_ptr<Stream> target,
                                                 uint32_t operation_value) {
    return std::make_unique<Operation>(std::move(metadata), std::move(data), std::move(target),
                                       operation_value, RepairImpl);
}

}  // namespace ArchiveApi
