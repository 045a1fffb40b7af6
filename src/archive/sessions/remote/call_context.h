/*
 * Holds what the work on one remote call may ask about its origin. The constructor copies the
 * client's id and the text of the connection, so the context keeps no hold on the connection and
 * can be used after it is gone. The fields never change, so reading them needs no lock.
 */
#pragma once

#include "core/common/source_location.h"
#include "core/threads/operational_context.h"
#include "network/connection.h"

namespace VizOdiziv {

// For the work on a call that another agent has made: there is no user, and nobody to ask, so each
// question is answered in the same way.
class SimpleOperationalContext final : public Core::BaseOperationalContext {
public:
    // The connection is used during construction alone. Both versions are those that the call
    // itself carries.
    SimpleOperationalContext(const Connectivity::Connection& connection, uint8_t format_version,
                             uint8_t content_version, Common::Here here = {})
        : location_(here),
          client_id_(connection.GetCreationValue()),
          connection_text_(connection.GetConnectionInfo().Text),
          format_version_(format_version),
          content_version_(content_version) {}

    const Common::SourceLocation& GetCreationLocation() const override { return location_; }
    void GetProperties(Core::NamedTexts& properties) const override;
    const Core::UserInfo& GetUserInfo() const override;
    Common::Error HandleEvent(const Core::NamedTexts& event, uint32_t& answer,
                              Core::NamedTexts& response) override;
    void Reserved6() override {}
    void* Reserved7() override { return nullptr; }
    void SetProgress(const Core::OperationalProgress& progress) override;
    void SetOperationalHandler(std::shared_ptr<Core::OperationalHandler> handler) override;
    uint64_t GetClientId() const override { return client_id_; }
    // Can't report a failure of the connection, as the text was fetched at construction.
    Common::Error GetConnectionText(Common::String& text) const override {
        text = connection_text_;
        return {};
    }
    uint64_t GetRequestContentVersion() const override { return content_version_; }
    Common::Error AddSessionHandler(void* handler, void* argument) override;

private:
    const Common::SourceLocation location_;
    // The value that the connection gives for its creation stands for the client.
    const uint64_t client_id_;
    const Common::String connection_text_;
    // The first appears in the properties only; the second is also what GetRequestContentVersion
    // returns.
    const uint8_t format_version_, content_version_;
};

}  // namespace VizOdiziv
