#include "tasks/canceller.h"

#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

class StandardCanceller final : public Canceller {
public:
    bool IsCanceled() override { return callbacks_.IsSignalled(); }

    void ThrowIfCanceled(Common::Here here) override {
        if (IsCanceled()) throw Common::Error(Common::RaisedText(Messages::Canceled, here));
    }

    Registration<CancelCallback> RegisterCancelCallback(
        const std::weak_ptr<CancelCallback>& callback) override {
        return callbacks_.Register(callback);
    }

    void Cancel() override { callbacks_.NotifyAll(); }

private:
    OnceSignallingCallbackHolder<CancelCallback, &CancelCallback::OnCancel> callbacks_;
};

}  // namespace

std::unique_ptr<Canceller> CreateStandardCanceller() {
    return std::make_unique<StandardCanceller>();
}

}  // namespace VizOdiziv
