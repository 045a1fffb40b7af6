#pragma once

#include <memory>
#include <vector>

#include "core/file/file.h"
#include "tasks/progress.h"
#include "tasks/value_generator.h"

namespace VizOdiziv {

// Gives the buffer that a copy goes through.
using StreamBufferProvider = ValueGenerator<std::shared_ptr<std::vector<uint8_t>>>;

// Gives the same buffer of 1 MiB each time: one provider serves one copy at a time.
std::shared_ptr<StreamBufferProvider> CreateSharedStreamBufferProvider();

struct CopyOptions {
    bool FlushOutput = false;
    std::shared_ptr<StreamBufferProvider> BufferProvider = CreateSharedStreamBufferProvider();
    std::shared_ptr<ProgressUnit> Progress = CreateNullProgressUnit();  // counts bytes
};

enum CopyStatus : uint32_t { CS_COMPLETED = 1, CS_READ_FAILED = 2, CS_WRITE_FAILED = 3 };

struct CopyResult {
    uint64_t BytesCopied;  // without the block that failed
    CopyStatus Status;
    Common::Error Error;  // unless it is completed
};

// Copies all that the source still yields. A file that fails is told by the result, not thrown.
CopyResult CopyStream(Common::i_file& source, Common::o_file& destination,
                      const CopyOptions& options = {});

}  // namespace VizOdiziv
