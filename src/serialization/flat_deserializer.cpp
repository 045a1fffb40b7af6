#include "serialization/flat_deserializer.h"

#include <cstring>
#include <utility>

#include "core/common/checked_cast.h"
#include "core/common/error_image.h"
#include "core/common/exception.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "core/text/strict_utf8.h"
#include "serialization/messages.h"

namespace Serialization {
namespace {

// As much of a buffer in a stream is read at once, however long it says it is.
constexpr size_t kPiece = 1 << 20;

constexpr uint32_t kMaximumDepth = 1000;

}  // namespace

FlatDeserializer::FlatDeserializer(const void* data, size_t size, uint32_t flags)
    : bytes_(static_cast<const uint8_t*>(data), size), flags_(flags) {
    ReadHeader();
}

FlatDeserializer::FlatDeserializer(Common::ri_file& stream, uint32_t flags)
    : stream_(&stream), flags_(flags) {
    Common::EnsureFileObjectValid(stream);
    ReadHeader();
}

void FlatDeserializer::ReadHeader() {
    if (flags_ & Headerless) {
        start_ = GetPosition();
        return;
    }
    if (const auto signature = ReadNumber<uint32_t>(); signature != kSignature)
        throw Common::Error(Messages::WrongSignature, signature, kSignature);
    const auto version = ReadNumber<uint8_t>();
    if (version < 1 || version > kNewestFormat)
        throw Common::Error(Messages::UnsupportedFormat, version, kNewestFormat);
    format_version_ = version;
    content_version_ = version == 1 ? UndefinedContentVersion : ReadNumber<uint8_t>();
}

// After a value that isn't what a record without a header would have: goes back to the start. With
// a header there, the next read is that of the value again.
bool FlatDeserializer::FindHeader() {
    if (!start_) return false;
    const int64_t position = GetPosition();
    Seek(*std::exchange(start_, std::nullopt));
    flags_ &= ~Headerless;
    try {
        ReadHeader();
    } catch (const Common::Error&) {
        flags_ |= Headerless;
        Seek(position);
        return false;
    }
    unread_tags_.pop_back();  // that of the value
    for (const auto& [begins_value, tag] : std::exchange(unread_tags_, {}))
        begins_value ? ReadAndVerifyTag(tag) : ReadTag(tag);
    return true;
}

void FlatDeserializer::ReadTag(uint8_t tag) {
    if (flags_ & Headerless) {
        if (start_) unread_tags_.push_back({false, tag});
        return;
    }
    const uint32_t stored = format_version_ < 3 ? ReadNumber<uint32_t>() : ReadNumber<uint8_t>();
    if (stored != tag) throw Common::Error(Messages::WrongTag, stored, tag);
}

void FlatDeserializer::ReadAndVerifyTag(uint8_t tag) {
    if (flags_ & Headerless) {
        if (start_) unread_tags_.push_back({true, tag});
        return;
    }
    const uint32_t stored = format_version_ < 3 ? ReadUInt32(0) : ReadUInt8(0);
    if (stored != tag) throw Common::Error(Messages::WrongTag, stored, tag);
}

FlatDeserializer::Marker FlatDeserializer::ReadMarker() {
    const auto first = ReadNumber<uint8_t>();
    if (format_version_ == 3 || (format_version_ == 0 && first & 0x80))
        return {uint8_t(first & 0x7F), true};

    const uint16_t value = ReadNumber<uint8_t>() << 8 | first;
    if (format_version_ == 0 && value > 0xFF) throw Common::Error(Messages::UnsupportedType, value);
    return {Common::CheckedCast<uint8_t>(value), false};
}

// The marker of the next value, whose type must be one of the two. The mask leaves out the size
// class where any will do.
FlatDeserializer::Marker FlatDeserializer::ReadMarker(uint8_t tag, uint8_t type_mask,
                                                      FlatType expected, FlatType also) {
    for (;;) {
        ReadTag(tag);
        const Marker marker = ReadMarker();
        const uint8_t type = marker.compact ? marker.value & type_mask : marker.value;
        const bool fits = type == uint8_t(expected) || type == uint8_t(also);
        // The signature looks like the marker of a short UTF-16 string.
        if (start_ && fits && marker.value == (kSignature & 0x7F) && FindHeader()) continue;
        if (fits) {
            start_.reset();
            unread_tags_.clear();
            return marker;
        }
        if (!FindHeader()) throw Common::Error(Messages::WrongTypeMarker, type, uint8_t(expected));
    }
}

template <class T>
T FlatDeserializer::ReadNumber() {
    T value;
    Read(&value, sizeof value);
    return value;
}

template <class T>
T FlatDeserializer::ReadAnyPod(uint8_t tag, FlatType type) {
    ReadMarker(tag, 0xFF, type, type);
    return ReadNumber<T>();
}
template uint8_t FlatDeserializer::ReadAnyPod(uint8_t tag, FlatType type);
template uint32_t FlatDeserializer::ReadAnyPod(uint8_t tag, FlatType type);
template uint64_t FlatDeserializer::ReadAnyPod(uint8_t tag, FlatType type);
template int64_t FlatDeserializer::ReadAnyPod(uint8_t tag, FlatType type);

uint64_t FlatDeserializer::ReadSize(uint8_t tag) {
    const Marker marker = ReadMarker(tag, kTypeMask, FlatType::UInt64, FlatType::UInt64);
    switch (marker.GetSizeClass()) {
        case 0x20:
            return ReadNumber<uint8_t>();
        case 0x40:
            return ReadNumber<uint16_t>();
        case 0x60:
            return ReadNumber<uint32_t>();
        default:
            return ReadNumber<uint64_t>();
    }
}

size_t FlatDeserializer::ReadBufferSize(Marker marker) {
    switch (marker.GetSizeClass()) {
        case 0x20:
            return ReadNumber<uint8_t>();
        case 0x40:
            return ReadNumber<uint16_t>();
        case 0x60:
            throw Common::Error(Messages::UnsupportedType, 0x60);
        default:
            return ReadNumber<uint32_t>();
    }
}

template <class Container>
Container FlatDeserializer::ReadBuffer(Marker marker) {
    const size_t size = ReadBufferSize(marker);
    constexpr size_t kUnit = sizeof(typename Container::value_type);
    if (size % kUnit) throw Common::Error(Messages::WrongBufferSize);

    // The length may lie. Bytes in memory are counted first; from a stream as much is read at once
    // as a false length may cost.
    Container buffer;
    if (!stream_) {
        EnsureLeft(size);
        if constexpr (kUnit == 1) {
            const auto* const from =
                reinterpret_cast<const typename Container::value_type*>(bytes_.data() + position_);
            position_ += size;
            return Container(from, from + size);
        }
    }
    for (size_t read = 0; read < size;) {
        const size_t part = std::min(stream_ ? kPiece : size, size - read);
        buffer.resize((read + part) / kUnit);
        Read(reinterpret_cast<uint8_t*>(buffer.data()) + read, part);
        read += part;
    }
    return buffer;
}

// Of a string in either width, if the flags allow the one that isn't expected.
FlatDeserializer::Marker FlatDeserializer::ReadStringMarker(uint8_t tag, FlatType expected,
                                                            FlatType other) {
    const Marker marker = ReadMarker(tag, kTypeMask, expected, other);
    if (marker.GetType() == other && !(flags_ & Utf8Strings))
        throw Common::Error(Messages::WrongTypeMarker, uint8_t(other), uint8_t(expected));
    return marker;
}

std::string FlatDeserializer::ReadStringField(uint8_t tag) {
    const Marker marker = ReadStringMarker(tag, FlatType::NarrowString, FlatType::String);
    if (marker.GetType() == FlatType::NarrowString) return ReadBuffer<std::string>(marker);
    return Common::Utf8FromUtf16(ReadBuffer<Common::String>(marker));
}

Common::String FlatDeserializer::ReadWideStringField(uint8_t tag) {
    const Marker marker = ReadStringMarker(tag, FlatType::String, FlatType::NarrowString);
    if (marker.GetType() == FlatType::String) return ReadBuffer<Common::String>(marker);
    return VizOdiziv::ConvertFromUtf8(ReadBuffer<std::string>(marker));
}

std::vector<uint8_t> FlatDeserializer::ReadBlob(uint8_t tag, FlatType expected) {
    const FlatType also = expected == FlatType::Blob ? FlatType::OldBlob : expected;
    return ReadBuffer<std::vector<uint8_t>>(ReadMarker(tag, kTypeMask, expected, also));
}

std::span<const uint8_t> FlatDeserializer::ReadBlobView(uint8_t tag) {
    Common::CheckExpression(!stream_, "!stream_");
    const size_t size =
        ReadBufferSize(ReadMarker(tag, kTypeMask, FlatType::Blob, FlatType::OldBlob));
    EnsureLeft(size);
    return bytes_.subspan(std::exchange(position_, position_ + size), size);
}

Common::Error FlatDeserializer::ReadError(uint8_t tag) {
    const std::vector<uint8_t> image = ReadBlob(tag, FlatType::Error);
    return Common::DeserializeError(image.data(), image.size());
}

Common::Guid FlatDeserializer::ReadGuid(uint8_t tag) {
    const std::vector<uint8_t> bytes = ReadBlobField(tag);
    Common::Guid id;
    Common::CheckExpression(bytes.size() == sizeof id, "size == sizeof(Common::Guid)");
    std::memcpy(&id, bytes.data(), sizeof id);
    return id;
}

Common::Guid FlatDeserializer::ReadIdentifierField(uint8_t tag) {
    ReadAndVerifyTag(tag);
    return ReadGuid(1);
}

std::map<std::string, Common::String> FlatDeserializer::ReadStringMap() {
    std::map<std::string, Common::String> map;
    for (uint64_t left = ReadSizeField(); left > 0; --left) {
        ReadAndVerifyTag(2);
        std::string name = ReadStringField(1);
        map[std::move(name)] = ReadWideStringField(2);
    }
    return map;
}

FlatDeserializer::ValueScope::ValueScope(FlatDeserializer& reader, uint8_t tag) : reader_(reader) {
    Common::CheckExpression(reader.depth_ < kMaximumDepth, "depth < kMaximumDepth");
    reader.ReadAndVerifyTag(tag);
    ++reader.depth_;
}

void FlatDeserializer::EnsureLeft(size_t size) const {
    if (size > bytes_.size() - position_)
        throw Common::Error(Messages::FileOperationFailed)
            .AddReason(Common::Error(Messages::EndOfFile));
}

void FlatDeserializer::Read(void* to, size_t size) {
    if (stream_) return Common::CheckedRead(*stream_, to, size);
    EnsureLeft(size);
    std::memcpy(to, bytes_.data() + position_, size);
    position_ += size;
}

int64_t FlatDeserializer::GetPosition() {
    return stream_ ? Common::CheckedSeekRel(*stream_, 0) : position_;
}

void FlatDeserializer::Seek(int64_t position) {
    if (stream_)
        Common::CheckedSeek(*stream_, position);
    else
        position_ = position;
}

}  // namespace Serialization
