/*
 * Checks that opening a session leads to the archive of the given location, without any real
 * storage. The environment verifies the place and gives out a strategy whose accessor always
 * fails, putting the resolved archive name into the error, from which the test reads it.
 */
#include "archive/sessions/open_session.h"

#include <gtest/gtest.h>

#include "archive/places/messages.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

// Knows one place, which refuses to be opened but tells by which name the agent would know the
// archive.
class Environment final : public RawArchiveAccessEnvironment,
                          public ArchivePlaceAccessorFactory,
                          public std::enable_shared_from_this<Environment> {
public:
    std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const String& place_uri, const Common::Credentials&) override {
        EXPECT_EQ(place_uri, u"file:///archives");
        // shared_from_this needs the environment to be owned by a shared_ptr, as it is in the
        // test.
        return std::make_unique<ArchivePlaceAccessStrategy>(shared_from_this(), nullptr, Names);
    }
    std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const std::shared_ptr<Backup::Impl::ArchiveData>&, bool) override {
        return nullptr;
    }
    // Opening must get by without this facade; a call would end the test program.
    ArchiveManagement::BackupApiFacade& GetBackupApiFacade() override { std::abort(); }

    std::unique_ptr<ArchivePlaceAccessor> CreateAccessor() override {
        struct Accessor final : ArchivePlaceAccessor {
            std::unique_ptr<ArchivePlace> Open(
                const String& name, uint32_t, const ArchiveOpenParameters&,
                const std::shared_ptr<Canceller>&,
                const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>&) override {
                throw Error(Messages::StreamNotFound, Names->ResolveName(name));
            }
            std::shared_ptr<ArchiveNameResolver> Names;
        };
        auto accessor = std::make_unique<Accessor>();
        accessor->Names = Names;
        return accessor;
    }

    // One resolver for the strategy and the accessor, so a name recorded through the strategy also
    // takes effect in the accessor's ResolveName.
    const std::shared_ptr<ArchiveNameResolver> Names = std::make_shared<ArchiveNameResolver>();
};

TEST(OpenSession, OpensTheArchiveAtItsPlace) {
    const ArchiveLocation location{u"file:///archives", u"site.qxf", u"site", {}, false};
    const Error error = ThrownError([&] {
        OpenArchiveSession(nullptr, std::make_shared<Environment>(), location, MODE_READ, {},
                           CreateStandardCanceller());
    });
    // The messages are compared, as the code alone would not tell which archive was meant.
    EXPECT_EQ(error.GetMessage(), Error(Messages::StreamNotFound, u"site.qxf").GetMessage());
}

}  // namespace
}  // namespace VizOdiziv
