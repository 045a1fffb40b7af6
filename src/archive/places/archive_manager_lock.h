#pragma once

#include "agent/component.h"
#include "archive/places/access_strategy.h"
#include "archive/places/archive_lock.h"
#include "dto/credentials.h"

namespace VizOdiziv {

// Locks that the agent's archive manager keeps, by the names under which it knows the archives. The
// flag is between it and who sets it.
std::shared_ptr<AppArchiveLockFactory> CreateArchiveManagerLockFactory(
    Core::ComponentContainer& components, std::shared_ptr<const ArchiveNameResolver> resolver,
    const Common::String& place_uri, const Common::Credentials& credentials, bool flag);

// What locks an archive: nothing, or the archive manager.
enum class LockMode : uint32_t { None = 0, ArchiveManager = 1, ArchiveManagerWithFlag = 2 };

std::shared_ptr<AppArchiveLockFactory> CreateArchiveLockFactory(
    LockMode mode, Core::ComponentContainer& components,
    std::shared_ptr<const ArchiveNameResolver> resolver, const Common::String& place_uri,
    const Common::Credentials& credentials);

}  // namespace VizOdiziv
