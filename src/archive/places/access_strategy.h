#pragma once

#include <map>

#include "archive/items/property_tree.h"
#include "archive/places/archive_place.h"

namespace VizOdiziv {

class StorageFactory;

// How the agent calls the archives that sessions open under other names. One thread at a time.
class ArchiveNameResolver {
public:
    void RegisterName(const Common::String& agent_name, const Common::String& session_name);

    // The same name where none is registered for it.
    Common::String ResolveName(const Common::String& session_name) const;

private:
    std::map<Common::String, Common::String> names_;  // by those of the sessions
};

// How a session reaches its archive: what opens the place, what opens the storages in it, and the
// names by which others who work on the archive, such as its lock, find it.
class ArchivePlaceAccessStrategy {
public:
    // Without a resolver, names are not registered, and each stands for itself.
    ArchivePlaceAccessStrategy(std::shared_ptr<ArchivePlaceAccessorFactory> accessor_factory,
                               std::shared_ptr<StorageFactory> storage_factory,
                               std::shared_ptr<ArchiveNameResolver> resolver = nullptr)
        : accessor_factory_(std::move(accessor_factory)),
          storage_factory_(std::move(storage_factory)),
          resolver_(std::move(resolver)) {}

    void RegisterName(const Common::String& agent_name, const Common::String& session_name) {
        if (resolver_) resolver_->RegisterName(agent_name, session_name);
    }
    Common::String ResolveName(const Common::String& session_name) const {
        return resolver_ ? resolver_->ResolveName(session_name) : session_name;
    }
    const std::shared_ptr<ArchivePlaceAccessorFactory>& GetArchivePlaceAccessorFactory() const {
        return accessor_factory_;
    }
    const std::shared_ptr<StorageFactory>& GetStorageFactory() const { return storage_factory_; }

private:
    const std::shared_ptr<ArchivePlaceAccessorFactory> accessor_factory_;
    const std::shared_ptr<StorageFactory> storage_factory_;
    const std::shared_ptr<ArchiveNameResolver> resolver_;
};

// Gives a session the strategy for the archive that it opens. The options are those of the
// archive's open parameters.
class ArchivePlaceAccessEnvironment {
public:
    virtual std::shared_ptr<ArchivePlaceAccessStrategy> GetArchivePlaceAccessStrategy(
        const Common::String& archive_name, const Common::String& password,
        const PropertyTree& options) = 0;
    virtual ~ArchivePlaceAccessEnvironment() = default;
};

// Has one strategy for all archives.
std::shared_ptr<ArchivePlaceAccessEnvironment> CreateTrivialArchivePlaceAccessEnvironment(
    std::shared_ptr<ArchivePlaceAccessorFactory> accessor_factory,
    std::shared_ptr<StorageFactory> storage_factory);

}  // namespace VizOdiziv
