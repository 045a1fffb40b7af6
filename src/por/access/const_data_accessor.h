#pragma once

#include "por/access/unit_value.h"

namespace Por {

// The value under a key: a property of a composite, or the "second" of the first element of an
// array whose "first" is the key, for such arrays serve as maps. Null when there is none.
const View::Unit* FindMapElement(const View::Unit* unit, const Title& key);

// Follows a chain of keys from a unit, which must outlive it. A missing key fails only when the
// unit at the end is asked for.
//
//     ConstDataAccessor(&unit)["Period"]["Start"].GetValue<uint64_t>()
class ConstDataAccessor {
public:
    explicit ConstDataAccessor(const View::Unit* unit) : unit_(unit) {}
    explicit ConstDataAccessor(const Title& missing) : missing_(missing) {}

    bool IsValid() const { return unit_; }
    ConstDataAccessor operator[](const Title& key) const;

    // Throws ElementNotFound with the first key that was missing.
    const View::Unit& Get() const;

    template <class T>
    Util::ValueResult<T> GetValue() const {
        return Util::GetValue<T>(Get());
    }

private:
    const View::Unit* unit_ = nullptr;
    Title missing_;
};

}  // namespace Por
