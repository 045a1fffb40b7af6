#pragma once

#include <memory>
#include <vector>

#include "por/unit.h"

namespace Por {

// A trait in memory. An empty unit throws NullUnit.
class TraitHolder final : public View::Trait {
public:
    TraitHolder(const Title& name, std::unique_ptr<View::Unit> unit);

    const Title& Name() const override { return name_; }
    const View::Unit& Unit() const override { return *unit_; }

private:
    const Title name_;
    const std::unique_ptr<View::Unit> unit_;
};

// The traits of a unit in memory. Several may have one name when their units differ.
class TraitsHolder final : public Construction::Traits {
public:
    void ForEach(ItemProcessor<View::Trait const>& processor) const override;
    void ForEach(const Title& name, ItemProcessor<View::Trait const>& processor) const override;
    void Add(std::unique_ptr<View::Trait> trait) override;
    uint32_t Remove(const Title& name) override;

private:
    using List = std::vector<std::unique_ptr<View::Trait>>;

    std::unique_ptr<List> list_;  // absent until the first trait: most units never have one
};

}  // namespace Por
