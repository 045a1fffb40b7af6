#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/text/utf16.h"

namespace Network {

struct SmbCredentials {
    Common::String UserName, Password;

    bool operator==(const SmbCredentials&) const = default;
};

// How the helper ends.
enum SmbStatus : int {
    SmbSuccess = 0,
    SmbNotAccessible = 3,
    SmbAccessDenied = 5,
    SmbHostDown = 6,
    SmbOutOfMemory = 12
};

using SmbHelperLineHandler = std::function<void(const std::string& line)>;

// All work in the SMB network is done by a program, "vsamba", which this runs once: a verb with its
// arguments, and whoever logs on. The handler gets each line that it writes, while it runs. Gives
// its exit status, or -1 when it wasn't started or a signal ended it. After the limit it is ended.
//
//     masters [ADDRESS]             the master browsers: host lines
//     master [ADDRESS] WORKGROUP    those of one workgroup: host lines
//     hosts ADDRESS HOST            what a master browser knows: host-list lines
//     resolve [ADDRESS] HOST        a host by its name: host lines
//     status HOST                   the same, from itself: host lines
//     shares ADDRESS HOST           share lines
//     mount ADDRESS HOST SHARE FOLDER
//
// In a field "\x20" stands for the byte with that number. The password goes through the standard
// input, where no other user sees it.
int RunSmbHelper(const std::vector<std::string>& arguments,
                 const std::optional<SmbCredentials>& credentials,
                 const SmbHelperLineHandler& handler);

// The same for another program.
int RunSmbHelper(const std::string& program, std::vector<std::string> arguments,
                 const std::optional<SmbCredentials>& credentials,
                 const SmbHelperLineHandler& handler,
                 std::chrono::seconds limit = std::chrono::minutes(5));

// "ADDRESS HOST WORKGROUP M", where another letter than M means that it is no master browser. A
// host without a name is called by its address.
struct SmbHostLine {
    std::string Address, Host, Workgroup;
    bool IsMaster;
};
std::optional<SmbHostLine> ParseHostLine(const std::string& line);

// "HOST WORKGROUP ..." and "SHARE comment"; nothing for other lines.
using SmbPairLine = std::pair<std::string, std::string>;
std::optional<SmbPairLine> ParseHostListLine(const std::string& line);
std::optional<SmbPairLine> ParseShareLine(const std::string& line);

}  // namespace Network
