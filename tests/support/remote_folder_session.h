#pragma once

#include "support/folder_session.h"

namespace VizOdiziv {

// The same archive, but another agent serves it: one on this machine, which has the folder for a
// location. It lives as long as the session.
std::shared_ptr<ArchiveSession> OpenRemoteFolderSession(const std::filesystem::path& archive,
                                                        uint32_t mode,
                                                        const ArchiveOpenParameters& parameters,
                                                        std::shared_ptr<Canceller> canceller);

}  // namespace VizOdiziv
