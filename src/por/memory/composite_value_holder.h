#pragma once

#include <memory>
#include <vector>

#include "por/unit.h"

namespace Por {

// A property in memory. An empty unit throws NullUnit.
class PropertyHolder final : public Construction::Property {
public:
    PropertyHolder(const Title& name, std::unique_ptr<Construction::Unit> unit);

    const Title& Name() const override { return name_; }
    const View::Unit& Unit() const override { return *unit_; }
    Construction::Unit& Unit() override { return *unit_; }

private:
    const Title name_;
    const std::unique_ptr<Construction::Unit> unit_;
};

// The value of a composite unit in memory.
class CompositeValueHolder final : public Construction::CompositeValue {
public:
    explicit CompositeValueHolder(size_t expected_size = 0) { list_.reserve(expected_size); }

    void ForEach(ItemProcessor<View::Property const>& processor) const override;
    void ForEach(ItemProcessor<Modification::Property>& processor) override;
    void ForEach(ItemProcessor<Construction::Property>& processor) override;

    bool ForEach(const Title& name, ItemProcessor<View::Property const>& processor) const override;
    bool ForEach(const Title& name, ItemProcessor<Modification::Property>& processor) override;
    bool ForEach(const Title& name, ItemProcessor<Construction::Property>& processor) override;

    void Set(std::unique_ptr<Construction::Property> property) override;
    void Remove(const Title& name) override;

    // They read the list as it is at each step: a property added or removed during the walk shifts
    // those behind it.
    Iterator<View::Property const> Properties() const override;
    Iterator<Construction::Property> Properties() override;

private:
    struct Entry {
        const char* name;  // the property's own, which spares a search two steps for each name
        std::unique_ptr<Construction::Property> property;
    };
    using List = std::vector<Entry>;

    template <class Item>
    class IteratorState;

    List::const_iterator Find(const Title& name) const;  // end when there is none

    template <class Item>
    void Walk(ItemProcessor<Item>& processor) const;
    template <class Item>
    bool Offer(const Title& name, ItemProcessor<Item>& processor) const;

    List list_;
};

}  // namespace Por
