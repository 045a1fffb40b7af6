/*
 * Joins reading, writing and upkeep of one open archive over a single bridge. Reads and upkeep go
 * straight to the bridge, while item writers go through a batching write session that is built on
 * it and left out in read mode. Both sit beside a canceller in a shared block, so a late cancel by
 * the parent still finds them alive. Close ends the pipeline, then the write session, then the
 * bridge, and a session destroyed without it rolls back.
 */
#include "archive/sessions/client/simple_archive_session.h"

#include "archive/places/archive_place.h"
#include "archive/places/messages.h"
#include "archive/sessions/client/simple_item_writer.h"
#include "archive/sessions/client/simple_items_reader.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "io/pipeline_environment.h"
#include "io/transactable.h"

namespace VizOdiziv {
namespace {

using Common::String;
using Concurrency::DataProcessing::Environment;

// Options that are not set fall back to a block size of 256 << 10 = 262,144, a limit of 50
// percent, and memory limits of 64 << 20 = 67,108,864 and 256 << 20 = 268,435,456.
Environment MakePipeline(const PropertyTree& options) {
    return Concurrency::DataProcessing::CreateDataProcessingEnvironment(
        FindTreeProperty<uint64_t>(options, "PipelineBlockSize").value_or(256 << 10),
        FindTreeProperty<uint32_t>(options, "PipelineLimitPercentage").value_or(50),
        FindTreeProperty<uint64_t>(options, "PipelineMinMemoryLimit").value_or(64 << 20),
        FindTreeProperty<uint64_t>(options, "PipelineMaxMemoryLimit").value_or(256 << 20), {});
}

// What a cancel reaches. That of the parent may still be at it when the session has gone.
struct SessionParts final : CancelCallback {
    // The parameter is moved from at once, so the write session is made from the member Bridge.
    // That works because Bridge is declared, and so initialised, before WriteSession.
    SessionParts(std::shared_ptr<ArchiveSessionBridge> bridge, uint32_t mode,
                 const PropertyTree& options)
        : Bridge(std::move(bridge)),
          WriteSession(IsReadMode(mode) ? nullptr
                                        : CreateBatchingClientWriteSession(
                                              Bridge, GetBackupBatchQueueLimit(options),
                                              GetBackupBatchSizeLimit(options))) {}

    // Reached from the parent's canceller as well as from Cancel. Once the own canceller is set,
    // EnsureUsable refuses further work, and only then are the write session and the bridge
    // interrupted.
    void OnCancel() override {
        OwnCanceller->Cancel();
        if (WriteSession) WriteSession->Cancel();
        Bridge->Cancel();
    }

    const std::shared_ptr<Canceller> OwnCanceller = CreateStandardCanceller();
    const std::shared_ptr<ArchiveSessionBridge> Bridge;
    const std::shared_ptr<ClientWriteSession> WriteSession;  // null where the archive is only read
};

class SimpleArchiveSession final : public ArchiveSession, Transactable {
public:
    SimpleArchiveSession(std::shared_ptr<ArchiveSessionBridge> bridge, const String& archive_name,
                         uint32_t mode, const ArchiveOpenParameters& parameters,
                         std::shared_ptr<Canceller> parent_canceller)
        : mode_(mode),
          options_(parameters),
          parts_(std::make_shared<SessionParts>(std::move(bridge), mode, options_.SessionOptions)),
          parent_canceller_(std::move(parent_canceller)),
          registration_(parent_canceller_->RegisterCancelCallback(parts_)) {
        // Follows the registration, so that a cancel by the parent reaches the bridge even while
        // it is opening.
        parts_->Bridge->Open(archive_name, mode_, options_);
    }
    // Has to be called here: once the base destructor runs, neither this class's Finalize nor its
    // members can be reached.
    ~SimpleArchiveSession() override { Rollback(); }

