#pragma once

#include "core/file/file.h"
#include "io/pointer_variant.h"

// A file that wraps another, its delegatee, hands every call on with one thing changed. It derives
// from a delegate and overrides that one thing:
//
//     class MeteredFile final : public RIFileDelegate {
//     public:
//         using RIFileDelegate::RIFileDelegate;
//         void Read(void* buffer, size_t size, size_t& count) override {
//             RIFileDelegate::Read(buffer, size, count);
//             total += count;
//         }
//         uint64_t total = 0;
//     };
//
// After each call the delegate takes over the error of the delegatee, which can be used again.
// While it keeps one, no call reaches the delegatee.
namespace VizOdiziv {
namespace Detail {

// In what the delegates differ.
struct DelegateRules {
    uint64_t failed = ~uint64_t{0};    // what seeks and GetSize give while an error is kept
    bool forwards_empty = false;       // hands on reads and writes of no bytes, too
    bool takes_pending_error = false;  // has the delegatee's error from the start
};

// The ladder: a delegate is this base and, over it, the groups of operations that its interface
// has. `Delegatee` may offer less than the delegate, whose class then does the rest.
template <class Interface, class Delegatee = Interface, DelegateRules kRules = DelegateRules{}>
class DelegateBase : public Interface {
public:
    explicit DelegateBase(PointerVariant<Delegatee> delegatee) : delegatee_(std::move(delegatee)) {
        if (kRules.takes_pending_error) this->SetError(delegatee_->TakeError());
    }

    void IOCTL(Common::IoctlRequest& request) override {
        Forward([&](auto& file) { file.IOCTL(request); });
    }

protected:
    Delegatee& GetDelegatee() const { return *delegatee_; }

    // Calls the operation with the delegatee, or with another file that serves a part of the calls.
    template <class Operation>
    auto Forward(Operation operation) {
        return Forward(*delegatee_, operation);
    }
    template <class File, class Operation>
    auto Forward(File& file, Operation operation) {
        if (this->HasError()) return decltype(operation(file))(kRules.failed);
        const struct TakeOverAfterwards {
            ~TakeOverAfterwards() { to.SetError(from.TakeError()); }
            Common::file_object &to, &from;
        } error{*this, file};
        return operation(file);
    }

    // The same for reads and writes.
    template <class File, class Operation>
    void Transfer(File& file, size_t size, size_t& count, Operation operation) {
        count = 0;
        if (size != 0 || kRules.forwards_empty) Forward(file, operation);
    }

private:
    const PointerVariant<Delegatee> delegatee_;
};

template <class Base>
class RiMixin : public Base {
public:
    using Base::Base;

    void Read(void* buffer, size_t size, size_t& count) override {
        this->Transfer(this->GetDelegatee(), size, count,
                       [&](auto& file) { file.Read(buffer, size, count); });
    }
    void Rewind() override {
        this->Forward([](auto& file) { file.Rewind(); });
    }
    uint64_t GetSize() override {
        return this->Forward([](auto& file) { return file.GetSize(); });
    }
    uint64_t Seek(int64_t position) override {
        return this->Forward([&](auto& file) { return file.Seek(position); });
    }
    uint64_t SeekRel(int64_t distance) override {
        return this->Forward([&](auto& file) { return file.SeekRel(distance); });
    }
    uint64_t SeekEnd(int64_t distance) override {
        return this->Forward([&](auto& file) { return file.SeekEnd(distance); });
    }
    void LockShared(uint64_t start, uint64_t length, bool wait) override {
        this->Forward([&](auto& file) { file.LockShared(start, length, wait); });
    }
    void Unlock(uint64_t start, uint64_t length) override {
        this->Forward([&](auto& file) { file.Unlock(start, length); });
    }
};

template <class Base>
class WriteMixin : public Base {
public:
    using Base::Base;

    void Write(const void* buffer, size_t size, size_t& count) override {
        this->Transfer(this->GetDelegatee(), size, count,
                       [&](auto& file) { file.Write(buffer, size, count); });
    }
    void Flush() override {
        this->Forward([](auto& file) { file.Flush(); });
    }
};

template <class Base>
class RoMixin : public Base {
public:
    using Base::Base;

    void Truncate(int64_t size) override {
        this->Forward([&](auto& file) { file.Truncate(size); });
    }
    void LockExclusive(uint64_t start, uint64_t length, bool wait) override {
        this->Forward([&](auto& file) { file.LockExclusive(start, length, wait); });
    }
};

}  // namespace Detail

using OFileDelegate = Detail::WriteMixin<Detail::DelegateBase<Common::o_file>>;
using RIFileDelegate = Detail::RiMixin<Detail::DelegateBase<Common::ri_file>>;
using RioFileDelegate =
    Detail::RoMixin<Detail::WriteMixin<Detail::RiMixin<Detail::DelegateBase<Common::rio_file>>>>;

// As RIFileDelegate, by other rules: after a failure seeks and GetSize give 0.
using ri_file_delegate_holder = Detail::RiMixin<Detail::DelegateBase<
    Common::ri_file, Common::ri_file,
    Detail::DelegateRules{.failed = 0, .forwards_empty = true, .takes_pending_error = true}>>;

}  // namespace VizOdiziv
