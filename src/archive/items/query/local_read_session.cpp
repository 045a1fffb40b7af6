/*
 * Keeps the open views and blob streams of a session under handles and passes calls on to them.
 * The tables are touched only under the mutex, after a check that the session isn't disposed. The
 * work itself is done without the lock, on a shared_ptr copied from the table, so an object closed
 * by another thread lives until the call on it returns.
 */
#include "archive/items/query/local_read_session.h"

#include "core/common/exception.h"

namespace VizOdiziv {

LocalReadSession::LocalReadSession(BatchQueryProcessorFactory create_processor,
                                   std::shared_ptr<Canceller> canceller,
                                   std::shared_ptr<HandleGenerator> handles)
    : canceller_(std::move(canceller)),
      handles_(std::move(handles)),
      create_processor_(std::move(create_processor)) {}

template <class Object>
std::shared_ptr<Object> LocalReadSession::Find(const Table<Object>& table, uint64_t handle,
                                               Common::Here here) {
    const std::lock_guard guard(mutex_);
    validity_.EnsureNotDisposed(here);
    const auto found = table.find(handle);
    Common::CheckExpression(found != table.end(), "it != container.end()", here);
    return found->second;
}

// What a session gets that was disposed meanwhile ends with this call.
template <class Object>
uint64_t LocalReadSession::Add(Table<Object>& table, std::shared_ptr<Object> object) {
    const std::lock_guard guard(mutex_);
    validity_.EnsureNotDisposed();
    const uint64_t handle = handles_->Generate();
    table.emplace(handle, std::move(object));
    return handle;
}

template <class Object>
void LocalReadSession::Remove(Table<Object>& table, uint64_t handle) {
    // Declared before the guard, so it is destroyed after the unlock: the last reference may go
    // here, and the object must not end under the mutex. An unknown handle leaves it empty.
    typename Table<Object>::node_type removed;
    const std::lock_guard guard(mutex_);
    validity_.EnsureNotDisposed();
    removed = table.extract(handle);
}

uint64_t LocalReadSession::OpenView(const ItemSelection& selection) {
    BatchQueryProcessorFactory create_processor;
    {
        const std::lock_guard guard(mutex_);
        validity_.EnsureNotDisposed();
        // A copy, since Dispose may empty the member while the view is being built without the
        // lock.
        create_processor = create_processor_;
    }
    return Add(views_, std::make_shared<ItemsView>(create_processor, selection, canceller_));
}

std::vector<ItemData> LocalReadSession::ReadNextFrame(uint64_t view, uint32_t count) {
    return Find(views_, view)->ReadNextFrame(count);
}

void LocalReadSession::CancelView(uint64_t view) { Find(views_, view)->Cancel(); }

void LocalReadSession::CloseView(uint64_t view) { Remove(views_, view); }

uint64_t LocalReadSession::OpenBlob(uint64_t view, uint64_t item_id, uint8_t tag) {
    return Add(blobs_, Find(views_, view)->OpenBlob(item_id, tag));
}

std::unique_ptr<Buffer> LocalReadSession::ReadNextBlock(uint64_t blob, uint64_t size) {
    return Find(blobs_, blob)->Read(size);
}

std::unique_ptr<Buffer> LocalReadSession::ReadBlock(uint64_t blob, uint64_t offset, uint64_t size,
                                                    bool sequential) {
    const auto stream = Find(blobs_, blob);
    if (!sequential) return stream->PRead(offset, size);
    // Setting the position and reading are two separate steps, so another thread reading the same
    // blob could move the position in between.
    stream->SetPosition(offset);
    return stream->Read(size);
}

void LocalReadSession::CloseBlob(uint64_t blob) { Remove(blobs_, blob); }

void LocalReadSession::Dispose() {
    if (!validity_.Dispose()) return;
    BatchQueryProcessorFactory create_processor;
    Table<ItemsView> views;
    Table<RandomAccessInputStream> blobs;
    // The guard comes last for the same reason as in Remove: the swapped-out factory and tables
    // are destroyed once the mutex is free.
    const std::lock_guard guard(mutex_);
    create_processor.swap(create_processor_);
    views.swap(views_);
    blobs.swap(blobs_);
}

}  // namespace VizOdiziv
