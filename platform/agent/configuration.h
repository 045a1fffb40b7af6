#pragma once

#include <memory>
#include <string>

#include "agent/component.h"

// The agent's component for its own configuration. It finds what a person or a test has written
// into the file "configuration.json" of the folder, in the manner of unit_file.h:
//
//     {
//         "Uplink.Address.Address": "management.example.com",
//         "RegistrationServer": {"Address": "https://account.example.com", "Port": 443},
//         "Authentication": {"UserName": "...", "Password": "..."}
//     }
//
// All other properties that the agent's configuration has may be there too; any that are missing
// are empty. Each question reads the file, a secret one, afresh.
std::unique_ptr<Core::Component> OpenConfiguration(const std::string& folder);
