/*
 * Collects posted items and writes them in groups, each within one transaction, on a thread that
 * starts with the first full group or in a caller of Finish. One mutex guards the state, and one
 * condition variable tells of its changes: a full group, one that is taken, a write or a Finish
 * that is over, the end. Since WriteGroup gives up the lock while it writes, is_writing_ keeps a
 * second group from starting, which preserves the order of posting.
 */
#include "archive/storages/ranked/items_buffer.h"

#include "archive/items/archive_thread.h"
#include "archive/storages/ranked/local_disk_full.h"
#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

using Items = std::vector<std::shared_ptr<ItemHeader>>;

Common::Error WriteItems(const std::shared_ptr<Data::Connection>& connection, const Items& items) {
    try {
        Data::TransactionScope transaction(connection);
        for (const auto& item : items) item->Close();
        transaction.Commit();
        return {};
    } catch (...) {
        return Common::ConvertAnyExceptionToError();
    }
}

}  // namespace

ItemsBuffer::~ItemsBuffer() {
    if (!thread_) return;
    {
        const std::lock_guard guard(mutex_);
        is_ending_ = true;
    }
    changed_.notify_all();
    thread_->Wait();
}

void ItemsBuffer::Post(std::shared_ptr<ItemHeader> item) {
    std::unique_lock lock(mutex_);
    pending_.push_back(std::move(item));
    if (pending_.size() < limit_) return;
    if (!thread_) thread_ = CreateArchiveThread([this] { Run(); });
    changed_.notify_all();
    // With a limit of 3 the third item wakes the thread, and its poster goes on once fewer than 3
    // are pending. Its own group may still be being written then, so its failure may show up in a
    // later call.
    changed_.wait(lock, [this] { return pending_.size() < limit_; });
    Common::ThrowIfError(ProcessSqliteRankedStorageError(error_));
}

void ItemsBuffer::Finish() {
    std::unique_lock lock(mutex_);
    ++finishing_;
    changed_.wait(lock, [this] { return !is_writing_; });
    WriteGroup(lock, pending_.size());
    --finishing_;
    // The thread doesn't take groups while finishing_ isn't 0, so it must hear of the change.
    changed_.notify_all();
    Common::ThrowIfError(ProcessSqliteRankedStorageError(error_));
}

void ItemsBuffer::Run() {
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] {
            return is_ending_ || (pending_.size() >= limit_ && !is_writing_ && finishing_ == 0);
        });
        if (is_ending_) return;
        WriteGroup(lock, limit_);
    }
}

void ItemsBuffer::WriteGroup(std::unique_lock<std::mutex>& lock, size_t size) {
    const auto end = pending_.begin() + size;
    Items group(std::move_iterator(pending_.begin()), std::move_iterator(end));
    pending_.erase(pending_.begin(), end);
    is_writing_ = true;
    changed_.notify_all();

    // What follows a group that failed would only link items that aren't there.
    Common::Error error = error_;
    lock.unlock();
    if (!error) error = WriteItems(connection_, group);
    // Lets go of the items before the lock is taken again, so that destroying them holds up
    // nobody.
    group.clear();
    lock.lock();
    error_ = std::move(error);
    is_writing_ = false;
    changed_.notify_all();
}

}  // namespace VizOdiziv
