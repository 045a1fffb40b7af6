#include "archive/places/messenger_factory.h"

namespace VizOdiziv {
namespace {

class DefaultMessengerFactory final : public MessengerFactory {
public:
    Common::Ref<ArchiveManagement::Messenger> CreateMessenger(
        ArchiveManagement::BackupApiFacade& archive_manager,
        const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>&) override {
        return archive_manager.CreateMessenger(0);
    }
};

}  // namespace

std::shared_ptr<MessengerFactory> CreateDefaultMessengerFactory() {
    return std::make_shared<DefaultMessengerFactory>();
}

}  // namespace VizOdiziv
