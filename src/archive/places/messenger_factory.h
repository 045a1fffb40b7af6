#pragma once

#include <memory>

#include "agent/archive_manager.h"

namespace VizOdiziv {

// Gives a location that is opened its messenger, which takes the agent's questions and notices. The
// deleter is that of the session that opens it. What we answer to errors ourselves stands in
// locations/error_callbacks.h.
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
