#pragma once

#include <atomic>
#include <cstdint>
#include <stdexcept>
#include <utility>

namespace Common {

// An object that counts its references and goes with the last one.
class RefObject {
public:
    RefObject() = default;
    RefObject(const RefObject&) = delete;
    RefObject& operator=(const RefObject&) = delete;

    void AddRef() { ++ref_count_; }
    void Release() {
        if (--ref_count_ == 0) Destroy();
    }

protected:
    virtual ~RefObject() = default;
    virtual void Destroy() { delete this; }

private:
    std::atomic<int64_t> ref_count_ = 0;
};

[[noreturn]] inline void ThrowNullReference() {
    throw std::invalid_argument("Attempt to use null reference.");
}

// Holds one count of a RefObject, or nothing. The use of an empty one throws.
template <class T>
class Ref {
public:
    Ref() = default;
    explicit Ref(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    Ref(const Ref& other) : Ref(other.object_) {}
    Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~Ref() {
        if (object_) object_->Release();
    }

    explicit operator bool() const { return object_ != nullptr; }
    T& operator*() const {
        if (!object_) ThrowNullReference();
        return *object_;
    }
    T* operator->() const { return &**this; }

private:
    T* object_ = nullptr;
};

}  // namespace Common
