#include "por/memory/traits_holder.h"

#include <algorithm>

#include "por/compare_units.h"
#include "por/module_error.h"

namespace Por {
namespace {

struct NameLess {
    bool operator()(const std::unique_ptr<View::Trait>& trait, const Title& name) const {
        return trait->Name() < name;
    }
    bool operator()(const Title& name, const std::unique_ptr<View::Trait>& trait) const {
        return name < trait->Name();
    }
};

}  // namespace

TraitHolder::TraitHolder(const Title& name, std::unique_ptr<View::Unit> unit)
    : name_(name), unit_(std::move(unit)) {
    if (!unit_) throw ModuleError(Messages::NullUnit);
}

void TraitsHolder::ForEach(ItemProcessor<View::Trait const>& processor) const {
    if (!list_) return;
    for (const auto& trait : *list_)
        if (processor.Process(*trait)) return;
}

void TraitsHolder::ForEach(const Title& name, ItemProcessor<View::Trait const>& processor) const {
    if (!list_) return;
    const auto [begin, end] = std::equal_range(list_->begin(), list_->end(), name, NameLess());
    for (auto trait = begin; trait != end; ++trait)
        if (processor.Process(**trait)) return;
}

void TraitsHolder::Add(std::unique_ptr<View::Trait> trait) {
    if (!trait) throw ModuleError(Messages::NullUnit);
    if (!list_) list_ = std::make_unique<List>();
    const auto compare = [&trait](const auto& listed) {
        return Util::CompareUnits(listed->Unit(), trait->Unit());
    };
    const auto [begin, end] =
        std::equal_range(list_->begin(), list_->end(), trait->Name(), NameLess());
    // The order of units can run in a circle, so an equal trait may stand anywhere among them.
    if (std::any_of(begin, end, [&](const auto& listed) { return compare(listed) == 0; })) return;
    const auto place =
        std::partition_point(begin, end, [&](const auto& listed) { return compare(listed) == -1; });
    list_->insert(place, std::move(trait));
}

uint32_t TraitsHolder::Remove(const Title& name) {
    if (!list_) return 0;
    const auto [begin, end] = std::equal_range(list_->begin(), list_->end(), name, NameLess());
    const auto count = static_cast<uint32_t>(end - begin);
    list_->erase(begin, end);
    return count;
}

}  // namespace Por
