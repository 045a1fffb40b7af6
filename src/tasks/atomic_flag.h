#pragma once

#include <atomic>

// A yes or no for things that happen once: of all threads that try to set it, one succeeds.
class AtomicFlag {
public:
    explicit AtomicFlag(bool value) : value_(value) {}

    bool IsSet() const { return value_; }
    void Set(bool value) { value_ = value; }
    AtomicFlag& operator=(bool value) {
        Set(value);
        return *this;
    }

    // True when the flag held the opposite value.
    bool TrySet(bool value) { return value_.exchange(value) != value; }

private:
    std::atomic<bool> value_;
};
