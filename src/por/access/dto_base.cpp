#include "por/access/dto_base.h"

#include "por/copy_unit.h"
#include "por/module_error.h"
#include "por/traits_and_properties.h"
#include "por/types_mismatch.h"

namespace Por {
namespace {

using Common::Error;

class ThrowingErrorHandler final : public ErrorHandler {
public:
    void PropertyNotFound(const Title& name) override {
        throw Error(Messages::PropertyNotFound, name);
    }
    void PropertyTypeMismatch(const Title& name, ValueType expected, ValueType actual) override {
        throw Util::Detail::MakePropertyTypeMismatchError(name, expected, actual);
    }
    void PropertyProcessingError(const Title& name, const Error& error) override {
        throw Error(Messages::PropertyProcessingFailed, name).AddReason(error);
    }
};

ErrorHandler* OrThrowing(ErrorHandler* errors) {
    static auto& throwing = *new ThrowingErrorHandler;
    return errors ? errors : &throwing;
}

template <class Part>
const Part& Check(const Part& part, Common::Here here = {}) {
    if (!part)
        throw Error(Common::RaisedText(Messages::UninitializedObject, here)).With("TraceLevel", 1);
    return part;
}

}  // namespace

PlainObject::Binding::Binding(std::unique_ptr<Construction::Unit> tree,
                              Construction::UnitFactory& unit_factory, ErrorHandler* errors)
    : root(std::move(tree)),
      branch(root.get()),
      factory(&unit_factory),
      error_handler(OrThrowing(errors)) {}

PlainObject::Binding::Binding(std::shared_ptr<Construction::Unit> tree,
                              Construction::Unit* tree_branch,
                              Construction::UnitFactory& unit_factory, ErrorHandler* errors)
    : root(std::move(tree)),
      branch(tree_branch),
      factory(&unit_factory),
      error_handler(OrThrowing(errors)) {}

PlainObject::Binding::Binding(const Binding& other, ErrorHandler* errors) : Binding(other) {
    error_handler = OrThrowing(errors ? errors : other.error_handler);
}

Construction::UnitFactory& PlainObject::Factory() const { return *Check(binding_.factory); }
Construction::Unit& PlainObject::Branch() const { return *Check(binding_.branch); }
const std::shared_ptr<Construction::Unit>& PlainObject::Root() const {
    return Check(binding_.root);
}
ErrorHandler& PlainObject::Handler() const { return *Check(binding_.error_handler); }

void PlainObject::ClearNil(Construction::Unit& unit, const Title& name) {
    if (Construction::Property* property = Util::FindProperty(unit, name))
        Util::RemoveTraits(property->Unit(), "Nil");
}

bool PlainObject::IsNotNil(const ConstDataAccessor& field) {
    return field.IsValid() && !Util::HasTrait(field.Get(), "Nil");
}

std::unique_ptr<Construction::Unit> BaseObject::CloneUnit() const {
    Construction::UnitFactory& factory = Factory();
    return Util::CopyUnit(Branch(), factory);
}

const Construction::Unit* BaseObject::DefaultValue() const {
    if (!GetBinding().default_value) throw Error(Messages::InternalPorError);
    return GetBinding().default_value();
}

}  // namespace Por
