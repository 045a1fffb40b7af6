/*
 * Hands out the strategy for reaching an archive, and translates the names that sessions use into
 * the agent's. The trivial environment ignores archive name, password and options and gives out
 * the one strategy it was made with.
 */
#include "archive/places/access_strategy.h"

#include "core/common/safe_assert.h"

namespace VizOdiziv {
namespace {

using Common::String;

class TrivialArchivePlaceAccessEnvironment final : public ArchivePlaceAccessEnvironment {
public:
    explicit TrivialArchivePlaceAccessEnvironment(
        std::shared_ptr<ArchivePlaceAccessStrategy> strategy)
        : strategy_(std::move(strategy)) {}

    std::shared_ptr<ArchivePlaceAccessStrategy> GetArchivePlaceAccessStrategy(
        const String&, const String&, const PropertyTree&) override {
        return strategy_;
    }

private:
    const std::shared_ptr<ArchivePlaceAccessStrategy> strategy_;
};

}  // namespace

void ArchiveNameResolver::RegisterName(const String& agent_name, const String& session_name) {
    SAFE_ASSERT(!agent_name.empty() && !session_name.empty());
    // A session name registered again takes the newer agent name. Several session names may lead
    // to the same agent name.
    names_[session_name] = agent_name;
}

String ArchiveNameResolver::ResolveName(const String& session_name) const {
    // After RegisterName("A", "S"), "S" gives "A", while the unregistered "T" gives "T".
    const auto found = names_.find(session_name);
    return found == names_.end() ? session_name : found->second;
}

std::shared_ptr<ArchivePlaceAccessEnvironment> CreateTrivialArchivePlaceAccessEnvironment(
    std::shared_ptr<ArchivePlaceAccessorFactory> accessor_factory,
    std::shared_ptr<StorageFactory> storage_factory) {
    // The one strategy brings one resolver, so a name registered through it by one session is
    // resolved for the others too.
    return std::make_shared<TrivialArchivePlaceAccessEnvironment>(
        std::make_shared<ArchivePlaceAccessStrategy>(std::move(accessor_factory),
                                                     std::move(storage_factory),
                                                     std::make_shared<ArchiveNameResolver>()));
}

}  // namespace VizOdiziv
