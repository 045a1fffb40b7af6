#pragma once

#include <memory>

#include "core/common/source_location.h"
#include "tasks/callbacks.h"

namespace VizOdiziv {

// Is told when an operation is cancelled, on the thread that cancels it.
class CancelCallback {
public:
    virtual void OnCancel() = 0;
    virtual ~CancelCallback() = default;
};

// What a long operation knows of its cancellation. Any thread may call it.
class SelfCanceller {
public:
    virtual bool IsCanceled() = 0;

    // Throws "Canceled." from the caller's place once the operation is cancelled.
    virtual void ThrowIfCanceled(Common::Here here = {}) = 0;

    // Where the operation is cancelled already the callback is told at once.
    virtual Registration<CancelCallback> RegisterCancelCallback(
        const std::weak_ptr<CancelCallback>& callback) = 0;

    virtual ~SelfCanceller() = default;
};

class Cancelable {
public:
    virtual void Cancel() = 0;
    virtual ~Cancelable() = default;
};

// Cancellation is final, and its callbacks are told once.
class Canceller : public SelfCanceller, public Cancelable {};

std::unique_ptr<Canceller> CreateStandardCanceller();

}  // namespace VizOdiziv
