#pragma once

#include <memory>
#include <vector>

#include "por/unit.h"

namespace Por {

// The value of an array unit in memory.
class ArrayValueHolder final : public Construction::ArrayValue {
public:
    bool IsEmpty() const override { return elements_.empty(); }
    uint64_t Size() const override { return elements_.size(); }

    void First(ItemProcessor<View::Unit const>& processor) const override;
    void First(ItemProcessor<Modification::Unit>& processor) override;
    void First(ItemProcessor<Construction::Unit>& processor) override;
    void Last(ItemProcessor<View::Unit const>& processor) const override;
    void Last(ItemProcessor<Modification::Unit>& processor) override;
    void Last(ItemProcessor<Construction::Unit>& processor) override;
    void At(uint64_t index, ItemProcessor<View::Unit const>& processor) const override;
    void At(uint64_t index, ItemProcessor<Modification::Unit>& processor) override;
    void At(uint64_t index, ItemProcessor<Construction::Unit>& processor) override;
    void ForEach(ItemProcessor<View::Unit const>& processor) const override;
    void ForEach(ItemProcessor<Modification::Unit>& processor) override;
    void ForEach(ItemProcessor<Construction::Unit>& processor) override;

    void Insert(uint64_t index, const View::Unit& unit) override;
    void Insert(uint64_t index, std::unique_ptr<Construction::Unit> unit) override;
    void PushBack(const View::Unit& unit) override;
    void PushBack(std::unique_ptr<Construction::Unit> unit) override;
    void PushFront(const View::Unit& unit) override;
    void PushFront(std::unique_ptr<Construction::Unit> unit) override;

    void Clear() override { elements_.clear(); }
    void Remove(uint64_t index) override;
    void PopBack() override;
    void PopFront() override;

private:
    Construction::Unit& Element(uint64_t index) const;
    template <class Unit>
    void Walk(ItemProcessor<Unit>& processor) const;

    std::vector<std::unique_ptr<Construction::Unit>> elements_;
};

}  // namespace Por
