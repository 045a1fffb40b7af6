#include "por/traits_holder.h"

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

int32_t CompareTraits(const View::Trait& a, const View::Trait& b) {
    const auto names = a.Name() <=> b.Name();
    if (names != 0) return names < 0 ? -1 : 1;
    return Util::CompareUnits(a.Unit(), b.Unit());
}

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
    const auto place = std::lower_bound(
        list_->begin(), list_->end(), trait,
        [](const auto& listed, const auto& added) { return CompareTraits(*listed, *added) == -1; });
    if (place == list_->end() || CompareTraits(**place, *trait) != 0)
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
