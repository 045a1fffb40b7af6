#pragma once

#include <memory>

#include "agent/archive_manager.h"

// Locks archives between the threads of the agent, by their URIs. One writer goes beside any number
// of readers; an exclusive lock goes beside nothing. A wait is never cancelled.
std::unique_ptr<ArchiveManagement::ArchiveSynchronization> CreateArchiveLocks();
