#include "por/access/const_unit.h"

#include "por/access/path_utils.h"
#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/for_each.h"
#include "por/memory/vocabulary_unit_factory.h"

namespace Por {

using Common::Error;

ConstUnit::ConstUnit() : ConstUnit(Construction::GetDefaultVocabularyUnitFactory()) {}

ConstUnit::ConstUnit(Construction::UnitFactory& factory) : factory_(&factory) {}

ConstUnit::ConstUnit(std::shared_ptr<const View::Unit> root) : ConstUnit() {
    root_->view = std::move(root);
}

ConstUnit ConstUnit::operator[](const char* name) const {
    ConstUnit part(*this);
    part.Enter(name);
    return part;
}

ConstUnit ConstUnit::Child(const Title& name) const {
    ConstUnit child(*this);
    Util::AppendToPath(child.path_, name.GetText());
    return child;
}

bool ConstUnit::Exists() const { return FindUnit(); }

bool ConstUnit::IsArray() const {
    const View::Unit* unit = FindUnit();
    return unit && Util::IsArray(*unit);
}

const View::Unit& ConstUnit::GetUnit() const {
    const View::Unit* unit = FindUnit();
    if (!unit) throw Error(Messages::UnitMissingPropertyAccess, path_);
    return *unit;
}

const View::ArrayValue& ConstUnit::GetArray() const {
    auto* array = Util::FindValue<const View::ArrayValue>(GetUnit());
    if (!array) throw Error(Messages::UnitArrayExpected, path_);
    return *array;
}

std::shared_ptr<const View::Unit> ConstUnit::GetShared() const {
    const View::Unit* unit = FindUnit();
    return unit ? std::shared_ptr<const View::Unit>(root_->view, unit) : nullptr;
}

std::unique_ptr<Construction::Unit> ConstUnit::Clone() const {
    const View::Unit* unit = FindUnit();
    return unit ? Util::CopyUnit(*unit, *factory_) : nullptr;
}

bool ConstUnit::ContainsValue(const Common::String& value) const {
    return AnyOf(GetArray(), [&](const View::Unit& element) {
        return Util::GetValue<Common::String>(element) == value;
    });
}

const View::Unit* ConstUnit::FindUnit() const {
    return Util::FindUnitByPath(path_, root_->view.get());
}

void ConstUnit::Enter(const char* name) {
    if (Util::IsPathSeparator(*name))
        path_ += name;
    else
        Util::AppendToPath(path_, name);
}

const View::Unit& ConstArrayElement::GetArrayUnit() const {
    if (!array_.root_->view) throw Error(Messages::EmptyUnitHolder, array_.path_);
    const View::Unit* unit = array_.FindUnit();
    if (!unit) throw Error(Messages::MissingUnitAccess, array_.path_);
    return *unit;
}

bool ConstArrayElement::Exists() const {
    auto* array = Util::FindValue<const View::ArrayValue>(GetArrayUnit());
    if (!array) throw Error(Messages::UnitArrayExpected, array_.path_);
    return index_ < array->Size();
}

const View::Unit& ConstArrayElement::GetUnit() const {
    const View::Unit* element = GetArrayElement(GetArrayUnit(), index_);
    if (!element) throw Error(Messages::ArrayUnitIndexAccess, array_.path_, index_);
    return *element;
}

std::shared_ptr<const View::Unit> ConstArrayElement::GetShared() const {
    if (!Exists()) return nullptr;
    return std::shared_ptr<const View::Unit>(array_.root_->view, &GetUnit());
}

}  // namespace Por
