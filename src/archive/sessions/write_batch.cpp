#include "archive/sessions/write_batch.h"

namespace VizOdiziv {
namespace {

// A record without what its fields point to.
constexpr uint64_t kUidSize = 48;
constexpr uint64_t kPropertiesSize = 48;

uint64_t GetSize(const Common::String& text) { return text.size() * sizeof text[0]; }

uint64_t GetSize(const ItemUid& uid) { return kUidSize + GetSize(uid.FullPath); }

uint64_t GetSize(const PropertyValueType& value) {
    return std::visit(
        [](const auto& held) -> uint64_t {
            if constexpr (requires { held.size(); })
                return held.size() * sizeof held[0];
            else
                return sizeof held;
        },
        value);
}

uint64_t GetSize(const PropertySets& sets) {
    uint64_t size = 0;
    for (const auto& [rank, properties] : sets) {
        size += kPropertiesSize;
        for (const auto& [name, value] : properties) size += name.size() + GetSize(value);
    }
    return size;
}

uint64_t GetSize(const CreateItemOperation& operation) { return 32 + GetSize(operation.Uid); }

uint64_t GetSize(const UpdateItemOperation& operation) {
    uint64_t size = 104 + GetSize(operation.Properties);
    for (const ItemUid& uid : operation.References) size += GetSize(uid);
    for (const Common::String& name : operation.RemovedChildren) size += GetSize(name);
    return size;
}

uint64_t GetSize(const CloseItemOperation&) { return 16; }

uint64_t GetSize(const CreateBlobOperation&) { return 24; }

uint64_t GetSize(const AppendBlobOperation& operation) {
    return 40 + operation.Data->GetDataSize();
}

uint64_t GetSize(const CloseBlobOperation&) { return 16; }

uint64_t GetSize(const AddBlobOperation& operation) { return 40 + operation.Data->GetDataSize(); }

uint64_t GetSize(const AddItemOperation& operation) {
    return 168 + GetSize(operation.Uid) + GetSize(operation.Properties) +
           (operation.Blob ? GetSize(*operation.Blob) : 0);
}

}  // namespace

uint64_t EstimateSize(const WriteOperation& operation) {
    return std::visit([](const auto& held) { return GetSize(held); }, operation);
}

void WriteOperationsBatch::Add(WriteOperation operation) {
    DataSize += EstimateSize(operation);
    Kinds.push_back(WriteOperationKind(operation.index()));
    std::visit(
        [this]<class Operation>(Operation& added) {
            std::get<std::vector<Operation>&>(GetLists()).push_back(std::move(added));
        },
        operation);
}

}  // namespace VizOdiziv
