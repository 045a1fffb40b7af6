#pragma once

#include "archive/storages/ranked/db/sqlite_connection.h"

namespace Data {

// Counts what is kept of a database's rows. Those of a damaged one may share their bytes, and then
// a small file could fill the memory: more than the file has is FileCorrupted.
class ListLimit {
public:
    explicit ListLimit(const Database& database) : database_(database) {}

    void Add(uint64_t bytes) {
        size_ += bytes;
        if (size_ > max_size_) AskDatabase();
    }
    uint64_t GetSize() const { return size_; }

private:
    void AskDatabase();

    const Database& database_;
    uint64_t size_ = 0, max_size_ = 64 * 1024;
};

}  // namespace Data
