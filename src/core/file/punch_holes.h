#pragma once

#include <map>
#include <vector>

#include "core/file/file.h"

namespace Common {

// Asks a file how much of it takes disk space.
struct AlciIoctlRequest : IoctlRequest {
    explicit AlciIoctlRequest(int64_t start) : IoctlRequest("ALCI"), position(start) {}
    int64_t position;             // in: where the map starts; out: where it ends
    int64_t cluster_size = 0;     // out
    int64_t fragment_size = 0;    // out; a number of whole clusters
    std::vector<uint64_t> sizes;  // out; the allocated bytes of each fragment, 0 for a hole
};

struct FileRange {
    uint64_t offset;
    uint64_t length;
};

// Makes holes of up to 1024 ranges at once.
struct ShlsIoctlRequest : IoctlRequest {
    ShlsIoctlRequest(const FileRange* first, uint32_t range_count)
        : IoctlRequest("SHLS"), count(range_count), ranges(first) {}
    uint32_t count;
    const FileRange* ranges;
};

// Gives the disk space of dead data inside a file back, while the file keeps its size and stays in
// use. At first the whole file counts as dead, but for its holes; the owner takes out what lives:
//
//     SparsePlanner planner(file, size, 0, 10, 0x10000);
//     planner.Exclude(start, end);
//     planner.Apply();
//
// Ranges shorter than `minimum` are left alone. So is, in a file that tells its allocation, a
// fragment of which less than `percent` would be freed. Errors are thrown.
class SparsePlanner {
public:
    // With an alignment above 1, what is excluded grows to its bounds and by one unit before.
    SparsePlanner(file_object& file, int64_t size, int64_t alignment, int64_t percent,
                  int64_t minimum);

    // False when nothing is left to free.
    bool Exclude(int64_t start, int64_t end);

    // How much of a range Apply would free.
    int64_t GetFreeableBytes(int64_t start, int64_t end);

    void Apply();    // frees what is worth it
    void Execute();  // frees what is left, worth it or not

private:
    using Ranges = std::map<int64_t, int64_t>;  // start to end; apart from each other

    void QueryAllocation(int64_t start);
    bool IsAllocationKnown(int64_t fragment) const;
    void Evaluate();
    bool IsWorthFreeing(int64_t start, int64_t end) const;

    Ranges::const_iterator FindFrom(int64_t position) const;
    int64_t CountDead(int64_t start, int64_t end) const;
    void Remove(int64_t start, int64_t end);
    void AddIfLongEnough(int64_t start, int64_t end);

    file_object& file_;
    const int64_t size_;
    const int64_t alignment_;
    const int64_t percent_;
    const int64_t minimum_;
    int64_t cluster_size_ = 4096;
    int64_t fragment_size_ = 0;         // 0: the file does not tell its allocation
    int64_t allocation_start_ = 0;      // of the fragments that the file told last
    std::vector<uint64_t> allocation_;  // their allocated bytes
    Ranges dead_;
    bool is_evaluated_ = false;
};

}  // namespace Common
