#pragma once

#include <memory>

#include "agent/operational_context.h"
#include "network/security_token.h"

namespace Connectivity {

// What the agent may ask of the user behind a connection. An elevated one counts as an
// administrator, whatever the token says; the other flag is what the peer says.
std::shared_ptr<Core::UserInfo> CreateUserInfo(Security::Token user, bool is_elevated,
                                               bool is_administrator);

}  // namespace Connectivity
