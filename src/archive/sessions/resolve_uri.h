#pragma once

#include <variant>

#include "agent/archive_manager.h"
#include "agent/component.h"
#include "archive/items/open_parameters.h"

namespace VizOdiziv {

// Which backup of an archive: any, the newest at a time, or the one with that id.
using SliceSpecifier = std::variant<std::monostate, uint64_t, Common::Guid>;

// What a URI of an archive or a backup leads to. It never changes.
class UriResolver {
public:
    virtual Common::String GetUri() const = 0;              // that was resolved
    virtual Common::String GetSliceUri() const = 0;         // of the backup to open
    virtual Common::String GetArchivePlaceUri() const = 0;  // of the place that holds the archive
    virtual Common::String GetArchiveUri() const = 0;
    virtual Common::String GetArchiveName() const = 0;
    virtual Common::String GetArchiveFileName() const = 0;  // without its extension
    virtual uint64_t GetSliceOffset() const = 0;            // in an archive in the cloud
    virtual SliceSpecifier GetSliceSpecifier() const = 0;
    virtual bool GetLocationFlag() const = 0;
    virtual bool IsRemoteArchive() const = 0;  // another agent serves it
    virtual bool IsCloudArchive() const = 0;
    virtual bool IsAaibArchive() const = 0;  // its backups hold data of applications
    virtual LocationManagement::LocationDescriptor GetLocationDescriptor() const = 0;
    virtual bool IsLegacyFormatArchive() const = 0;
    virtual bool IsArchive3Format() const = 0;
    virtual bool HasApplication(const std::string& id) const = 0;
    virtual ~UriResolver() = default;
};

// Asks the agent's managers of archives and locations. Without them a URI is a path, and leads to
// an archive only. Errors may hold the URI, but no password that is in it.
std::shared_ptr<const UriResolver> CreateUriResolver(Core::ComponentContainer& components,
                                                     const SliceLocation& location);

}  // namespace VizOdiziv
