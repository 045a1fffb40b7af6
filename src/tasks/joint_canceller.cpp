#include "tasks/joint_canceller.h"

namespace VizOdiziv {
namespace {

class JointCanceller final : public Canceller, public CancelCallback {
public:
    JointCanceller(std::weak_ptr<Canceller> outer, std::shared_ptr<Canceller> own)
        : outer_(std::move(outer)), own_(std::move(own)) {}

    // An outer canceller that is cancelled already calls OnCancel at once, through the reference.
    void Follow(const std::weak_ptr<CancelCallback>& self) {
        if (const auto outer = outer_.lock()) registration_ = outer->RegisterCancelCallback(self);
    }

    bool IsCanceled() override {
        const auto outer = outer_.lock();
        return (outer && outer->IsCanceled()) || own_->IsCanceled();
    }

    void ThrowIfCanceled(Common::Here here) override {
        if (const auto outer = outer_.lock()) outer->ThrowIfCanceled(here);
        own_->ThrowIfCanceled(here);
    }

    Registration<CancelCallback> RegisterCancelCallback(
        const std::weak_ptr<CancelCallback>& callback) override {
        return own_->RegisterCancelCallback(callback);
    }

    void Cancel() override { own_->Cancel(); }
    void OnCancel() override { Cancel(); }

private:
    const std::weak_ptr<Canceller> outer_;
    const std::shared_ptr<Canceller> own_;
    Registration<CancelCallback> registration_;
};

}  // namespace

std::shared_ptr<Canceller> CreateJointCanceller(const std::weak_ptr<Canceller>& outer,
                                                std::shared_ptr<Canceller> own) {
    const auto canceller = std::make_shared<JointCanceller>(outer, std::move(own));
    canceller->Follow(canceller);
    return canceller;
}

}  // namespace VizOdiziv
