#pragma once

#include <functional>

#include "tasks/canceller.h"

namespace VizOdiziv {

// Calls the function when somebody asks whether he is cancelled, who then is if it throws.
class WatchedCanceller final : public Canceller {
public:
    explicit WatchedCanceller(std::function<void()> on_question)
        : on_question_(std::move(on_question)) {}

    bool IsCanceled() override { return false; }
    void ThrowIfCanceled(Common::Here) override { on_question_(); }
    Registration<CancelCallback> RegisterCancelCallback(
        const std::weak_ptr<CancelCallback>&) override {
        return {};
    }
    void Cancel() override {}

private:
    const std::function<void()> on_question_;
};

}  // namespace VizOdiziv
