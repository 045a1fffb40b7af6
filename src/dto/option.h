#pragma once

#include "dto/dto_object.h"

namespace Configuration {

using Por::BaseObject;
using Por::DtoObject;
using Por::Field;
using Por::List;

// The base of the settings that the agent keeps as data-transfer objects.
struct Option : DtoObject<BaseObject, "Configuration::Option"> {
    using DtoObject::DtoObject;
};

struct OptionSet : DtoObject<BaseObject, "Configuration::OptionSet",  //
                             Field<"Values", List>> {
    using DtoObject::DtoObject;
};

struct Filter : DtoObject<BaseObject, "Configuration::Filter", Field<"IncludeDomains", List>,
                          Field<"IncludeClasses", List>> {
    using DtoObject::DtoObject;
};

}  // namespace Configuration
