#pragma once

#include "por/for_each.h"

// Views that stand in front of a unit, which must outlive them, and hide some of its traits. The
// value shows as it is: what lies below keeps all its traits.
namespace Por::View {

class DelegatingUnit : public Unit {
public:
    explicit DelegatingUnit(const Unit& delegate) : delegate_(delegate) {}

    void Accept(UnitReader& reader) const override { delegate_.Accept(reader); }
    const View::Traits& Traits() const override { return delegate_.Traits(); }

private:
    const Unit& delegate_;
};

// Shows only the traits of one name, or all but these.
class SieveTraits final : public Traits {
public:
    SieveTraits(const Traits& inner, const Title& name, bool exclude)
        : inner_(inner), name_(name), exclude_(exclude) {}

    void ForEach(ItemProcessor<Trait const>& processor) const override {
        Por::ForEach(inner_, [&](const Trait& trait) {
            return Shows(trait.Name()) && processor.Process(trait);
        });
    }

    void ForEach(const Title& name, ItemProcessor<Trait const>& processor) const override {
        if (Shows(name)) inner_.ForEach(name, processor);
    }

private:
    bool Shows(const Title& name) const { return (name == name_) != exclude_; }

    const Traits& inner_;
    const Title name_;
    const bool exclude_;
};

class SieveTraitsUnit : public DelegatingUnit {
public:
    SieveTraitsUnit(const Unit& delegate, const Title& name, bool exclude)
        : DelegatingUnit(delegate), traits_(delegate.Traits(), name, exclude) {}

    const View::Traits& Traits() const override { return traits_; }

private:
    const SieveTraits traits_;
};

class ExcludeTraitUnit final : public SieveTraitsUnit {
public:
    ExcludeTraitUnit(const Unit& delegate, const Title& name)
        : SieveTraitsUnit(delegate, name, true) {}
};

}  // namespace Por::View
