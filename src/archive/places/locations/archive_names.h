#pragma once

#include "agent/backup_location.h"

// What the agent's archive data tells of its archive.
namespace VizOdiziv {

// The name of the archive that a file belongs to, whichever of its volumes it is. A URI of an
// archive is its name already. "site2.qxf" passes for a volume of "site": where the caller knows
// the archive's name, that one holds.
Common::String GetArchiveNameFromFileName(const Common::String& file_name);
Common::String GetArchiveNameOfArchiveData(Backup::Impl::ArchiveData& data);

// The address of its location, unescaped; for a folder its path.
Common::String GetArchiveDataLocationPath(Backup::Impl::ArchiveData& data);

// Those that open the location; empty where it needs none.
Common::Credentials GetArchiveDataCredentials(Backup::Impl::ArchiveData& data);

}  // namespace VizOdiziv
