/*
 * Turns the calls of an archive session into requests for another agent and decodes the replies
 * into results. Open gets a session handle from there, which later requests carry until Close
 * commits or rolls back. Batches can also go in two steps: workers encode them ahead in
 * RequestPrefetch, and SendBatch takes them by handle, paced by the limiter. Open and Cancel agree
 * through a flag and the created handle, under a mutex of their own.
 */
#include "archive/sessions/remote/remote_bridge.h"

#include <condition_variable>

#include "archive/sessions/remote/batch_encoding.h"
#include "archive/sessions/remote/open_encoding.h"
#include "archive/sessions/remote/query_encoding.h"
#include "archive/sessions/remote/remote_blobs.h"
#include "archive/sessions/remote/session_methods.h"
#include "core/common/exception.h"
#include "core/common/optional.h"
#include "core/file/messages.h"
#include "core/threads/system_info.h"
#include "tasks/function_task.h"
#include "tasks/simple_task_workflow.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

constexpr uint64_t kMostPrefetched = 16;
// In bytes, 512 MiB. A read of 3 GiB is cut down to this, so the caller may get less than it asked
// for.
constexpr uint64_t kLargestBlock = 512 << 20;  // a connection refuses packets above 1 GiB

// Requests that are made on workers ahead of their turn.
class RequestPrefetch {
public:
    // Waits while there are too many that nobody has taken.
    uint64_t Add(std::function<RecordBytes()> make_request) {
        workflow_.Start();  // does nothing but the first time
        Common::ThrowIfError(workflow_.GetError());
        uint64_t handle;
        {
            std::unique_lock lock(mutex_);
            // A request counts from its Add until its Take, made or not. With 16 there, the next
            // Add sleeps until another thread takes one or an error comes, so a thread that both
            // adds and takes must not add a 17th first.
            changed_.wait(lock, [this] { return error_ || requests_.size() < kMostPrefetched; });
            Common::ThrowIfError(error_);
            handle = ++last_handle_;
            // The empty entry goes in before the task is pushed: it holds a place within the
            // limit, and Take finds the handle even if no worker has begun.
            requests_[handle];
        }
        workflow_.PushTask(std::make_shared<Concurrency::FunctionTask>(
                               [this, handle, make_request = std::move(make_request)] {
                                   Make(handle, make_request);
                               }),
                           1);
        return handle;
    }

    RecordBytes Take(uint64_t handle) {
        std::unique_lock lock(mutex_);
        // Handles count up from 1 and serve once, since the entry is erased below. The iterator
        // stays valid during the wait: adding or erasing other entries doesn't affect it in a map.
        const auto request = requests_.find(handle);
        Common::CheckExpression(request != requests_.end(),
                                "Delegatee.Pop(batchHandle, prefetchedRequest)");
        // An error ends this wait, too, and is thrown even when the request is ready: after
        // Terminate nothing more is handed out.
        changed_.wait(lock, [&] { return error_ || request->second; });
        Common::ThrowIfError(error_);
        RecordBytes bytes = std::move(*request->second);
        requests_.erase(request);
        // Those who add and those who take sleep on the same condition, so a single wake-up could
        // reach the wrong one.
        changed_.notify_all();
        return bytes;
    }

    // Ends early with an error, which the next call throws.
    void Pause(std::chrono::milliseconds length) {
        std::unique_lock lock(mutex_);
        // Wake-ups meant for other requests don't shorten the pause, because only an error makes
        // the condition true.
        changed_.wait_for(lock, length, [this] { return bool{error_}; });
    }

