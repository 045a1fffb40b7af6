#pragma once

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <future>
#include <string>

// Makes a call on a thread of its own and comes back once that thread sleeps in it, or has ended.
// The future gives the call's result.
template <class Call>
auto BlockedCall(Call call) {
    std::atomic<pid_t> thread = 0;
    auto result = std::async(std::launch::async, [&thread, call] {
        thread = gettid();
        return call();
    });
    char state = '?';
    while (state != 'S' && result.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
        std::ifstream status("/proc/self/task/" + std::to_string(thread) + "/stat");
        std::string id, name;
        status >> id >> name >> state;
    }
    return result;
}

template <class Result>
bool IsBlocked(const std::future<Result>& call) {
    return call.wait_for(std::chrono::milliseconds(10)) == std::future_status::timeout;
}
