#include "archive/items/property_name_encoder.h"

#include "archive/items/messages.h"
#include "core/common/checked_cast.h"
#include "core/common/exception.h"

namespace VizOdiziv {

uint16_t PropertyNameEncoder::Encode(const std::string& name) {
    Common::CheckExpression(!name.empty(), "!name.empty()");
    uint16_t id;
    {
        const std::lock_guard guard(mutex_);
        const auto known = ids_.find(name);
        if (known != ids_.end()) return known->second;
        id = Common::CheckedCast<uint16_t>(names_.size());
        Store(name, id);
    }
    callbacks_.NotifyAll(name, id);
    return id;
}

void PropertyNameEncoder::Register(const std::string& name, uint16_t id) {
    Common::CheckExpression(!name.empty(), "!name.empty()");
    {
        const std::lock_guard guard(mutex_);
        const auto known = ids_.find(name);
        if (known != ids_.end())
            return Common::CheckExpression(known->second == id, "existing.Get() == id");
        if (id < names_.size() && !names_[id].empty())
            throw Common::Error(Messages::PropertyNameNotFound);
        Store(name, id);
    }
    callbacks_.NotifyAll(name, id);
}

std::string PropertyNameEncoder::GetPropertyName(uint16_t id) const {
    const std::lock_guard guard(mutex_);
    if (id >= names_.size() || names_[id].empty())
        throw Common::Error(Messages::PropertyNameNotFound);
    return names_[id];
}

Registration<PropertyNameEncodingCallback> PropertyNameEncoder::AddCallback(
    const std::weak_ptr<PropertyNameEncodingCallback>& callback) {
    // Before the copy, so that no pair is missed.
    auto registration = callbacks_.Register(callback);
    std::map<std::string, uint16_t> present;
    {
        const std::lock_guard guard(mutex_);
        present = ids_;
    }
    if (const auto alive = callback.lock())
        for (const auto& [name, id] : present)
            Common::TraceExceptionOf([&] { alive->OnPropertyRegistered(name, id); });
    return registration;
}

void PropertyNameEncoder::Store(const std::string& name, uint16_t id) {
    if (id >= names_.size()) names_.resize(id + 1);
    names_[id] = name;
    ids_.emplace(name, id);
}

}  // namespace VizOdiziv
