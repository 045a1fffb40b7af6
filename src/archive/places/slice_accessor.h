#pragma once

#include "agent/archive_browser.h"
#include "agent/component.h"
#include "archive/items/property_tree.h"

namespace VizOdiziv {

// What opens a backup of the agent. The password is a secret.
struct SliceAccessParameters {
    Common::String SliceUri;
    Common::Credentials Credentials;  // of the location
    Common::String Password;          // of the archive
    Core::ComponentContainer* Components;
    PropertyTree Options;  // of the session: "OpenRealSlice"
};

// A backup of the agent, opened when it is needed first. Any thread may use it.
class SliceAccessor {
public:
    virtual std::shared_ptr<Common::i_dir> OpenRootDirectory() = 0;
    virtual std::shared_ptr<ArchiveManagement::BackupContents> GetBackup() = 0;
    virtual std::vector<ArchiveManagement::VolumeRecord> GetVolumes() = 0;
    virtual ~SliceAccessor() = default;
};

std::shared_ptr<SliceAccessor> CreateSliceAccessor(SliceAccessParameters parameters);

}  // namespace VizOdiziv
