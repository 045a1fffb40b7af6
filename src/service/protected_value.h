#pragma once

#include <string>

#include "service/profile.h"

namespace AccessManagement {

// Reads a secret from the agent's protected storage. A failure there becomes the reason of
// CannotAccessProtectedStorage.
std::string CallWithProtectedStorageError(const ProfileAccess& access, uint32_t type,
                                          const Common::String& name, Common::Here here = {});

}  // namespace AccessManagement
