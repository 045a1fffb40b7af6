#include "serialization/record.h"

namespace Serialization {

const MetaInfo& GetFieldMetaInfo(FieldMark mark) {
    static const MetaInfo none;
    static const MetaInfo obscured = std::make_shared<const std::vector<MetaInfoTrait>>(
        1, MetaInfoTrait{"Obscured", "NilValue", ""});
    return mark == FieldMark::Obscured ? obscured : none;
}

}  // namespace Serialization
