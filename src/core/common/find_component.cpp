/*
 * Builds the errors for a component that is missing or lacks the wanted interface. Both functions
 * look the id up in one fixed table and choose between two messages: one with the component's
 * name, or one with the bare number when the table has no entry.
 */
#include "core/common/find_component.h"

namespace Common {
namespace {

// Null for a component that the module does not know by name.
const char* GetComponentName(uint32_t id) {
    switch (id) {
        case 144:
            return "TaskManagement::TaskManager";
        case 145:
            return "MachineManagement::MachineManager";
        case 182:
            return "ConfigurationManagement::ConfigurationManager";
        case 272:
            return "Dml::PostOffice";
        case 273:
            return "Dml::ObjectRegistry";
        case 292:
            return "EnvironmentAccessor";
        case 298:
            return "Por::UnitFactoryProvider";
        case 304:
            return "Tol::MesssageProcessor";
        case 319:
            return "Messaging::MessagingSystem";
        case 344:
            return "Core::Sessions::SessionManager";
        default:
            return nullptr;
    }
}

}  // namespace

Error MakeNotFoundError(uint32_t id, Here here) {
    // For id 144 the message gets "TaskManagement::TaskManager" and the number is dropped; id 146
    // has no name, so the other message shows 146.
    if (const char* const name = GetComponentName(id))
        return Error(RaisedText(Messages::NamedComponentNotFound, here), name);
    return Error(RaisedText(Messages::ComponentIdNotFound, here), id);
}

Error MakeBadCastError(uint32_t id, const std::string& interface_name, Here here) {
    // Passing `here` on makes the error name the caller's place.
    if (const char* const name = GetComponentName(id))
        return Error(RaisedText(Messages::BadNamedComponentCast, here), name, interface_name);
    return Error(RaisedText(Messages::BadComponentCast, here), id, interface_name);
}

}  // namespace Common
