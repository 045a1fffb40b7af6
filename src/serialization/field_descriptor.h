#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Serialization {

// Something that a format notes beside a value: the name of its type, or a mark. The texts are
// literals.
struct MetaInfoTrait {
    const char* name;
    const char* kind;   // "StringValue", or "NilValue" for a mark
    const char* value;  // null or empty for a mark
};

// Shared by every descriptor that refers to it; null where there is nothing to note.
using MetaInfo = std::shared_ptr<const std::vector<MetaInfoTrait>>;

// Goes with every value that is written or read. Readers look at the name alone:
//
//     reader.Read({"UserName"}, name);
struct FieldDescriptor {
    std::string Name;       // in UTF-8; empty for a value that has no name of its own
    uint64_t Category = 0;  // the version of the value's type, where it differs from that around it
    MetaInfo TypeMetaInfo = {};
    MetaInfo FieldMetaInfo = {};
    uint32_t Flags = 0;
    uint32_t VariantId = 0;       // the one variant of the output that the field belongs to; 0: all
    uint64_t VariantVersion = 0;  // stands for the category in that variant
};

}  // namespace Serialization
