#include "por/memory/array_value_holder.h"

#include "por/copy_unit.h"
#include "por/memory/default_unit_factory.h"
#include "por/module_error.h"

namespace Por {
namespace {

void CheckOutOfRange(uint64_t index, uint64_t limit) {
    if (index >= limit) throw ModuleError(Messages::OutOfRange);
}

std::unique_ptr<Construction::Unit> Copy(const View::Unit& unit) {
    return Util::CopyUnit(unit, Util::GetDefaultUnitFactory());
}

}  // namespace

Construction::Unit& ArrayValueHolder::Element(uint64_t index) const {
    CheckOutOfRange(index, Size());
    return *elements_[index];
}

template <class Unit>
void ArrayValueHolder::Walk(ItemProcessor<Unit>& processor) const {
    for (const auto& element : elements_)
        if (processor.Process(*element)) return;
}

void ArrayValueHolder::First(ItemProcessor<View::Unit const>& processor) const {
    processor.Process(Element(0));
}
void ArrayValueHolder::First(ItemProcessor<Modification::Unit>& processor) {
    processor.Process(Element(0));
}
void ArrayValueHolder::First(ItemProcessor<Construction::Unit>& processor) {
    processor.Process(Element(0));
}

// The last index of an empty array wraps round to one that is out of range.
void ArrayValueHolder::Last(ItemProcessor<View::Unit const>& processor) const {
    processor.Process(Element(Size() - 1));
}
void ArrayValueHolder::Last(ItemProcessor<Modification::Unit>& processor) {
    processor.Process(Element(Size() - 1));
}
void ArrayValueHolder::Last(ItemProcessor<Construction::Unit>& processor) {
    processor.Process(Element(Size() - 1));
}

void ArrayValueHolder::At(uint64_t index, ItemProcessor<View::Unit const>& processor) const {
    processor.Process(Element(index));
}
void ArrayValueHolder::At(uint64_t index, ItemProcessor<Modification::Unit>& processor) {
    processor.Process(Element(index));
}
void ArrayValueHolder::At(uint64_t index, ItemProcessor<Construction::Unit>& processor) {
    processor.Process(Element(index));
}

void ArrayValueHolder::ForEach(ItemProcessor<View::Unit const>& processor) const {
    Walk(processor);
}
void ArrayValueHolder::ForEach(ItemProcessor<Modification::Unit>& processor) { Walk(processor); }
void ArrayValueHolder::ForEach(ItemProcessor<Construction::Unit>& processor) { Walk(processor); }

void ArrayValueHolder::Insert(uint64_t index, const View::Unit& unit) {
    CheckOutOfRange(index, Size() + 1);
    Insert(index, Copy(unit));
}

void ArrayValueHolder::Insert(uint64_t index, std::unique_ptr<Construction::Unit> unit) {
    CheckOutOfRange(index, Size() + 1);
    if (!unit) throw ModuleError(Messages::NullUnit);
    elements_.insert(elements_.begin() + index, std::move(unit));
}

void ArrayValueHolder::PushBack(const View::Unit& unit) { PushBack(Copy(unit)); }
void ArrayValueHolder::PushBack(std::unique_ptr<Construction::Unit> unit) {
    Insert(Size(), std::move(unit));
}

void ArrayValueHolder::PushFront(const View::Unit& unit) { PushFront(Copy(unit)); }
void ArrayValueHolder::PushFront(std::unique_ptr<Construction::Unit> unit) {
    Insert(0, std::move(unit));
}

void ArrayValueHolder::Remove(uint64_t index) {
    CheckOutOfRange(index, Size());
    elements_.erase(elements_.begin() + index);
}

void ArrayValueHolder::PopBack() {
    if (!IsEmpty()) elements_.pop_back();
}

void ArrayValueHolder::PopFront() {
    if (!IsEmpty()) elements_.erase(elements_.begin());
}

}  // namespace Por
