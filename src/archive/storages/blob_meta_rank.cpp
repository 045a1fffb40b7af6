#include "archive/storages/blob_meta_rank.h"

#include <algorithm>

#include "archive/items/readers/item_reader_decorators.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kStoredRank = 255;
constexpr uint32_t kOldClientRank = 0x10001;

uint32_t GetStoredRank(uint32_t rank) { return rank == kOldClientRank ? kStoredRank : rank; }

class ConvertingBlobMetaRankItemReader final : public ChildrenDecoratingItemReader {
public:
    explicit ConvertingBlobMetaRankItemReader(std::shared_ptr<ItemReader> item)
        : ChildrenDecoratingItemReader(std::move(item), CreateConvertingBlobMetaRankItemReader) {}

    std::vector<uint32_t> GetPropertyRanks() const override {
        auto ranks = reader_->GetPropertyRanks();
        std::ranges::replace(ranks, kStoredRank, kOldClientRank);
        return ranks;
    }
    bool HasProperties(uint32_t rank) const override {
        return rank != kStoredRank && reader_->HasProperties(GetStoredRank(rank));
    }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(GetStoredRank(rank), properties);
    }
};

class ConvertingBlobMetaRankItemWriter final : public ItemWriterDelegate {
public:
    using ItemWriterDelegate::ItemWriterDelegate;

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        writer_->WriteProperties(GetStoredRank(rank), properties);
    }
    // By CreateChild, so that the child's properties are converted, too.
    void AddChild(const ChildItemData& child) override { ItemWriter::AddChild(child); }
    std::shared_ptr<ItemWriter> WrapChild(std::shared_ptr<ItemWriter> child, uint32_t,
                                          const ItemUid&) override {
        return CreateConvertingBlobMetaRankItemWriter(std::move(child));
    }
};

}  // namespace

std::shared_ptr<ItemReader> CreateConvertingBlobMetaRankItemReader(
    std::shared_ptr<ItemReader> item) {
    return std::make_shared<ConvertingBlobMetaRankItemReader>(std::move(item));
}

std::shared_ptr<ItemWriter> CreateConvertingBlobMetaRankItemWriter(
    std::shared_ptr<ItemWriter> item) {
    return std::make_shared<ConvertingBlobMetaRankItemWriter>(std::move(item));
}

}  // namespace VizOdiziv
