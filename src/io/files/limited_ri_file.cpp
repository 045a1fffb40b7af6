#include "io/files/limited_ri_file.h"

#include <algorithm>
#include <limits>

#include "core/file/file_checks.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class LimitedRiFile final : public ri_file_delegate_holder {
public:
    LimitedRiFile(PointerVariant<ri_file> file, int64_t offset, int64_t size)
        : ri_file_delegate_holder(std::move(file)), offset_(offset), size_(size) {
        Seek(0);
    }

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        size = std::min<uint64_t>(size, size_ - position_);
        if (size == 0) return;
        ri_file_delegate_holder::Read(buffer, size, count);
        position_ += count;
    }

    uint64_t GetSize() override { return size_; }
    void Rewind() override { Seek(0); }

    uint64_t Seek(int64_t position) override {
        if (HasError()) return 0;
        if (position < 0 || position > size_) {
            SetError(Error(Messages::CannotSeekFile));
            return 0;
        }
        ri_file_delegate_holder::Seek(offset_ + position);
        if (HasError()) return 0;  // the file beneath has not moved
        return position_ = position;
    }
    uint64_t SeekRel(int64_t distance) override { return SeekFrom(position_, distance); }
    uint64_t SeekEnd(int64_t distance) override { return SeekFrom(size_, distance); }

    void LockShared(uint64_t start, uint64_t length, bool wait) override {
        if (CutToWindow(start, length)) ri_file_delegate_holder::LockShared(start, length, wait);
    }
    void Unlock(uint64_t start, uint64_t length) override {
        if (CutToWindow(start, length)) ri_file_delegate_holder::Unlock(start, length);
    }

private:
    // Beyond the greatest number the sum turns negative, which is refused as well.
    uint64_t SeekFrom(uint64_t origin, int64_t distance) { return Seek(origin + distance); }

    // Gives the part of a range that lies in the window, as a range of the file beneath, or false
    // if there is none. The length 0 reaches to the end: here that of the window.
    bool CutToWindow(uint64_t& start, uint64_t& length) const {
        const uint64_t size = size_;
        start = std::min(start, size);
        length = std::min(length == 0 ? size : length, size - start);
        start += offset_;
        return length != 0;
    }

    const int64_t offset_, size_;
    int64_t position_ = 0;  // in the window; the file beneath stands there
};

}  // namespace

std::unique_ptr<ri_file> CreateLimitedRiFile(PointerVariant<ri_file> file, int64_t offset,
                                             int64_t size) {
    if (size < 0 || offset > std::numeric_limits<int64_t>::max() - size)
        throw Error(Messages::InvalidUsage);
    if (offset < 0) throw Error(Messages::CannotSeekFile);  // some files would take it
    auto window = std::make_unique<LimitedRiFile>(std::move(file), offset, size);
    ThrowIfFileFailed(*window);
    return window;
}

}  // namespace VizOdiziv
