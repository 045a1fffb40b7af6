#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tasks/callbacks.h"

namespace VizOdiziv {

class PropertyNameEncodingCallback {
public:
    // Comes on the thread that brought the name, and sometimes twice. It may use the encoder.
    virtual void OnPropertyRegistered(const std::string& name, uint16_t id) = 0;

    virtual ~PropertyNameEncodingCallback() = default;
};

// Gives the names of properties short numbers, which storages keep in their place. A pair that is
// there once stays. Any thread may use it.
class PropertyNameEncoder {
public:
    // The number of the name. A new name gets the one after the greatest; ValueOutOfRange when that
    // was 65535.
    uint16_t Encode(const std::string& name);

    // Takes over a pair that is stored already. Throws when the name has another number, or the
    // number another name.
    void Register(const std::string& name, uint16_t id);

    // Throws PropertyNameNotFound for a number that nobody has.
    std::string GetPropertyName(uint16_t id) const;

    // Tells of all pairs, at once of those that are there, as long as the result lives.
    [[nodiscard]] Registration<PropertyNameEncodingCallback> AddCallback(
        const std::weak_ptr<PropertyNameEncodingCallback>& callback);

private:
    void Store(const std::string& name, uint16_t id);

    mutable std::mutex mutex_;
    std::vector<std::string> names_;  // by their numbers; empty where there is none
    std::map<std::string, uint16_t> ids_;
    CallbackHolder<PropertyNameEncodingCallback,
                   &PropertyNameEncodingCallback::OnPropertyRegistered>
        callbacks_;
};

}  // namespace VizOdiziv
