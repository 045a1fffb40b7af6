#pragma once

#include "por/access/const_unit.h"
#include "por/access/pattern_writer.h"

namespace Por {

class UnitTrait;

// Reads and writes a tree of units by names. Composites on the way to a new value are created:
//
//     Unit reply;
//     reply["Options"]["Timeout"] = uint32_t{30};
//     reply["Items"] = ArrayTag();
class Unit : public ConstUnit {
public:
    Unit() = default;
    explicit Unit(const View::Unit& source);  // with a copy as its root
    explicit Unit(std::unique_ptr<Construction::Unit> root);
    explicit Unit(CompositeTag);

    // A copy shares the root. Only a named accessor can be made to address another unit:
    // a["x"] = b["y"] would store nothing, and does not compile.
    Unit(const Unit&) = default;
    Unit& operator=(const Unit&) & = default;

    using ConstUnit::operator[];
    Unit operator[](const char* name) const;
    Unit Child(const Title& name) const;

    UnitTrait Trait(const Title& name) const;

    Construction::Unit& GetUnit() const;
    std::shared_ptr<Construction::Unit> GetShared() const;

    // Places a new unit here, where it replaces another. Elements of arrays are not replaced, and
    // Trait() writes traits: here a '^' in the path belongs to the name of a property.
    template <class T>
    requires requires(const T& value, Construction::UnitFactory& factory) {
        Util::ValueToUnit(value, factory);
    }
    void operator=(const T& value) { Put(Util::ValueToUnit(value, Factory())); }
    void operator=(const Common::String& value) { Put(Factory().CreateString(value)); }
    void Put(std::unique_ptr<Construction::Unit> unit);
    void Put(const View::Unit& source);  // a copy

    // Adds a rule to this pattern. An empty one throws MatchTraitPatternNullPointer.
    void Match(const MatchTraitPattern& rule);

    // The order of the units. Only accessors that address one can be sorted.
    friend bool operator<(const Unit& a, const Unit& b);

private:
    friend class UnitTrait;

    Construction::Unit* FindUnit() const;
};

// The traits of one name of the unit at a path.
class UnitTrait {
public:
    UnitTrait(const Unit& unit, const Title& name) : unit_(unit), name_(name) {}
    UnitTrait& operator=(const UnitTrait&) = delete;

    // Adds a trait with this value; one that is there already stays the only one of its value.
    void operator=(const Common::String& value);
    void operator=(const char* value) { *this = Common::Utf16FromUtf8(value); }

    Construction::Unit& GetUnit() const;  // the one that has the traits

private:
    const Unit unit_;
    const Title name_;
};

}  // namespace Por
