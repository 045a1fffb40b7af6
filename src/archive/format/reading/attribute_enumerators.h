#pragma once

#include <vector>

#include "archive/format/item.h"
#include "core/common/error.h"

namespace ArchiveApi {

class HashDataInfo;
class InputItem;
class NonresidentInputStream;

// The resident attributes of an item, read or being written. Its owner is kept while this lives.
class ResidentAttributeEnumerator : public AttributeEnumerator {
public:
    ResidentAttributeEnumerator(std::shared_ptr<const void> owner,
                                const std::vector<ResidentAttribute>& attributes)
        : owner_(std::move(owner)), attributes_(attributes) {}

    bool Next() override;
    uint32_t GetId() override { return ClearDedublicatedFlag(GetCurrent().id); }
    uint64_t Size() override { return GetCurrent().data.size(); }
    std::vector<RawBlock> GetDataBlocks() override { return {}; }
    std::vector<RawBlock> GetHashBlocks() override { return {}; }
    uint64_t Read(void* buffer, uint64_t size) override;
    uint64_t Skip(uint64_t count) override;  // gives the new offset
    uint64_t SetStreamToKeyPoint(uint64_t offset) override;
    uint64_t Check(uint64_t offset, const void* data, uint64_t size) override;  // refused
    uint64_t GetCheckDataSize(uint64_t offset) override;                        // refused

private:
    const ResidentAttribute& GetCurrent(Common::Here here = {}) const;

    std::shared_ptr<const void> owner_;
    const std::vector<ResidentAttribute>& attributes_;
    size_t next_ = 0;  // behind the current one
    bool ended_ = true;
    size_t offset_ = 0;
};

// The non-resident attributes of an item that was read. Holds the archive's mutex while it moves,
// not while it reads data.
class InputNonresidentAttributeEnumerator : public AttributeEnumerator {
public:
    explicit InputNonresidentAttributeEnumerator(std::shared_ptr<InputItem> item);
    ~InputNonresidentAttributeEnumerator() override;

    bool Next() override;
    uint32_t GetId() override { return GetCurrent().id; }
    uint64_t Size() override;
    std::vector<RawBlock> GetDataBlocks() override;
    std::vector<RawBlock> GetHashBlocks() override;
    uint64_t Read(void* buffer, uint64_t size) override;
    uint64_t Skip(uint64_t count) override;  // gives how much was skipped
    uint64_t SetStreamToKeyPoint(uint64_t offset) override;
    uint64_t Check(uint64_t offset, const void* data, uint64_t size) override;
    uint64_t GetCheckDataSize(uint64_t offset) override;

private:
    const NonresidentAttribute& GetCurrent(Common::Here here = {}) const;
    NonresidentInputStream& GetStream();
    const HashDataInfo* GetHash();  // null without digests

    std::shared_ptr<InputItem> item_;
    size_t next_ = 0;
    bool ended_ = true;
    std::unique_ptr<NonresidentInputStream> stream_;
};

}  // namespace ArchiveApi
