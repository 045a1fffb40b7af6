#include "por/access/const_data_accessor.h"

#include "por/for_each.h"
#include "por/module_error.h"

namespace Por {
namespace {

const View::Unit* FindUnit(const View::CompositeValue& composite, const Title& name) {
    const View::Property* property = Util::FindProperty(composite, name);
    return property ? &property->Unit() : nullptr;
}

}  // namespace

const View::Unit* FindMapElement(const View::Unit* unit, const Title& key) {
    if (!unit) return nullptr;
    if (auto* composite = Util::FindValue<const View::CompositeValue>(*unit))
        return FindUnit(*composite, key);

    const View::Unit* found = nullptr;
    if (auto* array = Util::FindValue<const View::ArrayValue>(*unit)) {
        ForEach(*array, [&](const View::Unit& element) {
            auto* pair = Util::FindValue<const View::CompositeValue>(element);
            const View::Unit* first = pair ? FindUnit(*pair, "first") : nullptr;
            // A key that is no string counts as an empty one.
            if (!first || Title(Util::GetValueOr<Common::String>(*first, {})) != key) return false;
            found = FindUnit(*pair, "second");
            return true;
        });
    }
    return found;
}

ConstDataAccessor ConstDataAccessor::operator[](const Title& key) const {
    if (!unit_) return *this;
    const View::Unit* next = FindMapElement(unit_, key);
    return next ? ConstDataAccessor(next) : ConstDataAccessor(key);
}

const View::Unit& ConstDataAccessor::Get() const {
    if (!unit_) throw ModuleError(Common::Error(Messages::ElementNotFound, missing_));
    return *unit_;
}

}  // namespace Por
