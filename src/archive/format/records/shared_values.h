#pragma once

#include <mutex>
#include <unordered_map>

#include "archive/format/units/hash_data.h"

namespace ArchiveApi {

// Values of attributes that many items share. Each is kept once, under its MD5 digest. A session
// adds to the metadata those that are new, one behind the other:
//
//     u16 length | bytes
//
// One thread writes; others may look for values meanwhile.
class SharedValues {
public:
    using Value = std::vector<uint8_t>;

    // Gives the key. Throws InvalidApiUsage for more than 65535 bytes.
    Md5Digest Put(std::span<const uint8_t> value);
    const Value* Find(const Md5Digest& key) const;  // null: unknown. Lasts as long as the storage

    // What Serialize will write, and that with the lengths in front of the record.
    uint64_t Size() const { return new_size_; }
    uint64_t GetSerializedSize() const { return new_size_ + 8; }

    // Writes the new values, which are then new no longer.
    void Serialize(SimpleOutputStream& stream);
    // Adds what a session wrote, up to the end of the stream. A value that is cut there is left
    // out.
    void Deserialize(SimpleInputStream& stream);

private:
    mutable std::mutex mutex_;  // of the values, not of what is new
    std::unordered_map<Md5Digest, Value, DigestHash> values_;
    std::vector<const Value*> new_values_;
    uint64_t new_size_ = 0;
};

}  // namespace ArchiveApi
