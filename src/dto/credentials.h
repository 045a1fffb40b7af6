#pragma once

#include "serialization/record.h"

namespace Common {

struct Credentials {
    static constexpr Serialization::RecordType kType{"Common::Credentials", 1};

    String UserName;
    String Password;

    static void VisitFields(auto& record, auto&& field) {
        field("UserName", record.UserName);
        field("Password", record.Password);
    }
    bool operator==(const Credentials&) const = default;
};

}  // namespace Common

namespace AccessManagement {

// Is written as credentials. A user name that begins with the character 2 and goes on stands for
// something that the agent keeps: its password is never written.
struct Logon {
    static constexpr Serialization::RecordType kType{"AccessManagement::Logon", 1};

    Common::String UserName;
    Common::String Password;

    bool operator==(const Logon&) const = default;
};

Serialization::Serializer& Serialize(Serialization::Serializer& serializer, const Logon& logon);
Serialization::Deserializer& Deserialize(Serialization::Deserializer& deserializer, Logon& logon);

}  // namespace AccessManagement
