/*
 * Creates the memory pool and the task workflow of a pipeline and returns them with the block size
 * that the pool was made with; the workflow is not started here.
 */
#include "io/pipeline_environment.h"

namespace VizOdiziv::Concurrency::DataProcessing {

Environment CreateDataProcessingEnvironment(uint64_t block_size, uint32_t limit_percentage,
                                            uint64_t minimum, uint64_t maximum,
                                            const TaskWorkersPoolSettings& workers) {
    return {CreateMemoryPool(block_size, limit_percentage, minimum, maximum),
            std::make_shared<SimpleTaskWorkflow>(SimpleTaskWorkflowSettings{workers, {}}),
            block_size};
}

}  // namespace VizOdiziv::Concurrency::DataProcessing
