/*
 * Keeps the two ends of a backup in memory for tests. MemoryChunkWriter collects pairs of kind and
 * bytes in `chunks`, and a list of the same type can be given to MemoryChunkReader, which hands
 * the chunks out in order. Both can be made to fail, and Observer records progress, cancels and
 * answers questions.
 */
#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "core/file/file_restore.h"
#include "core/file/posix_folder.h"

namespace Common {

using Chunks = std::vector<std::pair<ChunkKind, std::string>>;

// Keeps chunks in memory; a chunk fails once it would hold more than `limit` bytes.
class MemoryChunkWriter final : public ChunkWriter {
public:
    std::unique_ptr<Chunk> CreateChunk(ChunkKind kind) override {
        // The new chunk refers to the last string in the vector, which may move when another is
        // added, so a chunk must be finished before the next is created.
        chunks.emplace_back(kind, "");
        return std::make_unique<MemoryChunk>(chunks.back().second, limit);
    }

    Chunks chunks;
    size_t limit = ~size_t{0};

private:
    class MemoryChunk final : public Chunk {
    public:
        MemoryChunk(std::string& bytes, size_t limit) : bytes_(bytes), limit_(limit) {}
        void Write(const ChunkBuffer& buffer) override {
            bytes_.append(reinterpret_cast<char*>(buffer.base) + buffer.offset, buffer.length);
            // The bytes are kept even when they exceed the limit, which holds for each chunk and
            // not for their sum.
            if (bytes_.size() > limit_) SetError(Error(Messages::DiskFull));
        }
        std::shared_ptr<ChunkBuffer> Allocate(size_t size) override {
            // The data starts at offset 1, so a caller that ignores the offset shows up. The
            // memory belongs to the chunk and is used again by the next Allocate, hence one buffer
            // at a time.
            memory_.resize(size + 1);
            return std::make_shared<ChunkBuffer>(ChunkBuffer{memory_.data(), 1, size});
        }

    private:
        std::string& bytes_;
        const size_t limit_;
        std::vector<uint8_t> memory_;
    };
};

class MemoryChunkReader final : public ChunkReader {
public:
    explicit MemoryChunkReader(Chunks chunks) : chunks_(std::move(chunks)) {}

    std::unique_ptr<i_file> NextChunk(ChunkKind& kind) override {
        if (next_ == chunks_.size()) {
            // The end is a null pointer together with this error, which a test may set to make the
            // reader fail there.
            SetError(last_error);
            return nullptr;
        }
        kind = chunks_[next_].first;
        // The file refers to a string of the reader, so the reader must outlive it.
        return std::make_unique<MemoryChunk>(chunks_[next_++].second);
    }

    Error last_error;

private:
    class MemoryChunk final : public i_file {
    public:
        explicit MemoryChunk(const std::string& bytes) : bytes_(bytes) {}
        void Read(void* buffer, size_t size, size_t& count) override {
            // A request for 28 bytes takes four reads of 7, so callers must loop; those of 100
            // bytes or more are cut only by the end of the chunk.
            if (size < 100) size = std::min<size_t>(size, 7);  // a file may read short
            count = bytes_.copy(static_cast<char*>(buffer), size, position_);
            position_ += count;
        }

    private:
        const std::string& bytes_;
        size_t position_ = 0;
    };

    const Chunks chunks_;
    size_t next_ = 0;
};

// Cancels after some reports of progress, and gives one answer to all questions.
class Observer final : public BackupCallback {
public:
    void ReportProgress(uint64_t bytes) override { progress.push_back(bytes); }
    // With 1 it cancels after the first report, with 0 before any.
    bool IsCanceled() override { return progress.size() >= cancel_after; }
    int AskOnSecurityError(const String&, const Error& error) override {
        question = error;
        return answer;
    }

    std::vector<uint64_t> progress;
    size_t cancel_after = ~size_t{0};
    int answer = 0;
    Error question;
};

// The little-endian bytes of numbers.
template <class... Numbers>
std::string Bytes(Numbers... numbers) {
    // Each number takes the width of its type without padding: 0 gives four bytes, uint16_t{7}
    // gives 07 00.
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
    return bytes;
}

}  // namespace Common
