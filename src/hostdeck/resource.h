#pragma once

#include <string>

#include "core/common/guid.h"

namespace VizOdiziv::Hostdeck {

inline constexpr char kHost[] = "0";  // the machine, among the containers

// What a request is for: the machine, or one of its containers. Texts are UTF-8.
struct HostdeckResource {
    std::string InstanceId;  // the key in the agent's catalogue: a GUID in capitals
    std::string Name;        // the container's id, or kHost
    std::string Id;          // on the management server
    bool IsContainer;
};

// Of the ids that machines and containers have on the management server.
inline constexpr char kMachineIdStart[] = "phm.";
inline constexpr char kContainerIdEnd[] = "@5D37EB9E-61CE-49C0-B973-CF8EF7739F63";

inline HostdeckResource MakeHostResource(const Common::Guid& instance,
                                         const Common::Guid& machine) {
    return {instance.ToString(), kHost,
            kMachineIdStart + instance.ToString() + "@" + machine.ToString() + ".disks", false};
}

inline HostdeckResource MakeContainerResource(const std::string& uuid,
                                              const std::string& container) {
    return {uuid, container, "vm." + uuid + kContainerIdEnd, true};
}

}  // namespace VizOdiziv::Hostdeck
