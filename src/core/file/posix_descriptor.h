#pragma once

#include <string>
#include <utility>

#include "core/common/safe_close.h"

namespace Common {

// Owns a descriptor of the system; a negative number is none.
class Descriptor {
public:
    explicit Descriptor(int number = -1) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() {
        if (number_ >= 0) SafeClose(number_);
    }

    int Get() const { return number_; }
    int Release() { return std::exchange(number_, -1); }  // the caller closes it
    explicit operator bool() const { return number_ >= 0; }

private:
    int number_;
};

// A path to what is open, whatever has become of its name; without a descriptor there is nothing.
inline std::string PathOf(int descriptor) { return "/proc/self/fd/" + std::to_string(descriptor); }
inline std::string PathOf(const Descriptor& open) { return PathOf(open.Get()); }

}  // namespace Common
