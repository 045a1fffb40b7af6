#pragma once

#include "archive/sessions/session_bridge.h"

namespace VizOdiziv {

// Turns what writers are told into operations, and hands these to the bridge in batches.
//
// Several threads may call it at once, under the rules of ArchiveSession. A call may wait, before
// it does anything, until what was written has gone on. After an error, also one of a single call,
// every later one throws it.
class ClientWriteSession {
public:
    // These open an item or a blob, and give its handle.
    virtual uint64_t OpenStorageItem(const Common::String& storage_name,
                                     const StorageItemOptions& options) = 0;
    virtual uint64_t CreateItem(uint64_t parent, uint32_t rank, const ItemUid& uid,
                                bool is_referenced) = 0;
    virtual uint64_t CreateBlob(uint64_t item, const BlockInfo& blob) = 0;

    virtual void WriteProperties(uint64_t item, uint32_t rank, const PropertyTree& properties) = 0;
    virtual void CreateReference(uint64_t item, const ItemUid& uid) = 0;
    virtual void RemoveChild(uint64_t item, const Common::String& name) = 0;
    virtual void AddItem(uint64_t parent, ChildItemData child) = 0;
    virtual void AddBlob(uint64_t item, const BlobData& blob) = 0;

    // At the position, which the blob is at already when `is_sequential`.
    virtual void WriteToBlob(uint64_t blob, uint64_t position, std::shared_ptr<Buffer> data,
                             bool is_sequential) = 0;
    virtual void TruncateBlob(uint64_t blob, uint64_t size) = 0;

    // Without a commit they are abandoned. An item ends once its blobs and children have.
    virtual void CloseBlob(uint64_t blob, bool commit) = 0;
    virtual void CloseItem(uint64_t item, bool commit) = 0;

    // Ends the session, and refuses all that still comes. With a commit the bridge gets everything
    // first; an item or a blob that is open is an error. Without one what waits is dropped, and
    // nothing is thrown. Afterwards no thread of the session is left.
    virtual void Close(bool commit) = 0;

    virtual void Cancel() = 0;  // on any thread, at any time; waits for nothing

    virtual ~ClientWriteSession() = default;  // closes it without a commit
};

// Batches of about that size; so many of them wait at most, and so do as many bytes of blobs.
std::shared_ptr<ClientWriteSession> CreateBatchingClientWriteSession(
    std::shared_ptr<ArchiveSessionBridge> bridge, uint32_t queue_limit, uint64_t batch_size_limit);

}  // namespace VizOdiziv
