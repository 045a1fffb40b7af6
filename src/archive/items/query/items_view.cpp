/*
 * Runs the queries of a selection and hands out their results with consecutive ids. The
 * constructor validates the selection, starts the queries and moves to the first result; each
 * result taken for a frame then leaves queries_ at the next one or at the end. Readers are kept in
 * the order of the ids, so that OpenBlob finds them by index. The mutex guards position, readers
 * and stored error.
 */
#include "archive/items/query/items_view.h"

#include "archive/items/query/messages.h"
#include "archive/items/query/validate_query.h"
#include "core/common/exception.h"
#include "tasks/joint_canceller.h"

namespace VizOdiziv {
namespace {

// No set means all ranks and has to stay that way. A given set is never empty afterwards, which
// TakeResult relies on when it looks at the first, lowest rank.
std::optional<std::set<uint32_t>> AddComputedRank(std::optional<std::set<uint32_t>> ranks) {
    if (ranks) ranks->insert(kComputedPropertiesRank);
    return ranks;
}

}  // namespace

ItemsView::ItemsView(const BatchQueryProcessorFactory& create_processor,
                     const ItemSelection& selection, const std::weak_ptr<Canceller>& session)
    : ranks_(AddComputedRank(selection.Options.PropertyRanks)),
      keeps_readers_(!IsNonCachingItemsCursor(selection.Options)),
      canceller_(CreateStandardCanceller()),
      session_link_(CreateJointCanceller(session, canceller_)) {
    ValidateItemSelection(selection);
    const auto processor = create_processor();
    for (const ItemQuery& query : selection.Queries)
        if (!processor->AddQuery(query)) throw Common::Error(Messages::QueryNotProcessed);
    queries_ = processor->Process(selection.Options, canceller_);
    FindResult();
}

// Goes on to the next query that has one, if this one has no more.
void ItemsView::FindResult() {
    for (; queries_->IsValid(); queries_->MoveNext(), ++query_index_)
        if (queries_->GetValue()->IsValid()) return;
}

std::vector<ItemData> ItemsView::ReadNextFrame(uint32_t count) {
    const std::lock_guard guard(mutex_);
    Common::ThrowIfError(error_);
    if (!keeps_readers_) readers_.clear();
    std::vector<ItemData> frame;
    try {
        while (frame.size() < count && queries_->IsValid()) TakeResult(frame);
    } catch (...) {
        error_ = Common::ConvertAnyExceptionToError();
        // If the fourth result fails, the three before it are returned and the stored error is
        // thrown by the next call. After a cancel they are dropped.
        if (frame.empty() || canceller_->IsCanceled()) throw;
    }
    return frame;
}

// It is in the frame before the next one is looked for, which may fail.
void ItemsView::TakeResult(std::vector<ItemData>& frame) {
    canceller_->ThrowIfCanceled();
    const auto results = queries_->GetValue();
    const auto result = results->GetValue();
    const auto& reader = result.Reader;

    ItemData item;
    item.Id = next_id_;
    item.Uid = result.GetUid();
    item.Rank = reader->GetRank();
    item.Properties = GatherItemPropertiesByRank(*reader, ranks_);
    item.Properties[kComputedPropertiesRank]["QueryIndex"] = query_index_;
    // Whoever asks only for computed properties has no use for blobs.
    const bool lists_blobs = !ranks_ || *ranks_->begin() <= kLastStoredRank;
    if (lists_blobs) item.Blobs = reader->GetBlobs();

    const bool has_none = lists_blobs && item.Blobs.empty();
    // The null entry keeps one reader per id, which the index in OpenBlob depends on.
    readers_.push_back(has_none ? nullptr : ItemReaderDelegate::FindBlobReader(reader));
    ++next_id_;
    frame.push_back(std::move(item));
    results->MoveNext();
    FindResult();
}

std::shared_ptr<RandomAccessInputStream> ItemsView::OpenBlob(uint64_t item_id, uint8_t tag) {
    std::shared_ptr<ItemReader> reader;
    {
        const std::lock_guard guard(mutex_);
        // With next_id_ at 10 and 3 readers kept, ids 7 to 9 can be opened, and id 8 is
        // readers_[1].
        const uint64_t first_id = next_id_ - readers_.size();
        Common::CheckExpression(first_id <= item_id && item_id < next_id_, "it != container.end()");
        reader = readers_[item_id - first_id];
    }
    return reader ? reader->ReadBlob(tag) : DataReader().ReadBlob(tag);  // which throws
}

}  // namespace VizOdiziv
