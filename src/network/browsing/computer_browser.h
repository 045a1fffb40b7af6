#pragma once

#include <memory>

#include "core/file/dir.h"
#include "network/browsing/computer_identifier.h"
#include "network/browsing/connection_settings.h"

namespace Network {

class ComputerDiscovery;
struct ChangeListener;

// Credentials for connections to a computer, given to its directory.
struct LogonIoctlRequest : Common::IoctlRequest {
    LogonIoctlRequest(const Common::String* user, const Common::String* password)
        : IoctlRequest("SPWD"), UserName(user), Password(password) {}

    const Common::String* UserName;  // null: none
    const Common::String* Password;
};

// The computers around as a directory; each is a directory without entries. All objects of one tree
// share the discovery, which learns of computers.
class ComputerBrowser : public Common::i_dir {
public:
    explicit ComputerBrowser(const ComputerBrowserConfig& config);
    ~ComputerBrowser() override;

    // Asks the computer at this address; over UDP only if it isn't known yet. Throws why there is
    // none: what the connection failed with, or NoAgentAnswers. Any thread may call.
    std::unique_ptr<ComputerIdentifier> FindComputer(const SocketAddress& address);

    std::unique_ptr<Common::i_file> OpenI(const Common::String& name, uint8_t share_mode) override;
    std::unique_ptr<Common::i_file> OpenI(iterator& entry, uint8_t share_mode) override;
    std::unique_ptr<Common::i_file> OpenI(const Common::file_identifier& entry,
                                          uint8_t share_mode) override;
    std::unique_ptr<Common::i_dir> OpenDir(const Common::String& name) override;
    std::unique_ptr<Common::i_dir> OpenDir(iterator& entry) override;
    std::unique_ptr<Common::i_dir> OpenDir(const Common::file_identifier& entry) override;
    std::unique_ptr<Common::i_dir> OpenDirOfFile(Common::String& path) override;
    std::unique_ptr<iterator> GetIterator() override;
    std::unique_ptr<iterator> GetIterator(const Common::String& name) override;
    std::unique_ptr<iterator> GetIterator(const Common::file_identifier& entry) override;
    std::unique_ptr<iterator> GetSelfIterator() override;
    Relation CompareDir(Common::i_dir& other) override;
    int CompareIdentifiers(const Common::file_identifier& a,
                           const Common::file_identifier& b) override;
    void EnableNotification(std::shared_ptr<Common::NotificationSink> sink) override;
    void RearmNotification() override;

protected:
    // Another object of the same tree; by default a listener of its own.
    explicit ComputerBrowser(std::shared_ptr<ComputerDiscovery> discovery,
                             std::shared_ptr<ChangeListener> listener = {});

    const std::shared_ptr<ComputerDiscovery> discovery_;

private:
    const std::shared_ptr<ChangeListener> listener_;
};

}  // namespace Network
