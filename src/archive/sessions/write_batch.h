#pragma once

#include <tuple>
#include <variant>

#include "archive/items/item_writer.h"

namespace VizOdiziv {

// What a client writes, operation by operation. It numbers items and blobs itself: a handle names
// one from the operation that opens it to the one that closes it, in this batch or a later one.

struct CreateItemOperation {
    uint64_t Handle = 0;
    uint64_t ParentHandle = 0;
    uint32_t Rank = 0;
    ItemUid Uid;  // with the item's own name for its path
    bool Referenced = false;
};

struct UpdateItemOperation {
    uint64_t Handle = 0;
    PropertySets Properties = {};
    std::vector<ItemUid> References = {};  // items that it shows below itself
    std::vector<Common::String> RemovedChildren = {};
};

struct CloseItemOperation {
    uint64_t Handle = 0;
    bool Commit = false;  // else the item is abandoned
};

struct CreateBlobOperation {
    uint64_t Handle = 0;
    uint64_t ItemHandle = 0;
    BlockInfo Tag;
};

struct AppendBlobOperation {
    static constexpr uint64_t kCurrentPosition = ~uint64_t{0};
    enum WriteMode : uint32_t {
        Write = 0,     // at the position, which it first moves to an offset that is given
        PWrite = 1,    // at the offset
        Truncate = 2,  // to the offset, without data
    };

    uint64_t Handle = 0;
    std::shared_ptr<Buffer> Data;
    uint64_t Offset = kCurrentPosition;
    WriteMode Mode = Write;
};

struct CloseBlobOperation {
    uint64_t Handle = 0;
    bool Commit = false;  // else the blob is abandoned
};

// A whole blob at once. Nothing refers to its handle.
struct AddBlobOperation {
    uint64_t Handle = 0;
    uint64_t ItemHandle = 0;
    BlockInfo Tag;
    std::shared_ptr<Buffer> Data;
};

// A whole item at once. Nothing refers to its handle, except its blob.
struct AddItemOperation {
    uint64_t Handle = 0;
    uint64_t ParentHandle = 0;
    uint32_t Rank = 0;
    ItemUid Uid;  // with the item's own name for its path
    PropertySets Properties;
    std::optional<AddBlobOperation> Blob;
};

enum class WriteOperationKind : uint8_t {
    CreateItem,
    UpdateItem,
    CloseItem,
    CreateBlob,
    AppendBlob,
    CloseBlob,
    AddItem,
    AddBlob,
};

// In the order of the kinds.
using WriteOperation =
    std::variant<CreateItemOperation, UpdateItemOperation, CloseItemOperation, CreateBlobOperation,
                 AppendBlobOperation, CloseBlobOperation, AddItemOperation, AddBlobOperation>;

// About how many bytes it takes, in memory or sent.
uint64_t EstimateSize(const WriteOperation& operation);

// `Kinds` holds the order of all operations: each entry stands for the next one of its kind.
struct WriteOperationsBatch {
    std::vector<WriteOperationKind> Kinds;
    std::vector<CreateItemOperation> CreateItems;
    std::vector<UpdateItemOperation> UpdateItems;
    std::vector<CloseItemOperation> CloseItems;
    std::vector<AddItemOperation> AddItems;
    std::vector<CreateBlobOperation> CreateBlobs;
    std::vector<AppendBlobOperation> AppendBlobs;
    std::vector<CloseBlobOperation> CloseBlobs;
    std::vector<AddBlobOperation> AddBlobs;
    uint64_t DataSize = 0;  // the estimates of what Add has added

    void Add(WriteOperation operation);

    auto GetLists() {  // in the order of the kinds
        return std::tie(CreateItems, UpdateItems, CloseItems, CreateBlobs, AppendBlobs, CloseBlobs,
                        AddItems, AddBlobs);
    }
};

}  // namespace VizOdiziv
