#include "dto/credentials.h"

namespace AccessManagement {

Serialization::Serializer& Serialize(Serialization::Serializer& serializer, const Logon& logon) {
    const bool is_kept = logon.UserName.size() > 1 && logon.UserName[0] == 2;
    return Serialize(serializer, Common::Credentials{logon.UserName,
                                                     is_kept ? Common::String() : logon.Password});
}

Serialization::Deserializer& Deserialize(Serialization::Deserializer& deserializer, Logon& logon) {
    Common::Credentials credentials;
    Deserialize(deserializer, credentials);
    logon = {credentials.UserName, credentials.Password};
    return deserializer;
}

}  // namespace AccessManagement
