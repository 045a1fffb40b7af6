#include "por/memory/composite_value_holder.h"

#include <algorithm>

#include "por/module_error.h"

namespace Por {
namespace {

// The first property whose name is not less.
template <class List>
auto LowerBound(List& list, const char* name) {
    return std::lower_bound(
        list.begin(), list.end(), name,
        [](const auto& entry, const char* wanted) { return CompareNames(entry.name, wanted) < 0; });
}

}  // namespace

PropertyHolder::PropertyHolder(const Title& name, std::unique_ptr<Construction::Unit> unit)
    : name_(name), unit_(std::move(unit)) {
    if (!unit_) throw ModuleError(Messages::NullUnit);
}

template <class Item>
class CompositeValueHolder::IteratorState final : public Iterator<Item>::State {
public:
    explicit IteratorState(const List& list) : list_(list) {}

    Item& Current() override {
        if (!IsValid()) throw ModuleError(Messages::OutOfRange);
        return *list_[position_].property;
    }
    void Advance() override {
        if (IsValid()) ++position_;
    }
    bool IsValid() const override { return position_ < list_.size(); }

private:
    const List& list_;
    size_t position_ = 0;
};

CompositeValueHolder::List::const_iterator CompositeValueHolder::Find(const Title& name) const {
    const char* text = name.GetText();
    const auto place = LowerBound(list_, text);
    return place != list_.end() && CompareNames(place->name, text) == 0 ? place : list_.end();
}

template <class Item>
void CompositeValueHolder::Walk(ItemProcessor<Item>& processor) const {
    // Properties lie apart in memory: have all of them on their way before the first is needed.
    for (const Entry& entry : list_) {
        __builtin_prefetch(entry.property.get());
        __builtin_prefetch(entry.name);
    }
    for (const Entry& entry : list_)
        if (processor.Process(*entry.property)) return;
}

template <class Item>
bool CompositeValueHolder::Offer(const Title& name, ItemProcessor<Item>& processor) const {
    const auto place = Find(name);
    if (place == list_.end()) return false;
    processor.Process(*place->property);
    return true;
}

void CompositeValueHolder::ForEach(ItemProcessor<View::Property const>& processor) const {
    Walk(processor);
}
void CompositeValueHolder::ForEach(ItemProcessor<Modification::Property>& processor) {
    Walk(processor);
}
void CompositeValueHolder::ForEach(ItemProcessor<Construction::Property>& processor) {
    Walk(processor);
}

bool CompositeValueHolder::ForEach(const Title& name,
                                   ItemProcessor<View::Property const>& processor) const {
    return Offer(name, processor);
}
bool CompositeValueHolder::ForEach(const Title& name,
                                   ItemProcessor<Modification::Property>& processor) {
    return Offer(name, processor);
}
bool CompositeValueHolder::ForEach(const Title& name,
                                   ItemProcessor<Construction::Property>& processor) {
    return Offer(name, processor);
}

void CompositeValueHolder::Set(std::unique_ptr<Construction::Property> property) {
    if (!property) throw ModuleError(Messages::NullUnit);
    const char* name = property->Name().GetText();
    // Most records are built and copied in the order of their names.
    if (list_.empty() || CompareNames(list_.back().name, name) < 0) {
        list_.push_back({name, std::move(property)});
        return;
    }
    const auto place = LowerBound(list_, name);
    if (CompareNames(place->name, name) == 0)
        *place = {name, std::move(property)};
    else
        list_.insert(place, {name, std::move(property)});
}

void CompositeValueHolder::Remove(const Title& name) {
    const auto place = Find(name);
    if (place != list_.end()) list_.erase(place);
}

Iterator<View::Property const> CompositeValueHolder::Properties() const {
    return Iterator<View::Property const>(
        std::make_shared<IteratorState<View::Property const>>(list_));
}

Iterator<Construction::Property> CompositeValueHolder::Properties() {
    return Iterator<Construction::Property>(
        std::make_shared<IteratorState<Construction::Property>>(list_));
}

}  // namespace Por
