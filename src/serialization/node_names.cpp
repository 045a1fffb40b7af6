#include "serialization/node_names.h"

#include <map>

namespace Serialization {

NodeName GetNodeName(std::string_view name) {
    static const std::map<std::string_view, NodeName> names{
        {"vector", NodeName::Container},
        {"map", NodeName::Container},
        {"multimap", NodeName::Container},
        {"set", NodeName::Container},
        {"list", NodeName::Container},
        {kItem, NodeName::Item},
        {"raw_ptr", NodeName::RawPointer},
        {kPointerMark, NodeName::PointerMark},
        {kPointerValue, NodeName::PointerValue},
        {"shared_ptr", NodeName::SmartPointer},
        {"auto_ptr", NodeName::SmartPointer},
        {kClassId, NodeName::ClassId},
        {kObject, NodeName::Object},
        {"optional", NodeName::Optional},
        {"optional_type", NodeName::Optional},
        {"checked_type", NodeName::Optional},
        {kIsNull, NodeName::State},
        {kIsInit, NodeName::State},
        {kValue, NodeName::Value},
    };
    const auto found = names.find(name);
    return found == names.end() ? NodeName::Other : found->second;
}

}  // namespace Serialization
