#pragma once

#include <memory>
#include <string>

#include "agent/component.h"

// The agent's component for the account that it is registered with. The file "account.json" of the
// folder, a secret one, says:
//
//     {"id": "...", "userId": "...", "token": "..."}
//
// The token opens the backup console. Each question reads the file afresh.
std::unique_ptr<Core::Component> OpenAccount(const std::string& folder);
