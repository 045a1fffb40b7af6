#pragma once

#include <optional>
#include <ranges>
#include <type_traits>
#include <utility>

#include "io/data_enumerator.h"
#include "io/messages.h"
#include "io/pointer_variant.h"
#include "tasks/canceller.h"

// Lists that are made while somebody walks them:
//
//     auto folders = MakeFilteringEnumerator(item->GetChildren(), IsFolder);
//     auto lists = MakeTransformingEnumerator(std::move(folders), ListFiles);
//     return MakeGroupUnwindingEnumerator(std::move(lists));
//
// A source is a unique or a shared pointer to an enumerator, and a missing one is an empty list.
// One thread at a time. An exception of a source or a function passes through.
namespace VizOdiziv {

namespace Detail {

template <class Pointer>
using ElementOf = decltype(std::declval<Pointer&>()->GetValue());

inline void EnsureIsValid(bool is_valid, Common::Here here = {}) {
    if (!is_valid) throw Common::Error(Common::RaisedText(Messages::InvalidEnumerator, here));
}

template <class Value>
class EmptyEnumerator final : public DataEnumerator<Value> {
public:
    bool IsValid() const override { return false; }
    Value GetValue() override { throw Common::Error(Messages::EmptyEnumeratorHasNoValue); }
    void MoveNext() override { throw Common::Error(Messages::EmptyEnumeratorCannotMove); }
};

template <class Range, class Value = std::ranges::range_value_t<Range>>
class ContainerEnumerator final : public DataEnumerator<Value> {
public:
    explicit ContainerEnumerator(Range elements)
        : elements_(std::move(elements)), current_(elements_.begin()), end_(elements_.end()) {}

    bool IsValid() const override { return current_ != end_; }
    Value GetValue() override {
        EnsureIsValid(IsValid());
        return *current_;
    }
    void MoveNext() override {
        EnsureIsValid(IsValid());
        if constexpr (!std::ranges::view<Range>) *current_ = Value();
        ++current_;
    }

private:
    Range elements_;
    std::ranges::iterator_t<Range> current_;
    const std::ranges::sentinel_t<Range> end_;
};

template <class Value>
using Source = PointerVariant<DataEnumerator<Value>>;

template <class Value>
Source<Value> OrEmpty(Source<Value> source) {
    return source ? std::move(source) : std::make_shared<EmptyEnumerator<Value>>();
}

template <class Value, class Function>
class TransformingEnumerator final : public DataEnumerator<std::invoke_result_t<Function&, Value>> {
public:
    TransformingEnumerator(Source<Value> source, Function function)
        : source_(OrEmpty(std::move(source))), function_(std::move(function)) {}

    bool IsValid() const override { return source_->IsValid(); }
    std::invoke_result_t<Function&, Value> GetValue() override {
        return function_(source_->GetValue());
    }
    void MoveNext() override { source_->MoveNext(); }

private:
    const Source<Value> source_;
    Function function_;
};

template <class Value, class Predicate>
class FilteringEnumerator final : public DataEnumerator<Value> {
public:
    FilteringEnumerator(Source<Value> source, Predicate predicate)
        : source_(OrEmpty(std::move(source))), predicate_(std::move(predicate)) {
        FindAccepted();
    }

    bool IsValid() const override { return accepted_.has_value(); }
    Value GetValue() override {
        EnsureIsValid(IsValid());
        return *accepted_;
    }
    void MoveNext() override {
        EnsureIsValid(IsValid());
        accepted_.reset();
        source_->MoveNext();
        FindAccepted();
    }

private:
    void FindAccepted() {
        for (; source_->IsValid(); source_->MoveNext()) {
            Value value = source_->GetValue();
            if (!predicate_(std::as_const(value))) continue;
            accepted_ = std::move(value);
            return;
        }
    }

    const Source<Value> source_;
    Predicate predicate_;
    std::optional<Value> accepted_;  // the element on which the source stands
};

template <class Group>
class GroupUnwindingEnumerator final : public DataEnumerator<ElementOf<Group>> {
public:
    explicit GroupUnwindingEnumerator(Source<Group> groups) : groups_(OrEmpty(std::move(groups))) {
        FindGroup();
    }

    bool IsValid() const override { return group_ != nullptr; }
    ElementOf<Group> GetValue() override {
        EnsureIsValid(IsValid());
        return group_->GetValue();
    }
    void MoveNext() override {
        EnsureIsValid(IsValid());
        group_->MoveNext();
        if (group_->IsValid()) return;
        groups_->MoveNext();
        FindGroup();
    }

private:
    void FindGroup() {
        for (; groups_->IsValid(); groups_->MoveNext()) {
            group_ = groups_->GetValue();
            if (group_ && group_->IsValid()) return;
        }
        group_ = nullptr;
    }

