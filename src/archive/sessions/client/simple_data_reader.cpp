/*
 * Serves the data of one item: properties come from what its frame already brought, and blobs are
 * read block by block through the read session. Opening a blob first tells the session which blobs
 * of the frame come from there on. The reader and its streams each share the session, so a stream
 * may outlive the reader that made it.
 */
#include "archive/sessions/client/simple_data_reader.h"

#include <algorithm>
#include <ranges>

#include "core/common/tracing.h"

namespace VizOdiziv {
namespace {

class SessionBlobStream final : public RandomAccessInputStream {
public:
    // If OpenBlob throws, the destructor does not run, so CloseBlob is called only for a handle
    // that was really given out.
    SessionBlobStream(std::shared_ptr<ReadSession> session, uint64_t view, uint64_t item_id,
                      uint8_t tag)
        : session_(std::move(session)), blob_(session_->OpenBlob(view, item_id, tag)) {}

    ~SessionBlobStream() override {
        Common::TraceExceptionOf([this] { session_->CloseBlob(blob_); }, 4);
    }

    // Moves on by what came back and not by what was asked for: a read of 100 at position 0 that
    // yields 60 makes the next one start at 60.
    std::unique_ptr<Buffer> Read(uint64_t size) override {
        auto block = session_->ReadBlock(blob_, position_, size, true);
        position_ += block->GetDataSize();
        return block;
    }
    // Leaves position_ alone, so it can be mixed with Read.
    std::unique_ptr<Buffer> PRead(uint64_t offset, uint64_t size) override {
        return session_->ReadBlock(blob_, offset, size, false);
    }
    uint64_t GetPosition() override { return position_; }
    void SetPosition(uint64_t position) override { position_ = position; }

private:
    const std::shared_ptr<ReadSession> session_;
    const uint64_t blob_;
    uint64_t position_ = 0;
};

class SimpleDataReader final : public DataReader {
public:
    SimpleDataReader(uint64_t view, std::shared_ptr<const ItemData> item, FollowingBlobs blobs,
                     std::shared_ptr<ReadSession> session)
        : view_(view),
          item_(std::move(item)),
          blobs_(std::move(blobs)),
          session_(std::move(session)) {}

    std::vector<uint32_t> GetPropertyRanks() const override {
        const auto ranks = std::views::keys(item_->Properties);
        return {ranks.begin(), ranks.end()};
    }
    std::vector<BlockInfo> GetBlobs() const override { return item_->Blobs; }
    // Replaces the whole tree with the stored set; ranks that the frame did not bring are left to
    // the base class.
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        const auto found = item_->Properties.find(rank);
        if (found == item_->Properties.end()) return DataReader::ReadProperties(rank, properties);
        properties = found->second;
    }
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override {
        const auto blob = std::ranges::find(item_->Blobs, tag, &BlockInfo::Tag);
        if (blob == item_->Blobs.end()) return DataReader::ReadBlob(tag);
        // Blobs are counted over the whole frame: if those of this item start at 5 and the tag is
        // its third, the place is 5 + 2 = 7, and the session is told of number 7 and all after it.
        const size_t place = blobs_.First + (blob - item_->Blobs.begin());
        session_->ExpectBlobs(view_, std::span(*blobs_.Frame).subspan(place));
        return std::make_shared<SessionBlobStream>(session_, view_, item_->Id, tag);
    }
    bool HasProperties(uint32_t rank) const override { return item_->Properties.contains(rank); }

private:
    const uint64_t view_;
    const std::shared_ptr<const ItemData> item_;
    const FollowingBlobs blobs_;
    const std::shared_ptr<ReadSession> session_;
};

}  // namespace

std::unique_ptr<DataReader> CreateSimpleDataReader(uint64_t view,
                                                   std::shared_ptr<const ItemData> item,
                                                   FollowingBlobs blobs,
                                                   std::shared_ptr<ReadSession> session) {
    return std::make_unique<SimpleDataReader>(view, std::move(item), std::move(blobs),
                                              std::move(session));
}

}  // namespace VizOdiziv
