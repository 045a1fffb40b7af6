#pragma once

#include "dto/dto_object.h"

// Changes to the agent's catalogue. The module only declares them.
namespace Dml::Operation {

using Any = Por::NilTag;  // a unit of any kind
using Por::DtoObject;
using Por::Field;

struct Definition : DtoObject<Por::BaseObject, "Dml::Operation::Definition",
                              Field<"ID", Common::Guid, "PrimaryKey">> {
    using DtoObject::DtoObject;
};

struct CreateObject : DtoObject<Definition, "Dml::Operation::CreateObject", Field<"Object", Any>> {
    using DtoObject::DtoObject;
};

struct UpdateObject : DtoObject<Definition, "Dml::Operation::UpdateObject", Field<"Key", Any>,
                                Field<"Patch", Any>> {
    using DtoObject::DtoObject;
};

struct DeleteObject : DtoObject<Definition, "Dml::Operation::DeleteObject", Field<"Key", Any>> {
    using DtoObject::DtoObject;
};

struct UpdateByPattern : DtoObject<Definition, "Dml::Operation::UpdateByPattern",
                                   Field<"Pattern", Any>, Field<"Patch", Any>> {
    using DtoObject::DtoObject;
};

struct DeleteByPattern : DtoObject<Definition, "Dml::Operation::DeleteByPattern",
                                   Field<"Pattern", Any>, Field<"Options", Any>> {
    using DtoObject::DtoObject;
};

// Stores an object, or changes the one that exists.
struct StoreOrUpdate
    : DtoObject<Definition, "Dml::Operation::StoreOrUpdate", Field<"Object", Any>> {
    using DtoObject::DtoObject;
};

struct StoreOrConsolidate
    : DtoObject<Definition, "Dml::Operation::StoreOrConsolidate", Field<"Object", Any>> {
    using DtoObject::DtoObject;
};

struct CreateIfNotExist
    : DtoObject<Definition, "Dml::Operation::CreateIfNotExist", Field<"Object", Any>> {
    using DtoObject::DtoObject;
};

struct ConsolidateIfExists
    : DtoObject<Definition, "Dml::Operation::ConsolidateIfExists", Field<"Object", Any>> {
    using DtoObject::DtoObject;
};

struct BatchOperation
    : DtoObject<Definition, "Dml::Operation::BatchOperation", Field<"Operations", Por::List>> {
    using DtoObject::DtoObject;
};

}  // namespace Dml::Operation
