#pragma once

#include <memory>
#include <string>

#include "agent/component.h"

// The agent's component that finds archives with their backups and opens these, and knows the
// locations where they lie. A backup is a folder with real files, "backups/NAME/VOLUME/..." below
// the agent's, beside "backups/NAME.json":
//
//     {
//         "uri": "/backups/web1.qxfx/1",     // of the backup alone
//         "stream": "/backups/web1.qxfx",    // of the archive; both lead to the backup
//         "time": 1766376000,
//         "password": "...",                 // of the archive, if it has one
//         "userName": "...", "userPassword": "..."    // for a share, what opens it
//     }
//
// The extra files that an application left in it are "backups/NAME.applications/ID/...".
//
// The mount tool reads the same files: platform/tools/zelvamnt.
std::unique_ptr<Core::Component> OpenBackups(const std::string& folder);
