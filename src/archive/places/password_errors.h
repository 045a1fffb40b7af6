#pragma once

#include "core/common/error.h"

// Whether something failed because of an archive's password, whatever else the error tells.
namespace VizOdiziv {

bool IsIncorrectPasswordError(const Common::Error& error);
bool IsArchivePasswordError(const Common::Error& error);  // also when none was given

}  // namespace VizOdiziv