    const Source<Group> groups_;
    Group group_;  // never empty; null at the end
};

template <class Value>
class LimitedEnumerator final : public DataEnumerator<Value> {
public:
    LimitedEnumerator(Source<Value> source, uint64_t offset, uint64_t count)
        : source_(OrEmpty(std::move(source))), left_(count) {
        for (; offset != 0 && source_->IsValid(); --offset) source_->MoveNext();
    }

    bool IsValid() const override { return left_ != 0 && source_->IsValid(); }
    Value GetValue() override {
        EnsureIsValid(left_ != 0);
        return source_->GetValue();
    }
    void MoveNext() override {
        EnsureIsValid(IsValid());
        if (--left_ != 0) source_->MoveNext();
    }

private:
    const Source<Value> source_;
    uint64_t left_;
};

template <class Value>
class CancelCheckingEnumerator final : public DataEnumerator<Value> {
public:
    CancelCheckingEnumerator(Source<Value> source, std::shared_ptr<SelfCanceller> canceller)
        : source_(OrEmpty(std::move(source))), canceller_(std::move(canceller)) {}

    bool IsValid() const override { return GetSource()->IsValid(); }
    Value GetValue() override { return GetSource()->GetValue(); }
    void MoveNext() override { GetSource()->MoveNext(); }

private:
    const Source<Value>& GetSource() const {
        canceller_->ThrowIfCanceled();
        return source_;
    }

    const Source<Value> source_;
    const std::shared_ptr<SelfCanceller> canceller_;
};

}  // namespace Detail

template <class Value>
std::unique_ptr<DataEnumerator<Value>> MakeEmptyEnumerator() {
    return std::make_unique<Detail::EmptyEnumerator<Value>>();
}

// The elements of a vector, each of which it frees once the caller has passed it, or of a view:
// std::views::iota(1, 4) gives 1, 2, 3.
template <class Range>
std::unique_ptr<DataEnumerator<std::ranges::range_value_t<Range>>> MakeContainerEnumerator(
    Range elements) {
    return std::make_unique<Detail::ContainerEnumerator<Range>>(std::move(elements));
}

// What the function makes of each element, anew on every GetValue and never before.
template <class Source, class Function, class Value = Detail::ElementOf<Source>>
std::unique_ptr<DataEnumerator<std::invoke_result_t<Function&, Value>>> MakeTransformingEnumerator(
    Source source, Function function) {
    return std::make_unique<Detail::TransformingEnumerator<Value, Function>>(std::move(source),
                                                                             std::move(function));
}

// The elements that the predicate accepts. It looks for the first one at once, and reads and tests
// each element once.
template <class Source, class Predicate, class Value = Detail::ElementOf<Source>>
std::unique_ptr<DataEnumerator<Value>> MakeFilteringEnumerator(Source source, Predicate predicate) {
    return std::make_unique<Detail::FilteringEnumerator<Value, Predicate>>(std::move(source),
                                                                           std::move(predicate));
}

// The elements of all groups, where a group is a pointer to an enumerator. A group is taken when
// the one before it has ended; the first one that isn't empty, at once.
template <class Source, class Group = Detail::ElementOf<Source>>
std::unique_ptr<DataEnumerator<Detail::ElementOf<Group>>> MakeGroupUnwindingEnumerator(
    Source groups) {
    return std::make_unique<Detail::GroupUnwindingEnumerator<Group>>(std::move(groups));
}

// At most `count` elements behind the first `offset`, which it skips at once. It never moves the
// source past the last element that it gives.
template <class Source, class Value = Detail::ElementOf<Source>>
std::unique_ptr<DataEnumerator<Value>> MakeLimitedEnumerator(Source source, uint64_t offset,
                                                             uint64_t count = ~uint64_t{0}) {
    return std::make_unique<Detail::LimitedEnumerator<Value>>(std::move(source), offset, count);
}

// The same elements; once the operation is cancelled every call throws "Canceled.".
template <class Source, class Value = Detail::ElementOf<Source>>
std::unique_ptr<DataEnumerator<Value>> MakeCancelCheckingEnumerator(
    Source source, std::shared_ptr<SelfCanceller> canceller) {
    return std::make_unique<Detail::CancelCheckingEnumerator<Value>>(std::move(source),
                                                                     std::move(canceller));
}

}  // namespace VizOdiziv
