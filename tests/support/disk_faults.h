#pragma once

#include <cstddef>
#include <functional>

// What is written must survive the death of the one who writes, a full disk and a power cut. This
// lets them happen at any moment:
//
//     for (size_t point = 0;; ++point) {
//         ...  // files as they were before
//         const FaultyRun run = RunWithFault(DiskFault::KILL, point, [] { WriteBackup(); });
//         EXPECT_TRUE(RunInChild([] { CheckEarlierBackups(); }));
//         if (!run.was_reached) break;
//     }
enum class DiskFault {
    KILL,       // the process ends
    FULL,       // from there on nothing can be written, only cut or deleted
    POWER_CUT,  // the process ends, and of what it did not flush any pages may be lost
};

struct FaultyRun {
    bool was_reached;    // false: the work was done before it came to that point
    bool is_successful;  // the work returned, and no test failed in it
};

// Does the work in a child process. Whatever writes to files there counts, on any thread and in any
// library. At an odd point half of the write is done before the fault. Throws when the child
// crashes. No other thread may be at work in this process: what starts some should have a child of
// its own, too.
FaultyRun RunWithFault(DiskFault fault, size_t point, const std::function<void()>& work);

inline bool RunInChild(const std::function<void()>& work) {
    return RunWithFault(DiskFault::KILL, ~size_t{0}, work).is_successful;
}
