#pragma once

#include <string>

#include "network/sockets/socket_address.h"

namespace Network {

// A host's addresses; one that the system doesn't know is looked for in the SMB network. Defined
// there: network/browsing/smb/browser.cpp.
AddressList ResolveHost(const std::string& host, uint16_t port = 0);

}  // namespace Network
