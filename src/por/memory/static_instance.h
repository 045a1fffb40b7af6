#pragma once

#include <memory>
#include <mutex>

#include "por/unit.h"

namespace Por::Util {

// The default unit of a type: made at its first use, then shared by all threads and never changed.
class StaticInstance {
public:
    using Creator = std::unique_ptr<Construction::Unit>();

    explicit StaticInstance(Creator* creator) : creator_(creator) {}

    // What the creator throws passes on, and the next call tries again.
    const Construction::Unit* Get() {
        std::call_once(created_, [this] { instance_ = creator_(); });
        return instance_.get();
    }

private:
    Creator* const creator_;
    std::once_flag created_;
    std::unique_ptr<const Construction::Unit> instance_;
};

}  // namespace Por::Util
