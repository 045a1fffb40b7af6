/*
 * Steps through the results of a selection, frame by frame, over a view on the read session. The
 * constructor takes the first item already, so an empty result is at its end from the start. Each
 * item moves out of its frame into shared ownership, and its data readers also get the list of the
 * frame's blobs from that item on.
 */
#include "archive/sessions/client/simple_items_reader.h"

#include "archive/sessions/client/messages.h"
#include "archive/sessions/client/simple_data_reader.h"
#include "core/common/tracing.h"
#include "io/messages.h"

namespace VizOdiziv {
namespace {

// The session, for those who use the view; the last one closes it.
std::shared_ptr<ReadSession> HoldView(std::shared_ptr<ReadSession> session, uint64_t view) {
    // Taken first, because the capture below empties session. The deleter then owns the real
    // pointer, so the session outlives its view.
    ReadSession* const target = session.get();
    return {target, [session = std::move(session), view](ReadSession*) {
                Common::TraceExceptionOf([&] { session->CloseView(view); });
            }};
}

std::shared_ptr<const std::vector<BlobName>> ListBlobs(const std::vector<ItemData>& frame) {
    std::vector<BlobName> blobs;
    // Must keep the order in which TakeNext counts: items with 2, 0 and 3 blobs give 5 names, and
    // those of the third item start at 2.
    for (const ItemData& item : frame)
        for (const BlockInfo& blob : item.Blobs) blobs.push_back({item.Id, blob.Tag});
    return std::make_shared<const std::vector<BlobName>>(std::move(blobs));
}

class SimpleItemsReader final : public ItemsReader {
public:
    // If the first fetch throws, session_ is already complete, and its deleter closes the view.
    SimpleItemsReader(std::shared_ptr<ReadSession> session, const ItemSelection& selection,
                      uint32_t frame_size)
        : view_(session->OpenView(selection)),
          session_(HoldView(std::move(session), view_)),
          frame_size_(frame_size) {
        TakeNext();
    }

    ItemUid GetUid() override { return GetItem()->Uid; }
    uint32_t GetRank() override { return GetItem()->Rank; }
    std::unique_ptr<DataReader> GetDataReader() override {
        return CreateSimpleDataReader(view_, GetItem(), blobs_, session_);
    }
    bool IsValid() override { return item_ != nullptr; }
    void MoveNext() override {
        // Called for its exception: moving on from the end is an error.
        GetItem();
        TakeNext();
    }
    void Cancel() override { session_->CancelView(view_); }

private:
    const std::shared_ptr<const ItemData>& GetItem() const {
        if (!item_) throw Common::Error(Messages::InvalidEnumerator);
        return item_;
    }

    void TakeNext() {
        if (item_) blobs_.First += item_->Blobs.size();
        // Cleared before the fetch, so that a failed one leaves the reader at its end and not on
        // the old item.
        item_ = nullptr;
        if (next_ == frame_.size()) {
            next_ = 0;
            frame_.clear();
            frame_ = session_->ReadNextFrame(view_, frame_size_);
            if (frame_.empty()) return;
            // A new list with First back at 0; data readers of earlier items keep the old one. It
            // has to be made before items are moved out of the frame.
            blobs_ = {ListBlobs(frame_)};
        }
        item_ = std::make_shared<const ItemData>(std::move(frame_[next_++]));
    }

    const uint64_t view_;
    const std::shared_ptr<ReadSession> session_;
    const uint32_t frame_size_;
    std::vector<ItemData> frame_;
    size_t next_ = 0;                       // in the frame
    std::shared_ptr<const ItemData> item_;  // null at the end; its data readers share it
    FollowingBlobs blobs_;                  // from the item on
};

}  // namespace

std::unique_ptr<ItemsReader> CreateSimpleItemsReader(std::shared_ptr<ReadSession> session,
                                                     const ItemSelection& selection,
                                                     uint32_t frame_size) {
    // TakeNext takes an empty frame for the end of the results, so a size of 0 could not be told
    // from it.
    if (frame_size == 0) throw Common::Error(Messages::FrameSizeZero);
    return std::make_unique<SimpleItemsReader>(std::move(session), selection, frame_size);
}

}  // namespace VizOdiziv
