#include "core/threads/thread_environment.h"

#include "core/threads/operational_context.h"

namespace Core {
namespace {

class DataOnlyOperationalContext final
    : public OperationalContext,
      public std::enable_shared_from_this<DataOnlyOperationalContext> {
public:
    explicit DataOnlyOperationalContext(std::shared_ptr<const OperationalContextData> data)
        : data_(std::move(data)) {}

    const Common::SourceLocation& GetCreationLocation() const override {
        return data_->GetCreationLocation();
    }
    void GetProperties(NamedTexts& properties) const override {
        if (const auto held = data_->GetProperties()) properties = *held;
    }
    const UserInfo& GetUserInfo() const override { return data_->GetUserInfo(); }
    Common::Error HandleEvent(const NamedTexts&, uint32_t&, NamedTexts&) override { return {}; }
    void Reserved6() override {}
    void* Reserved7() override { return nullptr; }
    void SetProgress(const OperationalProgress&) override {}
    void SetOperationalHandler(std::shared_ptr<OperationalHandler>) override {}
    uint64_t GetClientId() const override { return data_->GetClientId(); }
    Common::Error GetConnectionText(Common::String&) const override { return {}; }
    uint64_t GetRequestContentVersion() const override { return data_->GetRequestContentVersion(); }
    Common::Error AddSessionHandler(void*, void*) override { return {}; }
    std::shared_ptr<const OperationalContextData> GetData() override { return data_; }

private:
    const std::shared_ptr<const OperationalContextData> data_;
};

}  // namespace
}  // namespace Core

namespace Async::Detail {
namespace {

class OperationalContextEnvironment final : public ThreadEnvironment {
public:
    explicit OperationalContextEnvironment(Core::OperationalContext* context) : context_(context) {
        if (!context) return;
        if (auto data = context->GetData()) {
            data_only_ = std::make_shared<Core::DataOnlyOperationalContext>(std::move(data));
        }
    }

    void Apply() override { SetContext(data_only_.get()); }
    void Leave() override { SetContext(nullptr); }
    void Restore() override { SetContext(context_); }
    std::shared_ptr<ThreadEnvironment> Clone() const override {
        return std::make_shared<OperationalContextEnvironment>(*this);
    }

private:
    static void SetContext(Core::OperationalContext* context) {
        Core::OperationalContextAccessorImpl().SetContext(context);
    }

    Core::OperationalContext* context_;  // the thread's own, which may be gone by Apply
    std::shared_ptr<Core::OperationalContext> data_only_;
};

}  // namespace

void CompositeThreadEnvironment::Add(std::shared_ptr<ThreadEnvironment> environment) {
    members_.push_back(std::move(environment));
}

void CompositeThreadEnvironment::Apply() {
    for (const auto& member : members_) member->Apply();
}

void CompositeThreadEnvironment::Leave() {
    for (const auto& member : members_) member->Leave();
}

void CompositeThreadEnvironment::Restore() {
    for (const auto& member : members_) member->Restore();
}

std::shared_ptr<ThreadEnvironment> CompositeThreadEnvironment::Clone() const {
    auto clone = std::make_shared<CompositeThreadEnvironment>();
    for (const auto& member : members_) clone->Add(member->Clone());
    return clone;
}

std::shared_ptr<ThreadEnvironment> OperationalContextEnvironmentAccessor::Capture() {
    return std::make_shared<OperationalContextEnvironment>(
        Core::OperationalContextAccessorImpl().GetContext());
}

std::shared_ptr<Core::OperationalContext> HoldOperationalContext() {
    Core::OperationalContext* const context = Core::OperationalContextAccessorImpl().GetContext();
    if (auto* const own = dynamic_cast<Core::DataOnlyOperationalContext*>(context))
        return own->shared_from_this();
    return {std::shared_ptr<void>(), context};
}

}  // namespace Async::Detail
