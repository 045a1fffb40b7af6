#pragma once

#include "core/common/tracing.h"
#include "por/visit_unit.h"
#include "serialization/category_scope.h"
#include "serialization/deserializer.h"
#include "serialization/obscurer.h"

// A record is a plain struct that names its fields once, in order, and knows no format:
//
//     struct ProxyServerConfiguration {
//         static constexpr Serialization::RecordType kType{
//             "ConfigurationManagement::ProxyServerConfiguration", 46};
//
//         Common::String ServerName;
//         uint32_t ServerPort = 8080;
//         Common::Credentials Credentials;  // another record
//
//         static void VisitFields(auto& record, auto&& field) {
//             field("ServerName", record.ServerName);
//             field("ServerPort", record.ServerPort);
//             field("Credentials", record.Credentials);
//         }
//     };
//
// Serialize writes it and Deserialize reads it, through any serializer. A record that is written in
// a way of its own has functions of these names in its namespace instead of VisitFields.
namespace Serialization {

struct RecordType {
    const char* name;            // with its namespace
    uint32_t version;            // 0: none
    const char* mark = nullptr;  // a further trait of the type, without a value
};

template <class T>
concept IsRecord = requires {
    T::kType;
};

// Marks a text that is written in obscured form: field("Password", record.Password, Obscured{}).
// Nothing but a Common::String can be.
struct Obscured {};

// What is noted beside a value of this type, and its version; nothing for plain values.
template <class T>
const MetaInfo& GetTypeMetaInfo(const T&) {
    static const MetaInfo info = [] {
        if constexpr (IsRecord<T>) {
            std::vector<MetaInfoTrait> traits{{"Is", "StringValue", T::kType.name}};
            if (T::kType.mark) traits.push_back({T::kType.mark, "NilValue", ""});
            return std::make_shared<const std::vector<MetaInfoTrait>>(std::move(traits));
        } else {
            return MetaInfo();
        }
    }();
    return info;
}

template <class T>
constexpr uint32_t GetTypeVersion(const T&) {
    if constexpr (IsRecord<T>) return T::kType.version;
    return 0;
}

const MetaInfo& GetObscuredMetaInfo();

// An open node. Close ends it; the destructor does so only where an exception has left it open.
class WriteNodeScope {
public:
    WriteNodeScope(Serializer& serializer, FieldDescriptor field)
        : serializer_(serializer), field_(std::move(field)) {
        serializer_.BeginNode(field_);
    }
    WriteNodeScope(const WriteNodeScope&) = delete;
    WriteNodeScope& operator=(const WriteNodeScope&) = delete;
    ~WriteNodeScope() {
        if (open_) Common::TraceExceptionOf([this] { serializer_.EndNode(field_); });
    }

    void Close() {
        open_ = false;
        serializer_.EndNode(field_);
    }

private:
    Serializer& serializer_;
    const FieldDescriptor field_;
    bool open_ = true;
};

class ReadNodeScope {
public:
    ReadNodeScope(Deserializer& deserializer, FieldDescriptor field)
        : deserializer_(deserializer), field_(std::move(field)) {
        deserializer_.BeginNode(field_);
    }
    ReadNodeScope(const ReadNodeScope&) = delete;
    ReadNodeScope& operator=(const ReadNodeScope&) = delete;
    ~ReadNodeScope() {
        Common::TraceExceptionOf([this] { deserializer_.EndNode(field_); });
    }

private:
    Deserializer& deserializer_;
    const FieldDescriptor field_;
};

// They write into, and read from, the node that is open: they open none for the record itself.
template <class Record>
Serializer& Serialize(Serializer& serializer, const Record& record) {
    const auto write = [&](const char* name, const auto& value, const MetaInfo& mark = {}) {
        const CategoryScope scope(serializer, GetTypeVersion(value));
        const FieldDescriptor field{name, scope.GetFieldCategory(), GetTypeMetaInfo(value), mark};
        if constexpr (IsRecord<std::decay_t<decltype(value)>>) {
            WriteNodeScope node(serializer, field);
            Serialize(serializer, value);
            node.Close();
        } else {
            serializer.Write(field, value);
        }
    };
    const auto write_obscured = [&](const char* name, const Common::String& text, Obscured) {
        write(name, ObscureProtectedValue(text), GetObscuredMetaInfo());
    };
    Record::VisitFields(record, Por::Overloaded{write, write_obscured});
    return serializer;
}

template <class Record>
Deserializer& Deserialize(Deserializer& deserializer, Record& record) {
    const auto read = [&](const char* name, auto& value) {
        if constexpr (IsRecord<std::decay_t<decltype(value)>>) {
            const ReadNodeScope node(deserializer, {name});
            Deserialize(deserializer, value);
        } else {
            deserializer.Read({name}, value);
        }
    };
    const auto read_obscured = [&](const char* name, Common::String& text, Obscured) {
        read(name, text);
        text = UnobscureProtectedValue(text);
    };
    Record::VisitFields(record, Por::Overloaded{read, read_obscured});
    return deserializer;
}

}  // namespace Serialization
