#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>

// Measures ours and a rival's way to do the same, turn by turn in one run, so that whatever else
// the machine does hits both.
namespace Bench {

using Seconds = std::chrono::duration<double>;

// The time of the part that counts; what stands around it in the measured function does not.
template <class Function>
Seconds Time(Function function) {
    const auto start = std::chrono::steady_clock::now();
    function();
    return std::chrono::steady_clock::now() - start;
}

// Keeps a result from being optimised away.
template <class Value>
void Use(const Value& value) {
    asm volatile("" : : "r,m"(value) : "memory");
}

// Both functions give the time of one run. Prints the best of each, and how many times faster ours
// is.
template <class Ours, class Theirs>
void Compare(const char* what, Ours ours, Theirs theirs, int runs = 20) {
    Seconds our_best = Seconds::max(), their_best = Seconds::max();
    for (int i = 0; i < runs; ++i) {
        our_best = std::min<Seconds>(our_best, ours());
        their_best = std::min<Seconds>(their_best, theirs());
    }
    std::printf("| %-34s | %9.3f ms | %9.3f ms | %5.2f |\n", what, our_best.count() * 1e3,
                their_best.count() * 1e3, their_best / our_best);
}

inline void PrintHead(const char* subject, const char* rival) {
    std::printf("\n| %-34s | %12s | %12s | ratio |\n|---|---|---|---|\n", subject, "ours", rival);
}

}  // namespace Bench
