#pragma once

#include <memory>

#include "serialization/flat_deserializer.h"

// A record that is stored flat names its fields once, with their numbers:
//
//     struct ItemUid {
//         Common::String FullPath;
//         uint32_t ItemType = 0;
//         int64_t BackupTime = 0;
//
//         static void VisitFields(auto& record, auto&& field) {
//             field(1, record.FullPath);
//             field(2, record.ItemType);
//             field(3, record.BackupTime);
//         }
//     };
//
//     WriteFields(serializer, uid);
//     ReadFields(deserializer, uid);
//
// A field that came later says since which content version it is there: field(4, record.Rank,
// Since{5}). In older records it keeps its default. What an older reader does with fields of newer
// records stands in flat_deserializer.h.
//
// Where the record's header needn't know of its fields, a function names them. It stands in the
// record's namespace, by which it is found, and so in no unnamed one:
//
//     void VisitFields(Is<ItemUid> auto& uid, auto&& field) {...}
//
// A field may be a number, a bool, a string, a blob, an error, a GUID, an enumeration, another
// record, an optional value, a pointer that may be null, a pair, and a vector, list, set or map of
// them. A type with a form of its own has functions WriteFields and ReadFields in its namespace.
namespace Serialization {

struct Since {
    uint8_t content_version = 0;
};

template <class T, class... Records>
concept Is = (std::is_same_v<std::remove_const_t<T>, Records> || ...);

template <class T>
requires requires(T& record) {
    T::VisitFields(record, [](auto&&...) {});
}
void VisitFields(T& record, auto&& field) { T::VisitFields(record, field); }
template <class T>
concept HasFields = requires(T& record) {
    VisitFields(record, [](auto&&...) {});
};
template <class T>
concept IsNullable = requires(T& value) {
    *value;
    value.reset();
};

template <class T>
void WriteField(FlatSerializer& to, uint8_t tag, const T& value) {
    if constexpr (std::is_enum_v<T>)
        WriteField(to, tag, std::underlying_type_t<T>(value));
    else if constexpr (std::is_same_v<T, bool>)
        to.WritePodMarker9(tag, value);
    else if constexpr (std::is_same_v<T, uint8_t>)
        to.WriteUInt8(tag, value);
    else if constexpr (std::is_same_v<T, uint32_t>)
        to.WriteUInt32(tag, value);
    else if constexpr (std::is_same_v<T, uint64_t>)
        to.WriteUInt64(tag, value);
    else if constexpr (std::is_same_v<T, int64_t>)
        to.WritePodMarker4(tag, value);
    else if constexpr (requires { to.Write(tag, value); })
        to.Write(tag, value);
    else {
        to.WriteTag(tag);
        WriteFields(to, value);
    }
}

template <class T>
void WriteFields(FlatSerializer& to, const T& value) {
    if constexpr (HasFields<const T>) {
        VisitFields(value, [&](uint8_t tag, const auto& field, Since since = {}) {
            if (to.GetContentVersion() >= since.content_version) WriteField(to, tag, field);
        });
    } else if constexpr (std::is_same_v<T, Common::Guid>) {
        to.WriteGuid(1, value);
    } else if constexpr (IsNullable<T>) {
        WriteField(to, 1, bool(value));
        if (value) WriteField(to, 2, *value);
    } else if constexpr (requires { value.first; }) {
        WriteField(to, 1, value.first);
        WriteField(to, 2, value.second);
    } else {
        to.WriteSizeField(value.size());
        for (const auto& element : value) WriteField(to, 2, element);
    }
}

template <class T>
void ReadField(FlatDeserializer& from, uint8_t tag, T& value) {
    if constexpr (std::is_enum_v<T>) {
        std::underlying_type_t<T> number;
        ReadField(from, tag, number);
        value = T(number);
    } else if constexpr (std::is_same_v<T, bool>) {
        value = from.ReadPodMarker9(tag);
    } else if constexpr (std::is_same_v<T, uint8_t>) {
        value = from.ReadUInt8(tag);
    } else if constexpr (std::is_same_v<T, uint32_t>) {
        value = from.ReadUInt32(tag);
    } else if constexpr (std::is_same_v<T, uint64_t>) {
        value = from.ReadUInt64(tag);
    } else if constexpr (std::is_same_v<T, int64_t>) {
        value = from.ReadPodMarker4(tag);
    } else if constexpr (std::is_same_v<T, std::string>) {
        value = from.ReadStringField(tag);
    } else if constexpr (std::is_same_v<T, Common::String>) {
        value = from.ReadWideStringField(tag);
    } else if constexpr (std::is_same_v<T, std::vector<uint8_t>>) {
        value = from.ReadBlobField(tag);
    } else if constexpr (std::is_same_v<T, Common::Error>) {
        value = from.ReadError(tag);
    } else {
        const FlatDeserializer::ValueScope scope(from, tag);
        ReadFields(from, value);
    }
}

template <class T>
void ReadFields(FlatDeserializer& from, T& value) {
    if constexpr (HasFields<T>) {
        VisitFields(value, [&](uint8_t tag, auto&& field, Since since = {}) {
            if (from.GetContentVersion() >= since.content_version) ReadField(from, tag, field);
        });
    } else if constexpr (std::is_same_v<T, Common::Guid>) {
        value = from.ReadGuid(1);
    } else if constexpr (IsNullable<T>) {
        value.reset();
        if (!from.ReadPodMarker9(1)) return;
        if constexpr (requires { value.emplace(); }) {
            ReadField(from, 2, value.emplace());
        } else {
            auto target = std::make_unique<std::remove_cvref_t<decltype(*value)>>();
            ReadField(from, 2, *target);
            value = std::move(target);
        }
    } else if constexpr (requires { value.first; }) {
        ReadField(from, 1, value.first);
        ReadField(from, 2, value.second);
    } else {
        value.clear();
        for (uint64_t left = from.ReadSizeField(); left > 0; --left) {
            if constexpr (requires { typename T::mapped_type; }) {
                std::pair<typename T::key_type, typename T::mapped_type> element;
                ReadField(from, 2, element);
                value.insert_or_assign(std::move(element.first), std::move(element.second));
            } else {
                typename T::value_type element;
                ReadField(from, 2, element);
                value.insert(value.end(), std::move(element));
            }
        }
    }
}

}  // namespace Serialization
