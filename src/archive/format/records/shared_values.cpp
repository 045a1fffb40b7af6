/*
 * Keeps byte values under the MD5 of their content, so that equal ones are stored once. Put lists
 * each value that is new for Serialize, which writes the list and empties it. Deserialize fills
 * the same map but not that list, so what was read back is not written again.
 */
#include "archive/format/records/shared_values.h"

#include "archive/format/units/output_streams.h"

namespace ArchiveApi {

Md5Digest SharedValues::Put(std::span<const uint8_t> value) {
    if (value.size() > 0xFFFF) throw Common::Error(Messages::InvalidApiUsage);
    const Md5Digest key = ArchiveMd5(value.data(), value.size());
    const std::lock_guard lock(mutex_);
    const auto [place, is_new] = values_.try_emplace(key, value.begin(), value.end());
    if (is_new) {
        // The pointer holds while the map grows, since an unordered_map does not move its
        // elements.
        new_values_.push_back(&place->second);
        // A value of 10 bytes counts as 12, with its length.
        new_size_ += sizeof(uint16_t) + value.size();
    }
    return key;
}

const SharedValues::Value* SharedValues::Find(const Md5Digest& key) const {
    const std::lock_guard lock(mutex_);
    const auto place = values_.find(key);
    return place == values_.end() ? nullptr : &place->second;
}

void SharedValues::Serialize(SimpleOutputStream& stream) {
    for (const Value* value : new_values_) {
        stream.WriteValue<uint16_t>(value->size());
        stream.Write(value->data(), value->size());
    }
    new_values_.clear();
    new_size_ = 0;
}

void SharedValues::Deserialize(SimpleInputStream& stream) {
    uint16_t length;
    while (stream.Read(&length, sizeof length) == sizeof length) {
        Value value(length);
        if (stream.Read(value.data(), length) != length) return;
        const Md5Digest key = ArchiveMd5(value.data(), length);
        const std::lock_guard lock(mutex_);
        values_.try_emplace(key, std::move(value));
    }
}

}  // namespace ArchiveApi