    // The reader opens its view and fetches the first frame while it is constructed, so a bad
    // selection can fail in this call already.
    std::unique_ptr<ItemsReader> SelectItems(const ItemSelection& selection) override {
        return CreateSimpleItemsReader(GetBridge(), selection,
                                       GetRestoreItemsFrameSize(options_.SessionOptions));
    }
    std::unique_ptr<ItemWriter> CreateItemWriter(const String& storage_name,
                                                 const StorageItemOptions& options) override {
        EnsureUsable();
        if (!parts_->WriteSession) throw Common::Error(Messages::ArchiveReadOnly);
        return CreateSimpleItemWriter(parts_->WriteSession, storage_name, options, mode_);
    }

    BackupTimes GetDeletableVersions(const BackupTimes& backups) override {
        return GetBridge()->GetDeletableVersions(backups);
    }
    void DeleteItems(const BackupTimes& backups) override { GetBridge()->DeleteItems(backups); }
    bool CheckItems(const BackupTimes& backups) override {
        return GetBridge()->CheckItems(backups);
    }
    bool Check() override { return GetBridge()->Check(); }
    bool ReplicateItems(const std::vector<ItemUid>& items) override {
        return GetBridge()->ReplicateItems(items);
    }
    void SetWriteSpeed(uint32_t speed) override { GetBridge()->SetWriteSpeed(speed); }
    void SetWriteSpeedPercent(uint32_t percent) override {
        GetBridge()->SetWriteSpeedPercent(percent);
    }

    void Cancel() override { parts_->OnCancel(); }
    // An error of the pipeline throws before anything is committed, which leaves the end of the
    // session to a rollback.
    void Close() override {
        EnsureUsable();
        if (pipeline_) {
            pipeline_->Workflow->Stop();
            Common::ThrowIfError(pipeline_->Workflow->GetError());
        }
        // Must come before Commit, since Finalize(true) closes nothing but the bridge.
        if (parts_->WriteSession) parts_->WriteSession->Close(true);
        Commit();
    }

    const ArchiveOpenParameters& GetOptions() override {
        EnsureActive();
        return options_;
    }
    // Builds the pipeline at the first call and returns the same one from then on. It is kept only
    // after Start has returned, so a failed start leaves pipeline_ empty for the next call.
    Environment& GetPipeline() override {
        EnsureActive();
        if (!pipeline_) {
            const Environment pipeline = MakePipeline(options_.SessionOptions);
            pipeline.Workflow->Start();  // once: another start would forget an error
            pipeline_ = pipeline;
        }
        return *pipeline_;
    }
    std::shared_ptr<void> GetStorageExtension() override {
        return parts_->Bridge->GetStorageExtension();
    }

private:
    void EnsureUsable(Common::Here here = {}) const {
        EnsureActive(here);
        parts_->OwnCanceller->ThrowIfCanceled(here);
    }
    const std::shared_ptr<ArchiveSessionBridge>& GetBridge(Common::Here here = {}) const {
        EnsureUsable(here);
        return parts_->Bridge;
    }

    // Item writers may live on, and even wait in the write session: it ends here all the same. Its
    // worker may have to wait in the bridge until that is closed.
    void Finalize(bool commit) override {
        // With commit, Close has ended the write session already, and in read mode there is none,
        // so the bridge alone is left.
        if (commit || !parts_->WriteSession) return parts_->Bridge->Close(commit);
        parts_->WriteSession->Cancel();
        // A failure here is only traced, so that the write session is closed in any case.
        Common::TraceExceptionOf([this] { parts_->Bridge->Close(false); });
        parts_->WriteSession->Close(false);
    }

    const uint32_t mode_;
    const ArchiveOpenParameters options_;
    const std::shared_ptr<SessionParts> parts_;
    const std::shared_ptr<Canceller> parent_canceller_;  // nobody else may keep it
    // Declared after the parts and the parent's canceller, so it is made from them and is gone
    // before they are.
    const Registration<CancelCallback> registration_;
    std::optional<Environment> pipeline_;
};

}  // namespace

std::unique_ptr<ArchiveSession> CreateSimpleArchiveSession(
    std::shared_ptr<ArchiveSessionBridge> bridge, const String& archive_name, uint32_t mode,
    const ArchiveOpenParameters& parameters, std::shared_ptr<Canceller> canceller) {
    return std::make_unique<SimpleArchiveSession>(std::move(bridge), archive_name, mode, parameters,
                                                  std::move(canceller));
}

}  // namespace VizOdiziv
