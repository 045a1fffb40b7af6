#pragma once

namespace VizOdiziv {

template <class Value>
class ValueGenerator {
public:
    virtual ~ValueGenerator() = default;
    virtual void Generate(Value& value) = 0;  // replaces the value
};

}  // namespace VizOdiziv
