#include "core/threads/operational_context.h"

#include "core/common/tracing.h"

namespace Core {
namespace {

constexpr uint32_t kCannotGetContext = 0xB70008;

class OperationalContextDataHolder final : public OperationalContextData {
public:
    explicit OperationalContextDataHolder(const OperationalContext& context)
        : creation_location_(context.GetCreationLocation()),
          client_id_(context.GetClientId()),
          user_info_(context.GetUserInfo().Clone()),
          content_version_(context.GetRequestContentVersion()) {
        auto properties = std::make_shared<NamedTexts>();
        context.GetProperties(*properties);
        properties_ = std::move(properties);
    }

    const Common::SourceLocation& GetCreationLocation() const override {
        return creation_location_;
    }
    std::shared_ptr<const NamedTexts> GetProperties() const override { return properties_; }
    uint64_t GetClientId() const override { return client_id_; }
    uint64_t GetRequestContentVersion() const override { return content_version_; }
    const UserInfo& GetUserInfo() const override { return *user_info_; }

private:
    const Common::SourceLocation creation_location_;
    const uint64_t client_id_;
    const std::shared_ptr<const UserInfo> user_info_;
    const uint64_t content_version_;
    std::shared_ptr<const NamedTexts> properties_;
};

}  // namespace

OperationalContext* OperationalContextAccessorImpl::GetContext() const {
    OperationalContext* context = nullptr;
    if (GetOperationalContext(&context, 1)) return context;
    Common::TraceErrorAtLevel1(Common::Error(kCannotGetContext));
    return nullptr;
}

void OperationalContextAccessorImpl::SetContext(OperationalContext* context) const {
    if (SetOperationalContext(context, 1)) return;
    const Common::Error error(kCannotSetContext);
    Common::TraceErrorAtLevel1(error);
    throw error;
}

std::shared_ptr<const OperationalContextData> BaseOperationalContext::GetData() {
    const std::lock_guard lock(mutex_);
    if (!data_) data_ = std::make_shared<OperationalContextDataHolder>(*this);
    return data_;
}

}  // namespace Core
