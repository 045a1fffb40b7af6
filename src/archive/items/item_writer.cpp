/*
 * Builds the writing of a whole blob or child from the single steps that each writer implements.
 */
#include "archive/items/item_writer.h"

namespace VizOdiziv {

void DataWriter::WriteBlob(const BlobData& blob) {
    const auto stream = CreateBlob(blob.Tag);
    stream->Write(blob.Data);
    stream->Close();
}

void ItemWriter::AddChild(const ChildItemData& data) {
    const auto child = CreateChild(data.Rank, data.Uid);
    for (const auto& [rank, properties] : data.Properties) child->WriteProperties(rank, properties);
    if (data.Blob) child->WriteBlob(*data.Blob);
    // If a step above throws, the child is never closed.
    child->Close();
}

}  // namespace VizOdiziv