    // The first error counts.
    void Terminate(const Error& error) {
        const std::lock_guard lock(mutex_);
        if (!error_) error_ = error;
        changed_.notify_all();
    }

private:
    void Make(uint64_t handle, const std::function<RecordBytes()>& make_request) {
        try {
            auto request = make_request();
            const std::lock_guard lock(mutex_);
            requests_[handle] = std::move(request);
            changed_.notify_all();
        } catch (...) {
            Terminate(Common::ConvertAnyExceptionToError());
        }
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    Error error_;
    uint64_t last_handle_ = 0;
    std::map<uint64_t, std::optional<RecordBytes>> requests_;  // null: still to be made

    // The last member, since its workers use the others. They all come at the start: one that could
    // not be had later would leave requests that nobody makes.
    Concurrency::SimpleTaskWorkflow workflow_{
        {{nullptr, std::min<uint64_t>(kMostPrefetched, Common::GetProcessorCount()), false}, {}}};
};

class RemoteSessionBridge final : public ArchiveSessionBridge,
                                  public PrefetchingWriteOperationsBatchSender {
public:
    RemoteSessionBridge(std::unique_ptr<RemoteRequestExecutor> executor,
                        std::shared_ptr<RemotingUtils::SpeedLimitator> limiter)
        : executor_(std::move(executor)), limiter_(std::move(limiter)) {}

    void Open(const String& archive_name, uint32_t mode,
              const ArchiveOpenParameters& parameters) override {
        Common::CheckExpression(session_.IsNull(), "Session.IsNull()");
        uint64_t session = 0;
        Execute(CREATE_SESSION, Out(session));
        // From here on, a Cancel on another thread can name the session, although session_ is
        // still null. One that came earlier is noticed here, before OPEN goes out.
        if (!SetCreatedSession(session)) throw Error(Messages::Canceled);
        ExecuteOrRollBack(OPEN, session, archive_name, mode, parameters);
        session_ = session;
    }

    void Cancel() override {
        uint64_t session;
        {
            // Setting the flag and reading the handle under one lock leaves no gap. Say the agent
            // gave handle 7: if this runs before SetCreatedSession, it reads 0 and Open throws; if
            // it runs after, it reads 7 and sends CANCEL for it.
            const std::lock_guard lock(cancel_mutex_);
            is_cancelled_ = true;
            session = created_session_;
        }
        blobs_.Stop();
        // Without a session the request is empty: the reconnecting executor then starts its time
        // limit but sends nothing.
        executor_->Cancel(session ? MakeRequest(CANCEL, session) : RecordBytes());
    }

    void Close(bool commit) override {
        blobs_.Stop();
        if (!commit) return RollBack(session_.Get());
        ExecuteOrRollBack(CLOSE, session_.Get(), commit);
    }

    // ---- Reading

    uint64_t OpenView(const ItemSelection& selection) override {
        uint64_t view = 0;
        Call(OPEN_VIEW, selection, Out(view));
        return view;
    }
    std::vector<ItemData> ReadNextFrame(uint64_t view, uint32_t count) override {
        ItemFrame frame;
        Call(READ_NEXT_FRAME, view, count, Out(frame));
        return std::move(frame.Items);
    }
    void CancelView(uint64_t view) override { Call(CANCEL_VIEW, view); }
    void CloseView(uint64_t view) override { blobs_.CloseView(view); }

    void ExpectBlobs(uint64_t view, std::span<const BlobName> blobs) override {
        blobs_.Expect(view, blobs);
    }
    uint64_t OpenBlob(uint64_t view, uint64_t item_id, uint8_t tag) override {
        return blobs_.Open(view, {item_id, tag});
    }
    std::unique_ptr<Buffer> ReadNextBlock(uint64_t blob, uint64_t size) override {
        std::vector<uint8_t> bytes;
        Call(READ_NEXT_BLOCK, blob, std::min(size, kLargestBlock), Out(bytes));
        return CreateBufferOverBlob(std::move(bytes));
    }
    std::unique_ptr<Buffer> ReadBlock(uint64_t blob, uint64_t offset, uint64_t size,
                                      bool sequential) override {
        return blobs_.Read(blob, offset, std::min(size, kLargestBlock), sequential);
    }
    void CloseBlob(uint64_t blob) override { blobs_.Close(blob); }

    // ---- Writing

    void OpenStorageItem(const String& storage_name, uint64_t item_handle,
                         const StorageItemOptions& options) override {
        Call(OPEN_STORAGE_ITEM, storage_name, item_handle, options);
    }
    void PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) override {
        Call(PERFORM_BATCH, *batch);
    }
    uint64_t PrefetchBatch(const std::shared_ptr<WriteOperationsBatch>& batch) override {
        // The worker encodes later, so the task holds the handle by value and shares the batch,
        // which must not change until then.
        return prefetch_.Add([session = session_.Get(), batch] {
            return MakeRequest(PERFORM_BATCH, session, *batch);
        });
    }
    void SendBatch(uint64_t prefetched) override {
        try {
            // Waiting on the prefetch instead of sleeping lets Terminate cut the delay short; Take
            // then throws the error.
            prefetch_.Pause(limiter_->Throttle());
            RecordBytes request = prefetch_.Take(prefetched);
            const uint64_t size = request.size();
            limiter_->BeginTransfer();
            const RecordBytes reply = executor_->Execute(std::move(request));
            limiter_->EndTransfer(size);  // before, the system may hold all of it
            DecodeReply(reply);
        } catch (...) {
            // One failed batch stops the rest: threads that wait in Add or Take wake up and throw,
            // as do later calls of these.
            Terminate(Common::ConvertAnyExceptionToError());
            throw;
        }
    }
    void Terminate(const Error& error) override { prefetch_.Terminate(error); }

