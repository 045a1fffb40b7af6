#pragma once

#include "agent/component.h"
#include "archive/sessions/archive_session.h"
#include "dto/credentials.h"
#include "tasks/canceller.h"

namespace HostdeckBackup {

// Reads what cPanel has left of itself in a backup. It restores nothing.
class CPanelRestoreSession {
public:
    CPanelRestoreSession(const Common::String& backup_uri, const Common::String& archive_password,
                         const Common::Credentials& location_credentials,
                         Core::ComponentContainer& components,
                         std::shared_ptr<VizOdiziv::Canceller> canceller)
        : backup_uri_(backup_uri),
          archive_password_(archive_password),
          location_credentials_(location_credentials),
          components_(components),
          canceller_(std::move(canceller)) {}

    // Comes first. Whatever fails is the reason of NoCPanelData, which is given, not thrown.
    Common::Error Open();

    // The document that the panel saved, or an empty text.
    Common::String ReadPanelMetadata();

private:
    std::shared_ptr<VizOdiziv::ArchiveSession> OpenArchive() const;

    const Common::String backup_uri_;
    const Common::String archive_password_;
    const Common::Credentials location_credentials_;
    Core::ComponentContainer& components_;
    const std::shared_ptr<VizOdiziv::Canceller> canceller_;
    std::shared_ptr<VizOdiziv::ArchiveSession> session_;
};

}  // namespace HostdeckBackup
