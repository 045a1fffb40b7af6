#pragma once

#include "archive/places/meta/app_archive_data.h"

// Archives that keep their archive data twice: "archive.qxf" and, beside it, "archive_dup.qxf". A
// commit goes to the first copy, and once it is flushed there to the second. So one of them always
// has a whole end, whenever the writer dies.
namespace VizOdiziv {

// Looks at both copies and serves the one whose last whole end lies furthest on, up to this end.
// What lies behind is of a commit that broke off, or that somebody is writing. A copy that fell
// behind is traced, and rebuilt by the next change.
//
// Throws 0x1650010 when a file of another kind stands there: `main` when it is to be read, either
// one when it is to be written.
std::unique_ptr<AppArchiveData> CreateAppArchiveDataWithRedundancy(
    std::shared_ptr<BackupStreamAccessor> accessor, std::shared_ptr<AppArchiveData> main,
    const Common::String& base_name, bool is_read_only);

void DeleteSecondaryMetaStream(BackupStreamAccessor& accessor, const Common::String& base_name);
Common::String GetSecondaryMetaStreamName(const Common::String& base_name);

}  // namespace VizOdiziv
