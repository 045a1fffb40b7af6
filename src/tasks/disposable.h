#pragma once

#include "core/common/error.h"
#include "tasks/atomic_flag.h"
#include "tasks/messages.h"

namespace VizOdiziv {

// An object that becomes invalid once, and whose operations ask first whether it still is valid.
class Disposable {
public:
    // Throws "The object is invalid." from the caller's place.
    void EnsureNotDisposed(Common::Here here = {}) const {
        if (!valid_.IsSet()) throw Common::Error(Common::RaisedText(Messages::ObjectInvalid, here));
    }

    // True for the one call that made the object invalid.
    bool Dispose() { return valid_.TrySet(false); }

private:
    AtomicFlag valid_{true};
};

}  // namespace VizOdiziv
