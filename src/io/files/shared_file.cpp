/*
 * Lets several threads use one open file, each through a clone that keeps its own position and
 * error. The generator wraps the file once, and its clones share the wrapper. A seek changes only
 * a number in the clone; a transfer takes the wrapper's mutex, moves the real file if it isn't
 * known to stand at that number, does the work and hands the error to the clone. The writable
 * clone passes its calls through a reading one, so both use one position.
 */
#include "io/files/shared_file.h"

#include <mutex>
#include <optional>

#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using namespace Common;

// The file that the users share. Each call has it for itself and gives the error that it left.
template <class File>
class ThreadSafePositionalFile {
public:
    explicit ThreadSafePositionalFile(std::unique_ptr<File> file) : file_(std::move(file)) {}

    template <class Operation>
    Error Call(Operation operation) {
        const std::lock_guard lock(mutex_);
        operation(*file_);
        // After an error nobody knows where the file stands, so the next Transfer has to seek. The
        // error is taken while the mutex is still held, so that no other user meets it.
        if (file_->HasError()) position_.reset();
        return file_->TakeError();
    }

    // Reads or writes at a position. Where the last one ended there is no need to seek.
    template <class Operation>
    Error Transfer(int64_t position, const size_t& count, Operation operation) {
        return Call([&](File& file) {
            // The position is forgotten before the work and noted after it, so a failed seek or an
            // exception leaves it unknown. After 100 bytes read at 4096 it is 4196: a transfer
            // there needs no seek, one at 0 does.
            if (std::exchange(position_, std::nullopt) != position) file.Seek(position);
            if (file.HasError()) return;
            operation(file);
            position_ = position + count;
        });
    }

private:
    std::recursive_mutex mutex_;
    const std::unique_ptr<File> file_;
    std::optional<int64_t> position_;  // of the file, while it is known
};

template <class File>
class PositionalRiFileAdaptor final : public ri_file {
public:
    explicit PositionalRiFileAdaptor(std::shared_ptr<ThreadSafePositionalFile<File>> shared)
        : shared_(std::move(shared)) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        Transfer(count, [&](File& file) { file.Read(buffer, size, count); });
    }

    // Leaves the shared file alone. The next Transfer seeks there, and a position that the file
    // refuses is reported only then.
    uint64_t Seek(int64_t position) override {
        return HasError() ? ~uint64_t{0} : position_ = position;
    }
    uint64_t SeekRel(int64_t distance) override { return Seek(position_ + distance); }
    uint64_t SeekEnd(int64_t distance) override {
        uint64_t size = 0;
        // If this fails, the error makes the Seek below give all ones and leave the position as it
        // was.
        Call([&](File& file) { size = file.GetSize(); });
        return Seek(size + distance);
    }

    void LockShared(uint64_t start, uint64_t length, bool wait) override {
        Call([&](File& file) { file.LockShared(start, length, wait); });
    }
    void Unlock(uint64_t start, uint64_t length) override {
        Call([&](File& file) { file.Unlock(start, length); });
    }
    // Many requests are about the position, and some move it.
    void IOCTL(IoctlRequest& request) override {
        size_t moved = 0;
        Transfer(moved, [&](File& file) {
            file.IOCTL(request);
            // The difference is unsigned and wraps when the request moves back, but the sum comes
            // out right: from 4096 to 100 it stands for -3996, and adding it gives 100.
            if (file.IsOk()) moved = file.SeekRel(0) - position_;
        });
    }

    template <class Operation>
    void Call(Operation operation) {
        if (IsOk()) SetError(shared_->Call(operation));
    }
    template <class Operation>
    void Transfer(size_t& count, Operation operation) {
        count = 0;
        if (IsOk()) SetError(shared_->Transfer(position_, count, operation));
        // Also after an error, so that the position follows the bytes that were transferred before
        // it.
        position_ += count;
    }

private:
    const std::shared_ptr<ThreadSafePositionalFile<File>> shared_;
    uint64_t position_ = 0;
};

using Reader = PositionalRiFileAdaptor<rio_file>;

class PositionalRioFileAdaptor final
    : public Detail::RiMixin<Detail::DelegateBase<rio_file, Reader>> {
public:
    explicit PositionalRioFileAdaptor(std::shared_ptr<ThreadSafePositionalFile<rio_file>> shared)
        : RiMixin(std::make_shared<Reader>(std::move(shared))) {}

    void Write(const void* buffer, size_t size, size_t& count) override {
        count = 0;
        Forward([&](Reader& reader) {
            reader.Transfer(count, [&](rio_file& file) { file.Write(buffer, size, count); });
        });
    }
    void Flush() override {
        Call([](rio_file& file) { file.Flush(); });
    }
    void Truncate(int64_t size) override {
        Call([&](rio_file& file) { file.Truncate(size); });
    }
    void LockExclusive(uint64_t start, uint64_t length, bool wait) override {
        Call([&](rio_file& file) { file.LockExclusive(start, length, wait); });
    }

private:
    template <class Operation>
    void Call(Operation operation) {
        Forward([&](Reader& reader) { reader.Call(operation); });
    }
};

template <class File, class Adaptor>
class CloneGenerator final : public ValueGenerator<std::unique_ptr<File>> {
public:
    explicit CloneGenerator(std::unique_ptr<File> file)
        : shared_(std::make_shared<ThreadSafePositionalFile<File>>(std::move(file))) {}

    void Generate(std::unique_ptr<File>& clone) override {
        // A clone starts at position 0, wherever the file stood. It shares the ownership of the
        // file, so it may outlive the generator.
        clone = std::make_unique<Adaptor>(shared_);
    }

private:
    const std::shared_ptr<ThreadSafePositionalFile<File>> shared_;
};

}  // namespace

std::unique_ptr<ValueGenerator<std::unique_ptr<ri_file>>> CreateRiFileCloneGenerator(
    std::unique_ptr<ri_file> file) {
    return std::make_unique<CloneGenerator<ri_file, PositionalRiFileAdaptor<ri_file>>>(
        std::move(file));
}

std::unique_ptr<ValueGenerator<std::unique_ptr<rio_file>>> CreateRioFileCloneGenerator(
    std::unique_ptr<rio_file> file) {
    return std::make_unique<CloneGenerator<rio_file, PositionalRioFileAdaptor>>(std::move(file));
}

}  // namespace VizOdiziv
