#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

// The containers of this machine, as the tools of Virtuozzo list them. Texts are UTF-8. A tool that
// hangs is ended after half a minute: it must not keep everybody. What is done inside of them is
// done by exchange/exchange_folder.h.
namespace VizOdiziv::Hostdeck {

// Whether this machine has Virtuozzo containers.
bool IsParallelsServer();

// The folders that containers see as "/"; nothing, with a trace, when the tool fails. New ones are
// looked for once a minute: exchange/task_manager.cpp.
std::optional<std::set<std::string>> ListContainerRoots();

// The UUIDs of containers by their ids; none when the tool fails. All panels may ask in the same
// minute: one list serves those who came before it was begun.
std::map<std::string, std::string> ListContainerUuids();

}  // namespace VizOdiziv::Hostdeck
