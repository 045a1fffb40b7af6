#pragma once

#include <memory>

#include "network/session.h"

namespace Network {

// Sends a keep-alive over each session at its interval, from a thread of its own, and ends a
// session that can't send one.
std::shared_ptr<SessionChecker> CreateDeadSessionAborter();

}  // namespace Network
