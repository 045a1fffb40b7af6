/*
 * Maps write operations, and batches of them, to the numbered fields of flat records. One
 * VisitFields for a type lists its fields for both directions, so writing and reading can't drift
 * apart. The kinds of a batch are handled by hand, as a blob of bytes, before the other fields.
 * Both sides of a connection rely on the numbers, so a field has to keep its own.
 */
#include "archive/sessions/remote/batch_encoding.h"

#include "archive/items/item_encoding.h"

namespace VizOdiziv {

using Serialization::FlatDeserializer;
using Serialization::FlatSerializer;
using Serialization::Is;
using Serialization::Since;

// The parameter binds to const objects when writing and to others when reading. Since names the
// version from which a field counts.
void VisitFields(Is<CreateItemOperation> auto& operation, auto&& field) {
    field(1, operation.Handle);
    field(2, operation.ParentHandle);
    field(3, operation.Rank);
    field(4, operation.Uid);
    field(5, operation.Referenced, Since{7});
}
void VisitFields(Is<UpdateItemOperation> auto& operation, auto&& field) {
    field(1, operation.Handle);
    field(2, operation.Properties);
    field(3, operation.References);
    field(4, operation.RemovedChildren, Since{7});
}
// One list for both types, as they have the same two fields.
void VisitFields(Is<CloseItemOperation, CloseBlobOperation> auto& operation, auto&& field) {
    field(1, operation.Handle);
    field(2, operation.Commit);
}
void VisitFields(Is<AddItemOperation> auto& operation, auto&& field) {
    field(1, operation.Handle);
    field(2, operation.ParentHandle);
    field(3, operation.Rank);
    field(4, operation.Uid);
    field(5, operation.Properties);
    field(6, operation.Blob);
}
void VisitFields(Is<CreateBlobOperation> auto& operation, auto&& field) {
    field(1, operation.Handle);
    field(2, operation.ItemHandle);
    field(3, operation.Tag);
}
void VisitFields(Is<AppendBlobOperation> auto& operation, auto&& field) {
    field(1, operation.Handle);
    field(2, operation.Data);
    field(3, operation.Offset, Since{10});
    field(4, operation.Mode, Since{10});
}
void VisitFields(Is<AddBlobOperation> auto& operation, auto&& field) {
    field(1, operation.Handle);
    field(2, operation.ItemHandle);
    field(3, operation.Tag);
    field(4, operation.Data);
}
// But for the kinds, field 1, which are bytes.
void VisitFields(Is<WriteOperationsBatch> auto& batch, auto&& field) {
    field(2, batch.CreateItems);
    field(3, batch.UpdateItems);
    field(4, batch.CloseItems);
    field(5, batch.AddItems);
    field(6, batch.CreateBlobs);
    field(7, batch.AppendBlobs);
    field(8, batch.CloseBlobs);
    field(9, batch.AddBlobs);
    field(10, batch.DataSize, Since{13});
}

void WriteFields(FlatSerializer& to, const WriteOperationsBatch& batch) {
    // Makes room before the first field, so that the buffer need not grow step by step while the
    // operations are appended.
    to.ReserveAdditional(batch.DataSize);
    // The number of kinds is passed as the number of bytes, so a kind must stay one byte wide:
    // three kinds make a blob of three bytes.
    to.WriteBlobField(1, batch.Kinds.data(), batch.Kinds.size());
    Serialization::WriteFields<WriteOperationsBatch>(to, batch);
}

void ReadFields(FlatDeserializer& from, WriteOperationsBatch& batch) {
    const std::vector<uint8_t> kinds = from.ReadBlobField(1);
    // A batch that is used again must not keep its old kinds. The bytes are then converted one by
    // one, with no look at their range.
    batch.Kinds.clear();
    for (const uint8_t kind : kinds) batch.Kinds.push_back(WriteOperationKind(kind));
    Serialization::ReadFields<WriteOperationsBatch>(from, batch);
}

}  // namespace VizOdiziv
