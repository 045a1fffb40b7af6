/*
 * Builds the opener for one archive out of a resolved URI. The place, both names and the remote
 * flag come from the resolver. An archive that isn't remote also gets an environment over a slice
 * accessor, while a remote one goes without. No session is opened here; that happens when Open is
 * called on the result.
 */
#include "archive/sessions/open_application_data.h"

#include "archive/places/extra_files_place.h"
#include "core/common/exception.h"

namespace VizOdiziv {

std::unique_ptr<ArchiveSessionOpener> CreateAaibArchiveSessionOpener(
    std::shared_ptr<ExecutionContextProvider> contexts, const UriResolver& resolver,
    const Common::Credentials& credentials, const ArchiveOpenParameters& parameters,
    Core::ComponentContainer& components, std::shared_ptr<Canceller> canceller,
    const std::string& application_id, std::shared_ptr<StorageFactory> storage_factory) {
    Common::CheckExpression(resolver.IsAaibArchive(), "uriResolver.IsAaibArchive()");

    // Stays null for a remote archive: OpenArchiveSession uses the environment for local places
    // alone.
    std::shared_ptr<RawArchiveAccessEnvironment> environment;
    if (!resolver.IsRemoteArchive()) {
        // The read options may be absent; the password is then a default-constructed string.
        auto slice = CreateSliceAccessor({
            .SliceUri = resolver.GetSliceUri(),
            .Credentials = credentials,
            .Password =
                parameters.ReadOptions ? parameters.ReadOptions->Password : Common::String(),
            .Components = &components,
            .Options = parameters.SessionOptions,
        });
        environment = CreateRawArchiveAccessEnvironmentOverAaib(
            application_id, std::move(slice), components, std::move(storage_factory),
            LockMode::ArchiveManager);
    }
    // The name of the stream and the one under which sessions open the archive come from different
    // getters. The constructor throws if the place or the name of the stream is empty.
    return std::make_unique<ArchiveSessionOpener>(std::move(contexts), std::move(environment),
                                                  ArchiveLocation{
                                                      .PlaceUri = resolver.GetArchivePlaceUri(),
                                                      .StreamName = resolver.GetArchiveName(),
                                                      .ArchiveName = resolver.GetArchiveFileName(),
                                                      .Credentials = credentials,
                                                      .IsRemote = resolver.IsRemoteArchive(),
                                                  },
                                                  parameters, std::move(canceller));
}

}  // namespace VizOdiziv
