#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "core/threads/event.h"

// The containers of this machine, as the tools of Virtuozzo list them. Texts are UTF-8. A tool that
// hangs is ended after half a minute: it must not keep everybody. What is done inside of them is
// done by exchange/exchange_folder.h.
//
// The functions give nothing, with a trace, when the tool fails: then nobody knows. An event ends
// it when it is set.
namespace VizOdiziv::Hostdeck {

// Whether this machine has Virtuozzo containers: none where the tool is missing.
std::optional<bool> IsParallelsServer(Common::Event* stop = nullptr);

// So long after the start the machine may be booting, and it is worth asking again.
inline constexpr std::chrono::minutes kLongestBoot(5);

// The folders that containers see as "/". New ones are looked for once a minute:
// exchange/task_manager.cpp.
std::optional<std::set<std::string>> ListContainerRoots(Common::Event* stop = nullptr);

// The id of the container with that root: "101" for "/vz/root/101".
std::string GetContainerId(const std::string& root);

// The UUIDs of containers, in capitals, by their ids. All panels may ask in the same minute: one
// list serves those who came before it was begun.
using ContainerUuids = std::map<std::string, std::string>;
std::optional<ContainerUuids> ListContainerUuids(Common::Event* stop = nullptr);

}  // namespace VizOdiziv::Hostdeck
