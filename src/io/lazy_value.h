#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "core/common/exception.h"

namespace VizOdiziv {

// A value that is made when somebody asks for it first. Any thread may ask; the others wait until
// it is made, so the function must not ask for the same value. An error of the function is the
// answer ever after.
template <class Value>
class LazyValue {
public:
    explicit LazyValue(std::function<Value()> make) : make_(std::move(make)) {}

    const Value& Get() const {
        const std::lock_guard guard(mutex_);
        Common::ThrowIfError(error_);
        if (!value_) Make();
        return *value_;
    }

private:
    void Make() const {
        try {
            value_ = make_();
        } catch (...) {
            error_ = Common::ConvertCurrentExceptionToError();  // keeps no foreign exception
            throw;
        }
    }

    const std::function<Value()> make_;
    mutable std::mutex mutex_;
    mutable std::optional<Value> value_;
    mutable Common::Error error_;
};

// Knows a value for every key.
template <class Key, class Value>
class ValueRegistry {
public:
    virtual Value Get(const Key& key) const = 0;
    virtual ~ValueRegistry() = default;
};

// Makes the value of a key when somebody asks for it first, and keeps it. Any thread may ask; the
// others wait meanwhile, so the function must not ask the registry. What the function throws isn't
// kept.
template <class Key, class Value>
class CachingRegistry final : public ValueRegistry<Key, Value> {
public:
    explicit CachingRegistry(std::function<Value(const Key&)> make) : make_(std::move(make)) {}

    Value Get(const Key& key) const override {
        const std::lock_guard guard(mutex_);
        const auto found = values_.find(key);
        return found != values_.end() ? found->second
                                      : values_.emplace(key, make_(key)).first->second;
    }

private:
    const std::function<Value(const Key&)> make_;
    mutable std::mutex mutex_;
    mutable std::map<Key, Value> values_;
};

}  // namespace VizOdiziv
