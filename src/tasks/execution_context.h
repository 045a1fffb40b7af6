#pragma once

#include <cstdint>
#include <memory>

#include "agent/component.h"
#include "agent/operational_context.h"
#include "core/common/optional.h"
#include "tasks/canceller.h"
#include "tasks/progress.h"
#include "tasks/value_generator.h"

// Listeners that an operation can ask for. The order of their functions is part of the interface;
// what is not overridden does nothing.
namespace DMS {

class EventHandler {
public:
    virtual ~EventHandler() = default;
    virtual void OnEvent1(const void*) {}
    virtual void OnEvent2(const void*) {}
    virtual void OnEvent3(const void*) {}
    virtual void OnEvent4(const void*) {}
    virtual void OnEvent5(const void*) {}
    virtual void OnEvent6(const void*) {}
};

}  // namespace DMS

namespace Vuva::Backup {

class ProgressCallback {
public:
    virtual ~ProgressCallback() = default;
    virtual void OnProgress1(uint64_t) {}
    virtual void OnProgress2(uint64_t, uint32_t) {}
    virtual void OnProgress3(uint64_t, uint64_t) {}
};

}  // namespace Vuva::Backup

namespace VizOdiziv {

class DataTransferProgress {
public:
    virtual ~DataTransferProgress() = default;
    virtual void OnTransfer1() {}
    virtual void OnTransfer2(uint64_t) {}
    virtual void OnTransfer3(uint64_t) {}
    virtual void OnTransfer4(uint64_t) {}
};

// What a long operation needs of its surroundings: it shows its progress, hears of cancellation,
// asks the user and finds the agent's components.
class GenericExecutionContext {
public:
    virtual ~GenericExecutionContext() = default;

    // For one tree: when it has ended, the context shows no other.
    virtual std::shared_ptr<ProgressCompositeUnit> CreateProgress(uint32_t steps) = 0;
    virtual std::shared_ptr<DataTransferProgress> GetDataTransferProgress() = 0;
    virtual std::shared_ptr<Canceller> GetCanceller() = 0;

    // Asks whoever can decide on the event, and waits for the answer and the response. Throws when
    // nobody could be asked. The context may be destroyed meanwhile: the operation may end before
    // he answers.
    virtual void ProcessEvent(const Core::NamedTexts& event, uint32_t& answer,
                              Core::NamedTexts& response) = 0;

    virtual DMS::EventHandler& GetEventHandler() = 0;
    virtual Vuva::Backup::ProgressCallback& GetProgressCallback() = 0;
    virtual Core::ComponentContainer* GetComponentRegistry() = 0;
    virtual Core::Optional<uint64_t> GetOptionalValue() = 0;
};

using ExecutionContextProvider = ValueGenerator<std::shared_ptr<GenericExecutionContext>>;

// Generates contexts for the agent's operation that the calling thread works for; they must not
// outlive it. On a thread without one they show nothing, answer each question with 1, and only
// their own canceller cancels.
std::shared_ptr<ExecutionContextProvider> CreateWorkersExecutionContextProvider(
    Core::ComponentContainer* components);

}  // namespace VizOdiziv
