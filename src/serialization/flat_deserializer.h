#pragma once

#include <optional>

#include "core/file/file.h"
#include "serialization/flat_serializer.h"

namespace Serialization {

// Reads the fields of a flat record in the order in which they were written. It checks each tag and
// each type and throws for others; what follows the last field that is asked for isn't looked at.
// Records come from disks and peers: a length that lies costs no more memory than there is data.
// After an error the reader is of no use.
//
// With the flag Headerless the record may have a header or not. The first value tells: where it is
// not of the expected type, or begins like a header, the record is read again from its start, with
// a header. With Utf8Strings a string of the other width is converted instead of refused.
class FlatDeserializer {
public:
    // The bytes must stay as they are while the reader is used.
    FlatDeserializer(const void* data, size_t size, uint32_t flags);
    FlatDeserializer(const std::vector<uint8_t>& record, uint32_t flags)
        : FlatDeserializer(record.data(), record.size(), flags) {}

    // From the stream's position on; a read leaves it behind the field.
    FlatDeserializer(Common::ri_file& stream, uint32_t flags);

    // 0 as long as no header has been read.
    uint8_t GetFormatVersion() const { return format_version_; }
    uint8_t GetContentVersion() const { return content_version_; }

    void ReadTag(uint8_t tag);           // of the next field; the other functions call it
    void ReadAndVerifyTag(uint8_t tag);  // that begins a compound value

    uint8_t ReadUInt8(uint8_t tag) { return ReadPod<uint8_t>(tag, FlatType::UInt8); }
    uint32_t ReadUInt32(uint8_t tag) { return ReadPod<uint32_t>(tag, FlatType::UInt32); }
    uint64_t ReadUInt64(uint8_t tag) { return ReadPod<uint64_t>(tag, FlatType::UInt64); }
    uint64_t ReadSize(uint8_t tag);                   // ReadUInt64 reads none
    uint64_t ReadSizeField() { return ReadSize(1); }  // the number of elements that follow

    // An int64 and a bool: the numbers are those of FlatType.
    int64_t ReadPodMarker4(uint8_t tag) { return ReadPod<int64_t>(tag, FlatType::Int64); }
    bool ReadPodMarker9(uint8_t tag) { return ReadPod<uint8_t>(tag, FlatType::Bool); }

    std::string ReadStringField(uint8_t tag);
    Common::String ReadWideStringField(uint8_t tag);
    std::vector<uint8_t> ReadBlobField(uint8_t tag) { return ReadBlob(tag, FlatType::Blob); }
    std::vector<uint8_t> ReadBlob(uint8_t tag, FlatType expected);
    std::span<const uint8_t> ReadBlobView(uint8_t tag);  // only of a record in memory
    Common::Error ReadError(uint8_t tag);
    Common::Guid ReadGuid(uint8_t tag);                     // a blob of 16 bytes
    Common::Guid ReadIdentifierField(uint8_t tag);          // a record with such a blob
    std::map<std::string, Common::String> ReadStringMap();  // without a tag

    // A compound value, from its tag to the end of the scope. They cannot be nested without end.
    class ValueScope {
    public:
        ValueScope(FlatDeserializer& reader, uint8_t tag);
        ValueScope(const ValueScope&) = delete;
        ValueScope& operator=(const ValueScope&) = delete;
        ~ValueScope() { --reader_.depth_; }

    private:
        FlatDeserializer& reader_;
    };

private:
    struct Marker {
        uint8_t value;  // the size class and the type
        bool compact;   // false in formats 1 and 2, which have no size classes

        FlatType GetType() const { return FlatType(compact ? value & kTypeMask : value); }
        uint8_t GetSizeClass() const { return compact ? value & ~kTypeMask : 0; }
    };
    struct TagCheck {
        bool begins_value;
        uint8_t tag;
    };

    void ReadHeader();
    bool FindHeader();
    Marker ReadMarker();
    Marker ReadMarker(uint8_t tag, uint8_t type_mask, FlatType expected, FlatType also);
    Marker ReadStringMarker(uint8_t tag, FlatType expected, FlatType other);
    template <class T>
    T ReadNumber();
    template <class T>
    T ReadPod(uint8_t tag, FlatType type) {
        T value;
        const uint8_t* next = FindPlainField(tag, uint8_t(type), sizeof value);
        if (!next) return ReadAnyPod<T>(tag, type);
        std::memcpy(&value, next, sizeof value);
        position_ += 2 + sizeof value;
        return value;
    }
    template <class T>
    T ReadAnyPod(uint8_t tag, FlatType type);

    // The value of the next field if it lies whole in memory, in format 3 and as expected. All else
    // takes the long way.
    const uint8_t* FindPlainField(uint8_t tag, uint8_t marker, size_t size) const {
        const uint8_t* next = bytes_.data() + position_;
        const bool is_plain = format_version_ == 3 && bytes_.size() - position_ >= 2 + size &&
                              next[0] == tag && next[1] == (marker | 0x80);
        return is_plain ? next + 2 : nullptr;
    }
    size_t ReadBufferSize(Marker marker);
    template <class Container>
    Container ReadBuffer(Marker marker);

    void EnsureLeft(size_t size) const;
    void Read(void* to, size_t size);
    int64_t GetPosition();
    void Seek(int64_t position);

    Common::ri_file* const stream_ = nullptr;  // null: reads the bytes
    const std::span<const uint8_t> bytes_;
    size_t position_ = 0;  // in the bytes

    uint32_t flags_;
    uint8_t format_version_ = 0;
    uint8_t content_version_ = 0;

    uint32_t depth_ = 0;

    // While it isn't known whether there is a header: where it would be, and the tags that were
    // asked for, which then must be there.
    std::optional<int64_t> start_;
    std::vector<TagCheck> unread_tags_;
};

}  // namespace Serialization
