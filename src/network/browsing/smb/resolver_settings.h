#pragma once

#include <string>
#include <vector>

namespace Network {

struct ResolverSettings {
    std::vector<std::string> NameServers;
    std::string Domain;  // of this host; empty for none
};

ResolverSettings ReadResolverSettings(const char* path = "/etc/resolv.conf");

// Whom to ask about the SMB network around this host: the address of its domain, or else its name
// servers.
std::vector<std::string> GetBrowseQueryAddresses();

}  // namespace Network
