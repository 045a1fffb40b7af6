#pragma once

#include <concepts>
#include <memory>
#include <string>
#include <type_traits>

#include "por/access/unit_value.h"
#include "por/module_error.h"

namespace Por {
namespace Detail {

// The root that all accessors made from one another share: a new one counts for all of them.
struct SharedRoot {
    std::shared_ptr<const View::Unit> view;
    std::shared_ptr<Construction::Unit> unit;  // the same; null where it may only be read
};

}  // namespace Detail

class ConstArrayElement;

// Reads a tree of units by names:
//
//     request["Options"]["Command"].GetValue<Common::String>()
//     request[".Options.Timeout"].GetValue<uint32_t>(30)
//
// ConstDataAccessor (const_data_accessor.h) needs no path, and also finds keys in arrays of pairs.
//
// An accessor is a root and a path (por/access/path_utils.h). The tree is searched when a unit is
// asked for, and then anew each time. Accessors that share a root belong to one thread at a time.
class ConstUnit {
public:
    ConstUnit();  // without a root; units are made by the vocabulary's factory
    explicit ConstUnit(Construction::UnitFactory& factory);
    explicit ConstUnit(std::shared_ptr<const View::Unit> root);

    // The property of that name. A text that begins with '.' or '^' is a path of its own.
    ConstUnit operator[](const char* name) const;
    ConstUnit Child(const Title& name) const;  // whatever the name begins with

    // The element of the array at this path.
    template <std::integral Index>  // a plain number parameter would make [0] ambiguous
    ConstArrayElement operator[](Index index) const;

    // Whether there is a unit. They throw what FindUnitByPath throws.
    bool Exists() const;
    bool IsArray() const;

    const View::Unit& GetUnit() const;
    const View::ArrayValue& GetArray() const;  // of any other kind: "array expected"
    uint64_t Size() const { return GetArray().Size(); }

    // The unit, which keeps the whole tree alive, and a copy of it. Empty when there is none.
    std::shared_ptr<const View::Unit> GetShared() const;
    std::unique_ptr<Construction::Unit> Clone() const;

    // The unit's value. A unit that is missing or of another kind throws CannotConvertUnit, which
    // names the path and has the cause as its reason. The second form gives the default for a
    // missing unit.
    template <class T>
    T GetValue() const;
    template <class T>
    T GetValue(const std::type_identity_t<T>& missing) const {
        return Exists() ? GetValue<T>() : missing;
    }

    // Whether the array holds the string. An element of another kind before it throws TypeMismatch.
    bool ContainsValue(const Common::String& value) const;

    Construction::UnitFactory& Factory() const { return *factory_; }

protected:
    friend class ConstArrayElement;

    const View::Unit* FindUnit() const;
    void Enter(const char* name);

    std::shared_ptr<Detail::SharedRoot> root_ = std::make_shared<Detail::SharedRoot>();
    std::string path_;
    Construction::UnitFactory* factory_;
};

// One element of the array at a path.
class ConstArrayElement {
public:
    ConstArrayElement(const ConstUnit& array, uint64_t index) : array_(array), index_(index) {}

    // An accessor with the element as its root; without a root when there is no such element.
    operator ConstUnit() const { return ConstUnit(GetShared()); }

    bool Exists() const;                // without an array it throws, and so do all others
    const View::Unit& GetUnit() const;  // an index past the end throws OutOfRange
    std::shared_ptr<const View::Unit> GetShared() const;

    // As those of ConstUnit; errors name the path of the array.
    template <class T>
    T GetValue() const;
    template <class T>
    T GetValue(const std::type_identity_t<T>& missing) const {
        return Exists() ? GetValue<T>() : missing;
    }

    Construction::UnitFactory& Factory() const { return array_.Factory(); }

private:
    const View::Unit& GetArrayUnit() const;

    const ConstUnit array_;
    const uint64_t index_;
};

namespace Detail {

template <class T, class Accessor>
T ReadValue(const Accessor& accessor, const std::string& path) {
    try {
        return Util::UnitToValue<T>(accessor.GetUnit());
    } catch (const Common::Error& error) {
        throw Common::Error(Messages::CannotConvertUnit, path).AddReason(error);
    }
}

}  // namespace Detail

template <std::integral Index>
ConstArrayElement ConstUnit::operator[](Index index) const {
    return ConstArrayElement(*this, index);
}

template <class T>
T ConstUnit::GetValue() const {
    return Detail::ReadValue<T>(*this, path_);
}

template <class T>
T ConstArrayElement::GetValue() const {
    return Detail::ReadValue<T>(*this, array_.path_);
}

}  // namespace Por
