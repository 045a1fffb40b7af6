#pragma once

#include "por/unit.h"

// Visitors: the way from a unit to its value. A unit calls the one Visit of its kind.
// Most code wants VisitUnit of por/visit_unit.h instead of a visitor of its own.
namespace Por {

// What a visitor of each level is given.
struct ViewLevel {
    using UnitVisitor = View::UnitReader;
    using Nil = const View::NilValue;
    template <class T>
    using Scalar = const View::ScalarValue<T>;
    template <class T>
    using Complex = const View::ComplexValue<T>;
    using Array = const View::ArrayValue;
    using Composite = const View::CompositeValue;
};

struct ModificationLevel {
    using UnitVisitor = Modification::UnitWriter;
    using Nil = Modification::NilValue;
    template <class T>
    using Scalar = Modification::ScalarValue<T>;
    template <class T>
    using Complex = Modification::ComplexValue<T>;
    using Array = Modification::ArrayValue;
    using Composite = Modification::CompositeValue;
};

struct ConstructionLevel {
    using UnitVisitor = Construction::UnitBuilder;
    using Nil = Construction::NilValue;
    template <class T>
    using Scalar = Construction::ScalarValue<T>;
    template <class T>
    using Complex = Construction::ComplexValue<T>;
    using Array = Construction::ArrayValue;
    using Composite = Construction::CompositeValue;
};

// In the order of the kinds.
template <class Level>
class Visitor : public Interface {
public:
    virtual void Visit(typename Level::Nil& value) = 0;
    virtual void Visit(typename Level::template Scalar<bool>& value) = 0;
    virtual void Visit(typename Level::template Scalar<uint8_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<int8_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<uint16_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<int16_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<uint32_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<int32_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<uint64_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<int64_t>& value) = 0;
    virtual void Visit(typename Level::template Scalar<double>& value) = 0;
    virtual void Visit(typename Level::template Complex<Blob>& value) = 0;
    virtual void Visit(typename Level::template Complex<Common::Guid>& value) = 0;
    virtual void Visit(typename Level::template Complex<Common::String>& value) = 0;
    virtual void Visit(typename Level::template Complex<Common::Error>& value) = 0;
    virtual void Visit(typename Level::Array& value) = 0;
    virtual void Visit(typename Level::Composite& value) = 0;
};

namespace View {
class UnitReader : public Visitor<ViewLevel> {};
}  // namespace View

namespace Modification {
class UnitWriter : public Visitor<ModificationLevel> {};
}  // namespace Modification

namespace Construction {
class UnitBuilder : public Visitor<ConstructionLevel> {};
}  // namespace Construction

}  // namespace Por
