#include "serialization/record.h"

namespace Serialization {

const MetaInfo& GetObscuredMetaInfo() {
    static const MetaInfo info = std::make_shared<const std::vector<MetaInfoTrait>>(
        1, MetaInfoTrait{"Obscured", "NilValue", ""});
    return info;
}

}  // namespace Serialization
