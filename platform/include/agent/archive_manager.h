#pragma once

#include <vector>

#include "core/common/guid.h"
#include "core/ref/ref.h"

// The interfaces of the agent's archive manager, component kArchiveBrowserId, through which
// archives are opened.
namespace ArchiveManagement {

// Takes the questions and notices that come up while the agent works on an archive.
class Messenger : public Common::RefObject {};

class BackupApiFacade {
public:
    virtual ~BackupApiFacade() = default;
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void Reserved5() {}
    virtual void Reserved6() {}
    virtual void Reserved7() {}
    virtual void Reserved8() {}
    virtual void Reserved9() {}
    virtual void Reserved10() {}
    virtual Common::Ref<Messenger> CreateMessenger(uint32_t kind) = 0;  // only 0 is known
};

// Removes backups when a location asks for it.
class RealArchiveDeleter {
public:
    virtual void DeleteSlices(const std::vector<Common::Guid>& slices) = 0;
    virtual ~RealArchiveDeleter() = default;
};

}  // namespace ArchiveManagement
