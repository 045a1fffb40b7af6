#include "archive/places/locations/error_callbacks.h"

#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using Backup::Impl::ArchiveCallback;
using Backup::Impl::ArchiveEvent;

class PassingCallback : public ArchiveCallback {
public:
    explicit PassingCallback(std::shared_ptr<ArchiveCallback> target)
        : target_(std::move(target)) {}

    void OnEvent() override {
        if (!target_) {
            if (Error) Answer = Stop;
            return;
        }
        static_cast<ArchiveEvent&>(*target_) = *this;
        target_->OnEvent();
        static_cast<ArchiveEvent&>(*this) = *target_;
    }

private:
    const std::shared_ptr<ArchiveCallback> target_;
};

class BreakOnDiskFull final : public PassingCallback {
public:
    using PassingCallback::PassingCallback;

    void OnEvent() override {
        if (Kind == ErrorEvent && Error.FindByCode(Messages::DiskFull.code))
            Answer = Stop;
        else
            PassingCallback::OnEvent();
    }
};

}  // namespace

std::shared_ptr<ArchiveCallback> CreateArchiveCallback(std::shared_ptr<ArchiveCallback> target) {
    return std::make_shared<PassingCallback>(std::move(target));
}

std::shared_ptr<ArchiveCallback> CreateBreakOnDiskFull(std::shared_ptr<ArchiveCallback> target) {
    if (std::dynamic_pointer_cast<BreakOnDiskFull>(target)) return target;
    return std::make_shared<BreakOnDiskFull>(std::move(target));
}

}  // namespace VizOdiziv
