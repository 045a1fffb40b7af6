#pragma once

#include <memory>

#include "network/session.h"

namespace Network {

// Sends a keep-alive over each session at its interval, from a thread of its own. A session that
// can't send one ends.
std::shared_ptr<SessionChecker> CreateDeadSessionAborter();

}  // namespace Network
