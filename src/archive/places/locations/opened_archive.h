#pragma once

#include "agent/backup_location.h"

// What the agent's archive data tells of its archive.
namespace VizOdiziv {

// As its file says: whoever opens the archive may call it as he likes. His name only decides where
// the file could be that of two.
Common::String GetArchiveNameOfArchiveData(Backup::Impl::ArchiveData& data,
                                           const Common::String& opened_name);

// The address of its location, unescaped; for a folder its path.
Common::String GetArchiveDataLocationPath(Backup::Impl::ArchiveData& data);

// Those that open the location; empty where it needs none.
Common::Credentials GetArchiveDataCredentials(Backup::Impl::ArchiveData& data);

}  // namespace VizOdiziv
