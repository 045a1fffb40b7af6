#include "network/browsing/smb/resolver_settings.h"

#include <unistd.h>

#include <fstream>
#include <sstream>
#include <string_view>

#include "network/sockets/socket_address.h"

namespace Network {
namespace {

// The word behind the keyword with which the line begins; empty for another line.
std::string ReadWord(const std::string& line, std::string_view keyword) {
    std::string word;
    if (line.starts_with(keyword)) std::istringstream(line.substr(keyword.size())) >> word;
    return word;
}

std::string GetHostDomain() {
    char name[256] = {};
    gethostname(name, sizeof(name) - 1);
    const std::string_view host = name;
    const size_t dot = host.find('.');
    return std::string(dot == host.npos ? "" : host.substr(dot + 1));
}

}  // namespace

ResolverSettings ReadResolverSettings(const char* path) {
    ResolverSettings settings;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        if (std::string server = ReadWord(line, "nameserver"); !server.empty())
            settings.NameServers.push_back(std::move(server));
        else if (std::string domain = ReadWord(line, "domain"); !domain.empty())
            settings.Domain = std::move(domain);
    }
    if (settings.Domain.empty()) settings.Domain = GetHostDomain();
    return settings;
}

std::vector<std::string> GetBrowseQueryAddresses() {
    ResolverSettings settings = ReadResolverSettings();
    const AddressList addresses = ResolveAddresses(settings.Domain);
    if (!addresses.empty()) return {addresses.front().ToHostName()};
    return std::move(settings.NameServers);
}

}  // namespace Network
