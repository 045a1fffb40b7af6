#pragma once

#include "io/memory_pool.h"
#include "tasks/simple_task_workflow.h"

namespace VizOdiziv::Concurrency::DataProcessing {

// What a data pipeline runs on.
struct Environment {
    std::shared_ptr<MemoryPool> Pool;
    std::shared_ptr<TaskWorkflow> Workflow;  // to be started
    uint64_t BlockSize;
};

// The numbers are those of CreateMemoryPool. The workflow takes any number of tasks.
Environment CreateDataProcessingEnvironment(uint64_t block_size, uint32_t limit_percentage,
                                            uint64_t minimum, uint64_t maximum,
                                            const TaskWorkersPoolSettings& workers);

}  // namespace VizOdiziv::Concurrency::DataProcessing
