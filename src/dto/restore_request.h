#pragma once

#include "dto/agent_settings.h"
#include "dto/dto_object.h"
#include "dto/item_key.h"

// Requests to restore something.
namespace Vuva::Restore {

using Common::String;
using Por::BaseObject;
using Por::DtoObject;
using Por::Field;
using Por::List;

struct Mapping : DtoObject<BaseObject, "Vuva::Restore::Mapping"> {
    using DtoObject::DtoObject;
};

struct Restoration : DtoObject<BaseObject, "Vuva::Restore::Restoration",
                               Field<"Subject", Gxt::ItemKey>, Field<"Settings", Mapping>> {
    using DtoObject::DtoObject;
};

// Where a backup lies and what opens it.
struct SliceAccess : DtoObject<BaseObject, "Vuva::Restore::SliceAccess", Field<"Uri", String>,
                               Field<"LocationCredentials", AccessManagement::Logon>,
                               Field<"Password", String, "Obscured">> {
    using DtoObject::DtoObject;

    String Uri() { return Get<String>("Uri"); }
    void SetUri(const String& value) { Set("Uri", value); }

    String Password() { return Get<String>("Password"); }
    void SetPassword(const String& value) { Set("Password", value); }

    AccessManagement::Logon LocationCredentials() {
        return Get<AccessManagement::Logon>("LocationCredentials");
    }
    void SetLocationCredentials(const AccessManagement::Logon& value) {
        Set("LocationCredentials", value);
    }
    bool HasLocationCredentials() const { return Has("LocationCredentials"); }
};

struct RestorationSettings
    : DtoObject<BaseObject, "Vuva::Restore::RestorationSettings", Field<"Source", SliceAccess>,
                Field<"Configuration", ConfigurationManagement::RestoreConfiguration>,
                Field<"TargetCredentials", AccessManagement::Logon>> {
    using DtoObject::DtoObject;
};

struct RestoreSpecification
    : DtoObject<BaseObject, "Vuva::Restore::RestoreSpecification",
                Field<"Settings", RestorationSettings>, Field<"Units", List>> {
    using DtoObject::DtoObject;
};

struct Response : DtoObject<BaseObject, "Vuva::Restore::Response"> {
    using DtoObject::DtoObject;
};

}  // namespace Vuva::Restore
