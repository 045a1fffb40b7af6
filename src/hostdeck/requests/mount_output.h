#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "hostdeck/json_rpc_error.h"

// What the mount tool prints, and how much of it may be shown. Texts are UTF-8.
namespace VizOdiziv::Hostdeck {

// The tool's options: names and values, with the secrets among them.
using MountOptions = std::vector<std::pair<std::string, std::string>>;

// What the tool prints: "DEVICE:" lines, each with a "MNTDIR:" line if its folder was mounted.
struct MountToolOutput {
    explicit MountToolOutput(const std::string& output);

    std::set<std::string> devices;
    std::vector<std::string> folders;  // of the devices, in their order
};

// What may be shown of a text that the tool has printed: it may tell the secrets that it was given.
// Where archive and share both have a password, a text that tells one is hidden whole.
std::string GetShownText(std::string text, const MountOptions& options);

// What the agent and the tool say when an archive's password is wrong, or a share refuses access:
// kPasswordWrong, kAccessDenied. `otherwise` for all other errors.
int32_t GetRefusalCode(uint64_t error, int32_t otherwise);

// The tool's own error, out of what it printed when it failed with these options.
HostdeckError ParseMountToolError(const std::string& output, const MountOptions& options = {});

}  // namespace VizOdiziv::Hostdeck
