#pragma once

#include <memory>
#include <string>

#include "agent/backup_location.h"

// An archive location of the agent that is a folder of this machine. The data of an archive is the
// file of that name, in one volume, which only its owner can open. Where a name would lead out of
// the folder, by a "/" or by a symbolic link that stands there, access is denied.
//
// The flush of a file that was created takes its name to the disk, too.
//
// An online one holds archives of the new format alone, which have local copies, and its lists lag
// behind: they show nothing.
std::unique_ptr<Backup::BackupLocation> OpenFolderLocation(const std::string& path,
                                                           bool is_online = false);
