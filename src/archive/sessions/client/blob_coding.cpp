/*
 * Puts a coding step between the users of blobs and their storage: the writer encodes contents on
 * the way in, the reader decodes them on the way out, and properties pass through untouched. A
 * writer wraps the children below it with the same encoder, so one serves a whole subtree. The two
 * sides share no state, so the caller must pair the decoder with the encoder that the blobs were
 * written with.
 */
#include "archive/sessions/client/blob_coding.h"

#include "io/streams/forward_only_streams.h"

namespace VizOdiziv {
namespace {

class EncodingItemWriter final : public ItemWriterDelegate {
public:
    EncodingItemWriter(std::shared_ptr<ItemWriter> writer,
                       std::shared_ptr<const BlobEncoder> encoder)
        : ItemWriterDelegate(std::move(writer)), encoder_(std::move(encoder)) {}

    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override {
        // The encoder gives a plain OutputStream, so the stub supplies the random access type that
        // the interface asks for.
        return CreateRandomAccessOutputStreamStub(encoder_->Encode(writer_->CreateBlob(blob)));
    }
    void WriteBlob(const BlobData& blob) override {
        writer_->WriteBlob({blob.Tag, encoder_->Encode(*blob.Data)});
    }
    // Without this, the blobs of child items would be stored unencoded.
    std::shared_ptr<ItemWriter> WrapChild(std::shared_ptr<ItemWriter> child, uint32_t,
                                          const ItemUid&) override {
        return CreateEncodingItemWriter(std::move(child), encoder_);
    }
    void AddChild(const ChildItemData& child) override {
        // A child without a blob has nothing to encode. Any other is rebuilt field by field, since
        // the argument is const: a field that ChildItemData gains must be copied here too, or it
        // gets lost.
        if (!child.Blob) return writer_->AddChild(child);
        writer_->AddChild({child.Rank, child.Uid, child.Properties,
                           BlobData{child.Blob->Tag, encoder_->Encode(*child.Blob->Data)}});
    }

private:
    const std::shared_ptr<const BlobEncoder> encoder_;
};

class DecodingDataReader final : public DataReader {
public:
    DecodingDataReader(std::shared_ptr<DataReader> reader, BlobDecoder decoder)
        : reader_(std::move(reader)), decoder_(std::move(decoder)) {}

    std::vector<uint32_t> GetPropertyRanks() const override { return reader_->GetPropertyRanks(); }
    // Describes the blobs as they are stored; nothing is adjusted to the decoded data.
    std::vector<BlockInfo> GetBlobs() const override { return reader_->GetBlobs(); }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(rank, properties);
    }
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override {
        return CreateRandomAccessInputStreamStub(decoder_(reader_->ReadBlob(tag)));
    }
    bool HasProperties(uint32_t rank) const override { return reader_->HasProperties(rank); }

private:
    const std::shared_ptr<DataReader> reader_;
    const BlobDecoder decoder_;
};

}  // namespace

std::shared_ptr<ItemWriter> CreateEncodingItemWriter(std::shared_ptr<ItemWriter> writer,
                                                     std::shared_ptr<const BlobEncoder> encoder) {
    return std::make_shared<EncodingItemWriter>(std::move(writer), std::move(encoder));
}

std::shared_ptr<DataReader> CreateDecodingDataReader(std::shared_ptr<DataReader> reader,
                                                     BlobDecoder decoder) {
    return std::make_shared<DecodingDataReader>(std::move(reader), std::move(decoder));
}

}  // namespace VizOdiziv
