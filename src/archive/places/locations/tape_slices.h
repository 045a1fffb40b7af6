#pragma once

#include <memory>
#include <vector>

#include "agent/backup_location.h"
#include "core/common/guid.h"

namespace VizOdiziv {

// The backups of archives on a tape.
class TapeSliceEnumerator {
public:
    // Adds their ids to the list and sorts it.
    virtual void GetSliceIds(const Common::String& archive_name,
                             std::vector<Common::Guid>& ids) = 0;
    virtual ~TapeSliceEnumerator() = default;
};

// The location lists the backups of its archives while this lives.
class EnumeratingScope {
public:
    explicit EnumeratingScope(Backup::BackupLocation* location);  // may be null
    EnumeratingScope(const EnumeratingScope&) = delete;
    EnumeratingScope& operator=(const EnumeratingScope&) = delete;
    ~EnumeratingScope();

private:
    uint32_t Exchange(uint32_t value);

    Backup::BackupLocation* const location_;
    uint32_t old_value_ = 0;
};

// Works on a copy of the location. The password is that of its archives.
std::shared_ptr<TapeSliceEnumerator> CreateTapeSliceEnumerator(Backup::BackupLocation& location,
                                                               const Common::String& password);

}  // namespace VizOdiziv
