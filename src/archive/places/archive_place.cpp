#include "archive/places/archive_place.h"

namespace VizOdiziv {

using Common::MutexGuard;
using Common::String;

void SimpleArchivePlaceBase::SetStorageProperty(const String& name, const String& value) {
    const MutexGuard guard(&mutex_);
    properties_[name] = value;
}

std::optional<String> SimpleArchivePlaceBase::FindStorageProperty(const String& name) {
    const MutexGuard guard(&mutex_);
    const auto found = properties_.find(name);
    if (found == properties_.end()) return {};
    return found->second;
}

void SimpleArchivePlaceBase::RemoveStorageProperty(const String& name) {
    const MutexGuard guard(&mutex_);
    properties_.erase(name);
}

}  // namespace VizOdiziv
