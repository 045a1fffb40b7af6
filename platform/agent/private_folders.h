#pragma once

// The module's folders are fixed paths. This gives the process, and the programs it starts, empty
// ones in memory, which vanish with it: the machine sees none of them. False, with errno set, where
// the system refuses that; the module then uses the machine's own. Before any thread is started.
bool MakeModuleFoldersPrivate();
