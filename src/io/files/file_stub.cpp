#include "io/files/file_stub.h"

#include <algorithm>

namespace VizOdiziv {
namespace {

using namespace Common;

constexpr uint64_t kFailed = ~uint64_t{0};

// Stores the refusal, in place of an earlier error, and gives what a failed operation gives.
uint64_t Refuse(file_object& stub, Here here = {}) {
    stub.SetError(Error(RaisedText(Messages::NotSupported, here)));
    return kFailed;
}

class OFileStub final : public o_file {
public:
    void Write(const void*, size_t, size_t& count) override {
        count = 0;
        Refuse(*this);
    }
    void Flush() override { Refuse(*this); }
};

class RioFileStub final : public rio_file {
public:
    explicit RioFileStub(bool empty) : empty_(empty) {}

    void Read(void*, size_t, size_t& count) override { count = empty_ ? 0 : Refuse(*this); }
    void Write(const void*, size_t, size_t& count) override { count = Refuse(*this); }
    void Flush() override { Refuse(*this); }
    void Truncate(int64_t) override { Refuse(*this); }

    uint64_t GetSize() override { return empty_ ? 0 : Refuse(*this); }
    uint64_t Seek(int64_t position) override { return empty_ && position == 0 ? 0 : Refuse(*this); }
    // The start, the end and the position of an empty file are the same.
    uint64_t SeekRel(int64_t distance) override { return Seek(distance); }
    uint64_t SeekEnd(int64_t distance) override { return Seek(distance); }

private:
    const bool empty_;
};

class PredefinedFile final : public i_file {
public:
    PredefinedFile(uint8_t fill, uint64_t size) : fill_(fill), left_(size) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = std::min<uint64_t>(size, left_);
        std::fill_n(static_cast<uint8_t*>(buffer), count, fill_);
        left_ -= count;
    }

private:
    const uint8_t fill_;
    uint64_t left_;
};

}  // namespace

std::unique_ptr<o_file> CreateOFileStub() { return std::make_unique<OFileStub>(); }

std::unique_ptr<rio_file> CreateRioFileStub(bool empty) {
    return std::make_unique<RioFileStub>(empty);
}

std::unique_ptr<i_file> CreatePredefinedFile(uint8_t fill, uint64_t size) {
    return std::make_unique<PredefinedFile>(fill, size);
}

}  // namespace VizOdiziv
