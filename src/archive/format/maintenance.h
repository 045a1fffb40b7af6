#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "archive/format/archive_options.h"
#include "core/common/error.h"

namespace ArchiveApi {

class OutputArchive;
class Stream;

// Hears how an operation ended: at level 2 with success, at 3 when it was stopped or cancelled, at
// 4 with its error.
using EventHandler = std::function<void(int32_t level, const Common::Error& result)>;
inline void NoneEventHandler(int32_t, const Common::Error&) {}

// Work on an archive as a whole, while nobody else writes to it.
class Operation {
public:
    using Work = std::function<Common::Error(OutputArchive& archive)>;

    // For the functions below.
    Operation(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
              std::shared_ptr<Stream> target, Work work);

    // Works on the caller's thread, and from the beginning each time: what an earlier call has
    // written into the target is cut off first. So it must not be called again once the target is
    // in use. The result is InvalidApiUsage when a stream can't be used as it must, as a target to
    // which somebody else has added.
    Common::Error Execute();

    // On any thread, and for good. Work that goes on is not interrupted, but its result becomes the
    // reason of OperationStopped or OperationCanceled. Work that has not begun never will.
    void Stop();
    void Cancel();

    void SetEventHandler(EventHandler handler);  // null: the result goes to the log
    // Those of the archive, once the work is done. Their current size is that of its data.
    ArchiveOptions& GetOptions() { return *options_; }

private:
    struct Options final : ArchiveOptions {
        uint64_t GetCurrentSize() override { return current_size; }
        uint64_t current_size = ~uint64_t{0};
    };

    Common::Error DoExecute();

    const std::shared_ptr<Stream> metadata_, data_, target_;
    const std::shared_ptr<Options> options_ = std::make_shared<Options>();
    const Work work_;
    EventHandler event_handler_;
    std::optional<uint64_t> target_start_;  // once there was work
    Common::Error result_;
    std::atomic<const Common::ErrorText*> interruption_ = nullptr;
};

// Writes what is left of the archive's metadata into the target, the stream of a new file. Renamed
// over the metadata file, that one takes its place; until then nothing has changed. The size is
// what FreeUnusedData has given; without it, data of deleted items goes on counting.
//
// MetadataReadError where damage has taken something from an item that is left, or the last session
// has no end: what can't be read now would be lost. The next session that is appended puts an end
// in order.
std::unique_ptr<Operation> CreateConsolidateOperation(std::shared_ptr<Stream> metadata,
                                                      std::shared_ptr<Stream> data,
                                                      std::shared_ptr<Stream> target,
                                                      std::optional<uint64_t> used_data_size = {});

// Frees the data that no backup needs any more, and gives how much is left. It writes nothing, so
// it makes room on a full disk; the metadata goes on naming what was deleted. Only while nobody
// else has the archive open. Throws MetadataReadError for archives that can't be consolidated
// either, and frees nothing where it can't be told what is needed.
uint64_t FreeUnusedData(Stream& metadata, Stream& data);

// Throws MetadataReadError unless the last session is there to its end, and nothing is damaged.
void EnsureMetadataWhole(Stream& metadata);

// Looks for damage among the items, and tells the log. Nothing can be repaired so far: the result
// is NotSupported, or MetadataReadError when no item can be read. The target stays as it is.
std::unique_ptr<Operation> CreateRepairOperation(std::shared_ptr<Stream> metadata,
                                                 std::shared_ptr<Stream> data,
                                                 std::shared_ptr<Stream> target);

}  // namespace ArchiveApi
