#pragma once

#include <array>
#include <cstring>
#include <map>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "core/common/error.h"
#include "core/common/guid.h"

// Flat records: the compact binary form in which the archives keep their small records and remote
// calls their arguments. Fields have numbers, not names; writer and reader agree on their order.
//
//     record    header  field...                          headerless: fields without their tags
//     header    A5 76 FE A8  format version  content version      the latter only from format 2 on
//     field     tag  type marker  value
//     tag       1 byte; in formats 1 and 2 4 bytes
//     marker    80 | size class | type; in formats 1 and 2 the type in 2 bytes
//     buffer    length  bytes: a string, a blob, an error
//
// In format 3 the size class (20: 1 byte, 40: 2 bytes, 60: 4 bytes, 0: the full width) tells how
// wide a buffer's length or a size is. All numbers are little-endian. docs/records.md has the rest.
namespace Serialization {

constexpr uint32_t kSignature = 0xA8FE76A5;
constexpr uint8_t kNewestFormat = 3;
constexpr uint8_t kTypeMask = 0x1F;  // of a type marker; two bits above it are the size class

enum class FlatType : uint8_t {
    UInt8 = 1,
    UInt32 = 2,
    UInt64 = 3,  // also sizes, which are as short as they can be
    Int64 = 4,
    String = 5,
    Error = 6,
    Blob = 7,
    OldBlob = 8,  // read as a blob, never written
    Bool = 9,
    NarrowString = 10,
};

enum FlatFlags : uint32_t {
    Headerless = 1,   // no header and no tags; only in format 3 with content version 1
    Utf8Strings = 2,  // UTF-16 strings are stored in UTF-8
};

constexpr uint8_t UndefinedContentVersion = 1;  // of records that have no version of their own

// Appends fields to a record in memory, which begins with its header. The owner of the record sees
// to the order of the tags. The names of the last two integers are those of their type markers.
class FlatSerializer {
public:
    // Throws UnsupportedFormat for a format version that does not exist, and ExpressionTestFailed
    // for a content version that format 1 cannot store.
    explicit FlatSerializer(uint8_t format_version, uint32_t flags)
        : FlatSerializer(format_version, UndefinedContentVersion, flags) {}
    FlatSerializer(uint8_t format_version, uint8_t content_version, uint32_t flags);
    FlatSerializer(const FlatSerializer&) = delete;
    FlatSerializer& operator=(const FlatSerializer&) = delete;

    uint8_t GetContentVersion() const { return content_version_; }
    uint32_t GetFlags() const { return flags_; }

    void Reset();  // begins the record again

    void WriteTag(uint8_t tag);  // begins a compound value, whose own fields follow
    void WriteUInt8(uint8_t tag, uint8_t value) { WritePod(tag, FlatType::UInt8, value); }
    void WriteUInt32(uint8_t tag, uint32_t value) { WritePod(tag, FlatType::UInt32, value); }
    void WriteUInt64(uint8_t tag, uint64_t value) { WritePod(tag, FlatType::UInt64, value); }
    void WritePodMarker4(uint8_t tag, int64_t value) { WritePod(tag, FlatType::Int64, value); }
    void WritePodMarker9(uint8_t tag, bool value) { WritePod(tag, FlatType::Bool, value); }
    void WriteSize(uint8_t tag, uint64_t value);
    void WriteSizeField(uint64_t count) { WriteSize(1, count); }  // of the elements that follow

    // Of more than 4 GiB they throw ValueOutOfRange.
    void Write(uint8_t tag, std::string_view text) {
        WriteBuffer(tag, FlatType::NarrowString, text.data(), text.size());
    }
    void Write(uint8_t tag, std::u16string_view text);  // in UTF-8 only as far as a zero
    void Write(uint8_t tag, const std::vector<uint8_t>& blob) {
        WriteBlobField(tag, blob.data(), blob.size());
    }
    void Write(uint8_t tag, const Common::Error& error);
    void WriteBlobField(uint8_t tag, const void* data, size_t size) {
        WriteBuffer(tag, FlatType::Blob, data, size);
    }
    void WriteBlobHead(uint8_t tag, size_t size) {  // of a last blob, kept behind the record
        WriteBufferHead(tag, FlatType::Blob, size);
    }
    void WriteBuffer(uint8_t tag, FlatType type, const void* data, size_t size) {
        if (size > 0xFF || !has_plain_fields_ || uint8_t(type) > kTypeMask)
            return WriteAnyBuffer(tag, type, data, size);
        uint8_t* value = AddField(tag, uint8_t(type) | 0x20, 1 + size);
        *value++ = size;
        const auto* from = static_cast<const uint8_t*>(data);
        if (!CopyHalves<16>(value, from, size) && !CopyHalves<8>(value, from, size) && size)
            std::memcpy(value, from, size);
    }
    void WriteGuid(uint8_t tag, const Common::Guid& id) { WriteBlobField(tag, &id, sizeof id); }
    void WriteIdentifierField(uint8_t tag, const Common::Guid& id);  // a record with such a blob
    void WriteStringMap(const std::map<std::string, Common::String>& map);  // without a tag

    void ReserveAdditional(size_t size);  // for large values to come; takes a quarter more

    // Hands out the record, once: then ResultLost until the next Reset.
    std::vector<uint8_t> TakeResult();

private:
    template <class T>
    void WritePod(uint8_t tag, FlatType type, T value) {
        std::memcpy(AddField(tag, uint8_t(type), sizeof value), &value, sizeof value);
    }

    // Copies a short buffer, which takes less time than a call of memcpy. The halves may overlap.
    template <size_t Half>
    static bool CopyHalves(uint8_t* to, const uint8_t* from, size_t size) {
        if (size < Half || size > 2 * Half) return false;
        std::memcpy(to, from, Half);
        std::memcpy(to + size - Half, from + size - Half, Half);
        return true;
    }

    // Gives the place for the value of a field.
    uint8_t* AddField(uint8_t tag, uint8_t type, size_t size) {
        if (!has_plain_fields_) return AddUncommonField(tag, type, size);
        uint8_t* field = Extend(2 + size);
        const uint16_t head = tag | (type | 0x80) << 8;
        std::memcpy(field, &head, sizeof head);
        return field + sizeof head;
    }
    uint8_t* AddUncommonField(uint8_t tag, uint8_t type, size_t size);
    void WriteAnyBuffer(uint8_t tag, FlatType type, const void* data, size_t size);
    void WriteBufferHead(uint8_t tag, FlatType type, size_t size);

    uint8_t* Extend(size_t size) {
        if (size_t(end_ - next_) < size) Grow(size);
        return std::exchange(next_, next_ + size);
    }
    void Grow(size_t size, size_t capacity = 0);
    void Clear();
    std::span<const uint8_t> GetRecord() const;

    const uint8_t format_version_;
    const uint8_t content_version_;
    const uint32_t flags_;
    const bool has_plain_fields_;  // those of format 3, with their tags, as nearly all records have

    // The record begins in the object itself, where most records find room, and moves when it
    // outgrows it.
    std::array<uint8_t, 1000> small_;
    std::vector<uint8_t> large_;
    uint8_t* next_;
    uint8_t* end_;
};

}  // namespace Serialization
