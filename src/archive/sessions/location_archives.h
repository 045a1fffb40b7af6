#pragma once

#include "archive/places/archive_manager_lock.h"
#include "archive/places/messenger_factory.h"
#include "archive/places/raw_archive_access.h"

namespace VizOdiziv {

// For the archives at the agent's locations, with all storages of choose_storage.h and then those
// of the factory. The components outlive it.
std::shared_ptr<RawArchiveAccessEnvironment> CreateRawArchiveAccessOverComponents(
    Core::ComponentContainer& components, std::shared_ptr<StorageFactory> storage_factory,
    std::shared_ptr<MessengerFactory> messenger_factory, LockMode lock_mode);

}  // namespace VizOdiziv
