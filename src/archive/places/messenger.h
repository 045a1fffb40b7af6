#pragma once

#include <memory>

#include "agent/archive_manager.h"

namespace VizOdiziv {

// Gives a location that is opened its messenger. The deleter is that of the session that opens it.
class MessengerFactory {
public:
    virtual Common::Ref<ArchiveManagement::Messenger> CreateMessenger(
        ArchiveManagement::BackupApiFacade& archive_manager,
        const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>& deleter) = 0;
    virtual ~MessengerFactory() = default;
};

// One of the archive manager's own, which has no use for the deleter.
std::shared_ptr<MessengerFactory> CreateDefaultMessengerFactory();

}  // namespace VizOdiziv
