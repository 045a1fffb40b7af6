#pragma once

#include <condition_variable>

#include "archive/storages/ranked/pending_item.h"
#include "core/threads/thread.h"

namespace VizOdiziv {

// Writes the rows of items in the order in which they are posted, each group of `limit` in one
// transaction, on a thread of its own.
//
// When a group fails, the backup misses items, so nothing more is written. The error is thrown by
// each Post that fills a group, and by each Finish.
class ItemsBuffer {
public:
    ItemsBuffer(std::shared_ptr<Data::Connection> connection, size_t limit)
        : connection_(std::move(connection)), limit_(limit) {}
    ~ItemsBuffer();  // what isn't written is dropped

    // Any thread. Who fills a group waits until the thread has taken it.
    void Post(std::shared_ptr<ItemHeader> item);

    void Finish();  // writes what is posted so far; more may follow

private:
    void Run();

    // Takes the first of the pending items and writes them, while the lock is given up.
    void WriteGroup(std::unique_lock<std::mutex>& lock, size_t size);

    const std::shared_ptr<Data::Connection> connection_;
    const size_t limit_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::shared_ptr<ItemHeader>> pending_;
    std::shared_ptr<Common::ThreadAccessor> thread_;  // null until a group is full
    bool is_writing_ = false;
    size_t finishing_ = 0;  // calls of Finish, which go before the thread
    bool is_ending_ = false;
    Common::Error error_;  // of the group that failed
};

}  // namespace VizOdiziv
