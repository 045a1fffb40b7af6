#include "tasks/execution_context.h"

#include <ctime>
#include <map>
#include <mutex>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/threads/thread_environment.h"

namespace VizOdiziv {
namespace {

// Takes the agent's requests for all execution contexts of an operation, also those that come after
// it was cancelled.
class CancelRequests final : public Core::OperationalHandler {
public:
    Common::Error RequestCancel() override {
        return Common::CatchError([&] { cancellers_.NotifyAll(); });
    }
    Common::Error SecondRequest() override { return {}; }

    Registration<Cancelable> Register(const std::weak_ptr<Cancelable>& canceller) {
        return cancellers_.Register(canceller);
    }

private:
    OnceSignallingCallbackHolder<Cancelable, &Cancelable::Cancel> cancellers_;
};

// An operation of the agent while it has execution contexts. It may have several at a time, since
// whoever wants to ask the user makes one for the question, but the agent keeps only one handler.
class Operation {
    // The mutex is held while the agent gets or loses a handler. It may take its time for that, so
    // each of its operations has one.
    struct Current {
        std::mutex mutex;
        std::weak_ptr<Operation> operation;
    };

public:
    // That of the calling thread; null when it has none.
    static std::shared_ptr<Operation> Get() {
        auto context = Async::Detail::HoldOperationalContext();
        if (!context) return nullptr;
        const std::shared_ptr<Current> current = GetCurrent(context.get());
        const std::lock_guard lock(current->mutex);
        auto operation = current->operation.lock();
        if (!operation)
            current->operation = operation =
                std::make_shared<Operation>(std::move(context), current);
        return operation;
    }

    Operation(std::shared_ptr<Core::OperationalContext> operational_context,
              std::shared_ptr<Current> current)
        : context(std::move(operational_context)), current_(std::move(current)) {
        context->SetOperationalHandler(requests);
    }
    Operation(const Operation&) = delete;
    Operation& operator=(const Operation&) = delete;
    ~Operation() {
        const std::lock_guard lock(current_->mutex);
        if (!current_->operation.expired()) return;  // a thread that came just now has the next one
        Common::TraceExceptionOf([&] { context->SetOperationalHandler(nullptr); });
    }

    const std::shared_ptr<Core::OperationalContext> context;
    const std::shared_ptr<CancelRequests> requests = std::make_shared<CancelRequests>();

private:
    static std::shared_ptr<Current> GetCurrent(Core::OperationalContext* context) {
        static std::mutex mutex;
        static auto& known = *new std::map<Core::OperationalContext*, std::weak_ptr<Current>>;
        const std::lock_guard lock(mutex);
        std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
        auto current = known[context].lock();
        if (!current) known[context] = current = std::make_shared<Current>();
        return current;
    }

    const std::shared_ptr<Current> current_;
};

class WorkersExecutionContext final : public GenericExecutionContext {
public:
    explicit WorkersExecutionContext(Core::ComponentContainer* components)
        : components_(components) {
        if (!operation_) return;
        registration_ = operation_->requests->Register(canceller_);
        progress_handler_ = CreateRootProgressHandler(
            [context = operation_->context](uint32_t current, uint32_t total) {
                Core::OperationalProgress progress;
                progress.total = total;
                progress.current = current;
                progress.time = std::time(nullptr);
                context->SetProgress(progress);
            });
    }

    std::shared_ptr<ProgressCompositeUnit> CreateProgress(uint32_t steps) override {
        return CreateRootProgressUnit(progress_handler_, steps);
    }
    std::shared_ptr<DataTransferProgress> GetDataTransferProgress() override {
        return std::make_shared<DataTransferProgress>();
    }
    std::shared_ptr<Canceller> GetCanceller() override { return canceller_; }

    void ProcessEvent(const Core::NamedTexts& event, uint32_t& answer,
                      Core::NamedTexts& response) override {
        if (operation_)  // this object may have gone when the agent has the answer
            return Common::ThrowIfError(operation_->context->HandleEvent(event, answer, response));
        answer = 1;
        response.clear();
    }

    DMS::EventHandler& GetEventHandler() override { return event_handler_; }
    Vuva::Backup::ProgressCallback& GetProgressCallback() override { return progress_callback_; }
    Core::ComponentContainer* GetComponentRegistry() override { return components_; }
    Core::Optional<uint64_t> GetOptionalValue() override { return {}; }

private:
    Core::ComponentContainer* const components_;
    const std::shared_ptr<Operation> operation_ = Operation::Get();
    const std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    Registration<Cancelable> registration_;
    std::shared_ptr<RootProgressHandler> progress_handler_ = CreateNullRootProgressHandler();
    DMS::EventHandler event_handler_;
    Vuva::Backup::ProgressCallback progress_callback_;
};

class WorkersExecutionContextProvider final : public ExecutionContextProvider {
public:
    explicit WorkersExecutionContextProvider(Core::ComponentContainer* components)
        : components_(components) {}

    void Generate(std::shared_ptr<GenericExecutionContext>& context) override {
        context = std::make_shared<WorkersExecutionContext>(components_);
    }

private:
    Core::ComponentContainer* const components_;
};

}  // namespace

std::shared_ptr<ExecutionContextProvider> CreateWorkersExecutionContextProvider(
    Core::ComponentContainer* components) {
    return std::make_shared<WorkersExecutionContextProvider>(components);
}

}  // namespace VizOdiziv
