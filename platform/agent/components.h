#pragma once

#include <set>

#include "account.h"
#include "agent/access_management.h"
#include "agent/archive_manager.h"
#include "agent/configuration_accessor.h"
#include "agent/data_management.h"
#include "agent/http.h"
#include "agent/mundrel_client.h"
#include "agent/service.h"
#include "backups.h"
#include "catalogue.h"
#include "configuration.h"
#include "core/common/dynamic_caster.h"
#include "http_client.h"
#include "profiles.h"

// Tells the services that are registered with it when to run.
class Server final : public Core::Component,
                     public Common::DynamicCasterImpl,
                     public Core::ServerEnvironment {
public:
    Server() { RegisterInterface<Core::ServerEnvironment>(*this); }

    uint32_t GetVersion() override { return 1; }

    Common::Error RegisterStatusHandler(const Common::SourceLocation&,
                                        Core::ServerStatusHandler& handler) override {
        handlers_.insert(&handler);
        return {};
    }
    Common::Error UnregisterStatusHandler(const Common::SourceLocation&,
                                          Core::ServerStatusHandler& handler) override {
        handlers_.erase(&handler);
        return {};
    }

    void SetStatus(Core::ServerStatus status) {
        for (Core::ServerStatusHandler* handler : handlers_) handler->OnServerStatusChanged(status);
    }

private:
    std::set<Core::ServerStatusHandler*> handlers_;
};

// The components that the module asks for. What they know is plain data from one folder, where each
// has a file or a folder of its own; its header says how that looks.
class Components final : public Core::ComponentContainer {
public:
    explicit Components(const std::string& folder)
        : account_(OpenAccount(folder)),
          backups_(OpenBackups(folder)),
          catalogue_(OpenCatalogue(folder)),
          configuration_(OpenConfiguration(folder)),
          http_client_(OpenHttpClient(folder)),
          profiles_(OpenProfiles(folder)) {}

    Core::Component* GetComponent(uint32_t id) override {
        switch (id) {
            case Core::kServerEnvironmentId:
                return &server;
            case Dml::kPostOfficeId:
            case Dml::kObjectRegistryId:
                return catalogue_.get();
            case Msp::Agent::kConfigurationAccessorId:
                return configuration_.get();
            case AccessManagement::kProfilesId:
                return profiles_.get();
            case ArchiveManagement::kArchiveManagerId:
            case ArchiveManagement::kArchiveBrowserId:
            case LocationManagement::kLocationManagerId:
                return backups_.get();
            case Http::kTransportFactoryId:
                return http_client_.get();
            case MundrelClient::kClientFactoryId:
                return account_.get();
            default:
                return nullptr;
        }
    }

    Server server;

private:
    const std::unique_ptr<Core::Component> account_, backups_, catalogue_, configuration_,
        http_client_, profiles_;
};