    void SetWriteSpeed(uint32_t speed) override { Call(SET_WRITE_SPEED, speed); }
    void SetWriteSpeedPercent(uint32_t percent) override { Call(SET_WRITE_SPEED_PERCENT, percent); }

    // ---- Backups

    void DeleteRoots(int64_t first, int64_t last) override {
        blobs_.Finish();
        Call(DELETE_ROOTS, first, last);
    }
    BackupTimes GetDeletableVersions(const BackupTimes& backups) override {
        BackupTimes deletable;
        Call(GET_DELETABLE_VERSIONS, backups, Out(deletable));
        return deletable;
    }
    void DeleteItems(const BackupTimes& backups) override {
        blobs_.Finish();
        Call(DELETE_ITEMS, backups);
    }
    bool CheckItems(const BackupTimes& backups) override {
        bool result = false;
        Call(CHECK_ITEMS, backups, Out(result));
        return result;
    }
    bool Check() override {
        bool result = false;
        Call(CHECK, Out(result));
        return result;
    }

    // ---- What no call is there for

    bool ReplicateItems(const std::vector<ItemUid>&) override { return false; }
    std::shared_ptr<void> GetStorageExtension() override { return nullptr; }

private:
    template <class... Arguments>
    void Execute(SessionMethod method, const Arguments&... arguments) {
        // The arguments are used twice: MakeRequest encodes them, and DecodeReply fills those
        // wrapped in Out from the reply.
        DecodeReply(executor_->Execute(MakeRequest(method, arguments...)), arguments...);
    }
    template <class... Arguments>
    void Call(SessionMethod method, const Arguments&... arguments) {
        Execute(method, session_.Get(), arguments...);
    }

    // Whatever fails, a cancel or the agent, the archive may be open over there, or about to be. It
    // doesn't stay so.
    template <class... Arguments>
    void ExecuteOrRollBack(SessionMethod method, uint64_t session, const Arguments&... arguments) {
        try {
            blobs_.Finish();
            Execute(method, session, arguments...);
        } catch (...) {
            // What goes wrong in the rollback is only traced, so the caller gets the first error.
            Common::TraceExceptionOf([&] { RollBack(session); });
            throw;
        }
    }

    // The calls that are under way are of no use any more, and an agent that has gone isn't waited
    // for.
    void RollBack(uint64_t session) {
        // In the reconnecting executor each Cancel sets the end anew, so CLOSE gets a full
        // connection timeout even long after an earlier cancel. It has to come first: a call that
        // starts uncancelled may go through all its reattempts and ask the user.
        executor_->Cancel({});
        Execute(CLOSE, session, false);
    }

    bool SetCreatedSession(uint64_t session) {
        const std::lock_guard lock(cancel_mutex_);
        created_session_ = session;
        return !is_cancelled_;
    }

    const std::unique_ptr<RemoteRequestExecutor> executor_;
    const std::shared_ptr<RemotingUtils::SpeedLimitator> limiter_;
    Core::Optional<uint64_t> session_;  // once the archive is open
    // Declared after the executor and the session because its initializer uses both. Members go in
    // reverse order, so the executor outlives it.
    RemoteBlobs blobs_{*executor_, session_};

    std::mutex cancel_mutex_;
    bool is_cancelled_ = false;
    uint64_t created_session_ = 0;

    RequestPrefetch prefetch_;
};

}  // namespace

// The bridge takes over the executor and shares the limiter. It has no archive yet: Open must come
// before the calls that name a session.
std::shared_ptr<ArchiveSessionBridge> CreateRemoteSessionBridge(
    std::unique_ptr<RemoteRequestExecutor> executor,
    std::shared_ptr<RemotingUtils::SpeedLimitator> limiter) {
    return std::make_shared<RemoteSessionBridge>(std::move(executor), std::move(limiter));
}

}  // namespace VizOdiziv
