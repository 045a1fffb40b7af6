#pragma once

#include <string>

// The module's folders are fixed paths. This gives the process, and the programs it starts, ones of
// their own: the machine sees none of them. "/etc/Quorvan" is the folder "etc" of the agent's data,
// "/usr/lib/Quorvan" is "lib" and "/var/lib/Quorvan" is "var"; those that are not there are empty
// ones in memory, which vanish with the process. False, with errno set, where the system refuses
// that; the module then uses the machine's own. Before any thread is started.
bool MakeModuleFoldersPrivate(const std::string& data);
