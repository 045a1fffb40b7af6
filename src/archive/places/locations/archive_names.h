#pragma once

#include "agent/backup_location.h"

// What the agent's archive data tells of its archive.
namespace VizOdiziv {

// The name of the archive that a file belongs to, whichever of its volumes it is. A URI of an
// archive is its name already. "site2.qxf" passes for a volume of "site".
Common::String GetArchiveNameFromFileName(const Common::String& file_name);

// Whoever opens the archive may call it as he likes. Where the file bears that name, it holds.
Common::String GetArchiveNameOfArchiveData(Backup::Impl::ArchiveData& data,
                                           const Common::String& opened_name);

// The address of its location, unescaped; for a folder its path.
Common::String GetArchiveDataLocationPath(Backup::Impl::ArchiveData& data);

// Those that open the location; empty where it needs none.
Common::Credentials GetArchiveDataCredentials(Backup::Impl::ArchiveData& data);

}  // namespace VizOdiziv
