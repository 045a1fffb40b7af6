#pragma once

#include "core/common/tracing.h"
#include "serialization/serializer.h"

namespace Serialization {

// Stands around the writing of one field. A type version is noted once at the top of each region
// that is written under it: where it differs from the one in force.
class CategoryScope {
public:
    CategoryScope(Serializer& serializer, uint32_t category)
        : serializer_(serializer),
          outer_(serializer.GetCategory()),
          field_(category != outer_ ? category : 0) {
        if (field_) serializer_.SetCategory(field_);
    }
    CategoryScope(const CategoryScope&) = delete;
    CategoryScope& operator=(const CategoryScope&) = delete;
    ~CategoryScope() {
        if (field_) Common::TraceExceptionOf([this] { serializer_.SetCategory(outer_); });
    }

    uint64_t GetFieldCategory() const { return field_; }  // what the field is to note; 0: nothing

private:
    Serializer& serializer_;
    const uint64_t outer_;
    const uint64_t field_;
};

}  // namespace Serialization
