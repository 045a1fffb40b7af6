#pragma once

#include "core/common/error.h"

namespace Data::Sqlite {

// Lets SQLite read databases that are no local files. Connections on any threads share one.
class Vfs {
public:
    virtual const char* GetName() const = 0;  // under which SQLite knows it

    // What stands behind SQLite's last failure, if anything does. Each error is given once.
    virtual Common::Error TakeLastError() = 0;

    virtual ~Vfs() = default;
};

}  // namespace Data::Sqlite
