#include "por/access/mutable_unit.h"

#include "por/access/path_utils.h"
#include "por/compare_units.h"
#include "por/copy_unit.h"

namespace Por {

using Common::Error;

Unit::Unit(const View::Unit& source) { Put(source); }

Unit::Unit(std::unique_ptr<Construction::Unit> root) { Put(std::move(root)); }

Unit::Unit(CompositeTag) { Put(Factory().CreateComposite()); }

Unit Unit::operator[](const char* name) const {
    Unit part(*this);
    part.Enter(name);
    return part;
}

Unit Unit::Child(const Title& name) const {
    Unit child(*this);
    Util::AppendToPath(child.path_, name.GetText());
    return child;
}

UnitTrait Unit::Trait(const Title& name) const { return UnitTrait(*this, name); }

Construction::Unit& Unit::GetUnit() const {
    Construction::Unit* unit = FindUnit();
    if (!unit) throw Error(Messages::UnitMissingPropertyAccess, path_);
    return *unit;
}

std::shared_ptr<Construction::Unit> Unit::GetShared() const {
    Construction::Unit* unit = FindUnit();
    return unit ? std::shared_ptr<Construction::Unit>(root_->unit, unit) : nullptr;
}

void Unit::Put(std::unique_ptr<Construction::Unit> unit) {
    root_->unit = Util::PutUnitInLocation(root_->unit, std::move(unit), path_, Factory());
    root_->view = root_->unit;
}

void Unit::Put(const View::Unit& source) { Put(Util::CopyUnit(source, Factory())); }

void Unit::Match(const MatchTraitPattern& rule) {
    if (!rule) throw Error(Messages::MatchTraitPatternNullPointer);
    rule(*this);
}

bool operator<(const Unit& a, const Unit& b) {
    const View::Unit* left = a.FindUnit();
    const View::Unit* right = b.FindUnit();
    return left && right ? Util::UnitLess(*left, *right) : left != right;
}

Construction::Unit* Unit::FindUnit() const {
    return Util::FindUnitByPath(path_, root_->unit.get());
}

void UnitTrait::operator=(const Common::String& value) {
    Util::AddStringTrait(GetUnit(), name_, value, unit_.Factory());
}

Construction::Unit& UnitTrait::GetUnit() const {
    if (!unit_.root_->unit) throw Error(Messages::EmptyUnitTraitAccess, name_, unit_.path_);
    Construction::Unit* unit = unit_.FindUnit();
    if (!unit) throw Error(Messages::UnitMissingTraitAccess, name_, unit_.path_);
    return *unit;
}

}  // namespace Por
