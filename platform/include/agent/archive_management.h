#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "agent/access_management.h"
#include "core/file/dir.h"

// The agent's components that know the backups themselves.
namespace ArchiveManagement {

constexpr uint32_t kArchiveManagerId = 161;
constexpr uint32_t kArchiveBrowserId = 365;

// One backup in an archive.
struct SliceDescription {
    Common::String Name;                                    // a path or URI
    int64_t Time;                                           // of its creation, as in the catalogue
    std::map<std::string, Common::String> MetaInformation;  // "slice-stream-name"
};

class ArchiveManager {
public:
    virtual ~ArchiveManager() = default;

    // Lists the backups at the URIs.
    virtual Common::Error ListSlices(const std::vector<Common::String>& uris,
                                     const Common::String& password,
                                     const AccessManagement::ProfileCredentials& credentials,
                                     bool option, std::vector<SliceDescription>& slices) = 0;
};

// An opened backup.
class BrowsedSlice {
public:
    virtual ~BrowsedSlice() = default;

    // Its files: a directory with one for each volume.
    virtual Common::Error GetView(std::shared_ptr<Common::i_dir>& view) = 0;
};

class ArchiveBrowser {
public:
    virtual ~ArchiveBrowser() = default;
    virtual Common::Error OpenSlice(const Common::String& uri, const Common::String& password,
                                    const AccessManagement::ProfileCredentials& credentials,
                                    std::unique_ptr<BrowsedSlice>& slice) = 0;
};

}  // namespace ArchiveManagement
