#include "serialization/flat_serializer.h"

#include <cstring>
#include <utility>

#include "core/common/checked_cast.h"
#include "core/common/error_image.h"
#include "core/common/exception.h"
#include "serialization/messages.h"

namespace Serialization {
namespace {

constexpr size_t kStep = 4096;

template <class T>
uint8_t* Put(uint8_t* to, T value) {
    std::memcpy(to, &value, sizeof value);
    return to + sizeof value;
}

// How many bytes a number of a record in format 3 needs, with the mark that says so.
struct Width {
    size_t size;
    uint8_t size_class;
};

Width GetWidth(uint64_t value, Width full) {
    if (value <= 0xFF) return {1, 0x20};
    if (value <= 0xFFFF) return {2, 0x40};
    if (value <= 0xFFFFFFFF && full.size > 4) return {4, 0x60};
    return full;
}

}  // namespace

FlatSerializer::FlatSerializer(uint8_t format_version, uint8_t content_version, uint32_t flags)
    : format_version_(format_version),
      content_version_(content_version),
      flags_(format_version == 3 && content_version == 1 ? flags : flags & ~Headerless),
      has_plain_fields_(format_version == 3 && !(flags_ & Headerless)) {
    Reset();
}

void FlatSerializer::Clear() {
    large_.clear();
    next_ = small_.data();
    end_ = small_.data() + small_.size();
}

void FlatSerializer::Reset() {
    Clear();
    if (flags_ & Headerless) return;
    if (format_version_ < 1 || format_version_ > kNewestFormat)
        throw Common::Error(Messages::UnsupportedFormat, format_version_, kNewestFormat);
    Common::CheckExpression(
        format_version_ != 1 || content_version_ == UndefinedContentVersion,
        "(FormatVersion != 1) || (ContentVersion == Serialize::UndefinedContentVersion)");

    Put(Extend(sizeof kSignature), kSignature);
    *Extend(1) = format_version_;
    if (format_version_ > 1) *Extend(1) = content_version_;
}

// In small steps: what the vector fills with zeros is still in the cache when the data comes.
void FlatSerializer::Grow(size_t size, size_t capacity) {
    const std::span<const uint8_t> record = GetRecord();
    const size_t used = record.size();
    if (large_.empty()) large_.assign(record.begin(), record.end());
    large_.reserve(capacity);
    large_.resize(used + size + kStep);
    next_ = large_.data() + used;
    end_ = large_.data() + large_.size();
}

std::span<const uint8_t> FlatSerializer::GetRecord() const {
    return {large_.empty() ? small_.data() : large_.data(), next_};
}

uint8_t* FlatSerializer::AddUncommonField(uint8_t tag, uint8_t type, size_t size) {
    if (format_version_ == 3) {  // headerless
        uint8_t* field = Extend(1 + size);
        return Put<uint8_t>(field, type | 0x80);
    }
    uint8_t* field = Extend(sizeof(uint32_t) + sizeof(uint16_t) + size);
    return Put<uint16_t>(Put<uint32_t>(field, tag), type);
}

void FlatSerializer::WriteTag(uint8_t tag) {
    if (flags_ & Headerless) return;
    if (format_version_ < 3)
        WriteUInt32(0, tag);
    else
        WriteUInt8(0, tag);
}

void FlatSerializer::WriteSize(uint8_t tag, uint64_t value) {
    constexpr Width kFull{8, 0};
    const Width width = format_version_ < 3 ? kFull : GetWidth(value, kFull);
    std::memcpy(AddField(tag, uint8_t(FlatType::UInt64) | width.size_class, width.size), &value,
                width.size);
}

void FlatSerializer::WriteBufferHead(uint8_t tag, FlatType type, size_t size) {
    if (uint8_t(type) > kTypeMask) throw Common::Error(Messages::UnsupportedType, uint8_t(type));
    const auto length = Common::CheckedCast<uint32_t>(uint64_t{size});

    constexpr Width kFull{4, 0};
    const Width width = format_version_ < 3 ? kFull : GetWidth(length, kFull);
    std::memcpy(AddField(tag, uint8_t(type) | width.size_class, width.size), &length, width.size);
}

void FlatSerializer::WriteAnyBuffer(uint8_t tag, FlatType type, const void* data, size_t size) {
    WriteBufferHead(tag, type, size);
    if (size) std::memcpy(Extend(size), data, size);
}

void FlatSerializer::Write(uint8_t tag, std::u16string_view text) {
    if (flags_ & Utf8Strings) {
        std::string utf8;
        Common::ConvertUtf16ToUtf8(utf8, text.data(), text.size());
        Write(tag, std::string_view(utf8));
    } else {
        WriteBuffer(tag, FlatType::String, text.data(), text.size() * sizeof(char16_t));
    }
}

void FlatSerializer::Write(uint8_t tag, const Common::Error& error) {
    const std::string image = Common::ToBinary(error);
    WriteBuffer(tag, FlatType::Error, image.data(), image.size());
}

void FlatSerializer::WriteIdentifierField(uint8_t tag, const Common::Guid& id) {
    WriteTag(tag);
    WriteGuid(1, id);
}

void FlatSerializer::WriteStringMap(const std::map<std::string, Common::String>& map) {
    WriteSizeField(map.size());
    for (const auto& [name, value] : map) {
        WriteTag(2);
        Write(1, name);
        Write(2, value);
    }
}

void FlatSerializer::ReserveAdditional(size_t size) {
    const size_t used = GetRecord().size();
    if (large_.capacity() < used + size) Grow(0, std::max(2 * used, used + size + size / 4));
}

std::vector<uint8_t> FlatSerializer::TakeResult() {
    const std::span<const uint8_t> record = GetRecord();
    if (record.empty()) throw Common::Error(Messages::ResultLost);
    std::vector<uint8_t> result;
    if (large_.empty()) {
        result.assign(record.begin(), record.end());
    } else {
        large_.resize(record.size());
        result = std::move(large_);
    }
    Clear();
    return result;
}

}  // namespace Serialization
