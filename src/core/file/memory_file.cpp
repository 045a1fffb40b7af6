#include "core/file/memory_file.h"

#include <cstring>
#include <new>

namespace Common {
namespace {

constexpr uint64_t kMaxSize = 0x40000000;

}  // namespace

void MemoryFile::Write(const void* buffer, size_t size, size_t& count) {
    count = 0;
    if (HasError() || size == 0 || position_ >= kMaxSize) return;
    const size_t written = std::min<uint64_t>(size, kMaxSize - position_);
    const size_t end = position_ + written;
    if (end > bytes_.size() && !Resize(end)) return;

    std::memcpy(bytes_.data() + position_, buffer, written);
    position_ = end;
    count = written;
}

void MemoryFile::Truncate(int64_t size) {
    if (HasError()) return;
    if (size < 0 || uint64_t(size) > kMaxSize) return SetError(Error(Messages::CannotWriteFile));
    Resize(size);
}

bool MemoryFile::Resize(size_t size, Here here) {
    try {
        bytes_.resize(size);
        return true;
    } catch (const std::bad_alloc&) {
        SetError(Error(RaisedText(Messages::OutOfMemory, here)));
        return false;
    }
}

}  // namespace Common
