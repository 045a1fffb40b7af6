#pragma once

#include "archive/sessions/archive_session.h"

namespace VizOdiziv {

struct ArchiveItem {
    ItemUid Uid;
    uint32_t Rank = 0;
    std::shared_ptr<VizOdiziv::DataReader> DataReader;  // works on without the items reader
};

// The item of that type at the path, in the backup of that time, with the properties of one rank or
// of all. Without one: ItemNotFound.
ArchiveItem GetArchiveItem(ArchiveSession& session, const Common::String& path, uint32_t item_type,
                           int64_t backup_time, std::optional<uint32_t> rank = {});

std::optional<ArchiveItem> FindArchiveItem(ArchiveSession& session, const Common::String& path,
                                           uint32_t item_type, int64_t backup_time,
                                           std::optional<uint32_t> rank = {});

}  // namespace VizOdiziv
