#pragma once

#include "core/common/error.h"
#include "por/messages.h"

namespace Por {

// The errors of the object model; callers catch Common::Error. New ones have the trace level 1.
//
//     throw ModuleError(Messages::PropertyNotFound, name);
class ModuleError : public Common::Error {
public:
    template <class... Arguments>
    explicit ModuleError(const Common::RaisedText& text, const Arguments&... arguments)
        : Common::Error(text, arguments...) {
        With("TraceLevel", 1);
    }

    explicit ModuleError(const Common::Error& error) : Common::Error(error) {}  // as it is
};

}  // namespace Por
