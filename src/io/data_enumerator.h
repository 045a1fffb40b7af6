#pragma once

namespace VizOdiziv {

// Walks a list once, forward. A new enumerator stands on the first element already:
//
//     for (; names->IsValid(); names->MoveNext()) Use(names->GetValue());
//
// Past the last element GetValue and MoveNext throw InvalidEnumerator, or an error of their own
// where there was none at all.
template <class Value>
class DataEnumerator {
public:
    virtual bool IsValid() const = 0;
    virtual Value GetValue() = 0;
    virtual void MoveNext() = 0;
    virtual ~DataEnumerator() = default;
};

}  // namespace VizOdiziv
