#pragma once

#include <cstdint>
#include <string>

#include "core/common/error.h"
#include "core/common/guid.h"
#include "dto/credentials.h"

// The agent's profiles, which keep the secrets of its users and of the machine. All interfaces
// belong to one component. The order of the virtual functions is part of the interface.
namespace AccessManagement {

constexpr uint32_t kProfilesId = 627;

// The machine's own profile: 23002D64-E4A6-493D-AA18-BEC82B304E98.
constexpr Common::Guid kSystemProfileId{
    0x23002D64, 0xE4A6, 0x493D, {0xAA, 0x18, 0xBE, 0xC8, 0x2B, 0x30, 0x4E, 0x98}};

// Who asks: the agent decides by it. The folders end in "/".
struct CallerIdentity {
    Common::String ExecutableFolder;
    Common::String ModuleFolder;
    uint64_t LocationId;  // of the place that asks
};

// The part of a profile that belongs to a key.
struct ProfileKey {
    Common::Guid Profile;
    Common::Guid Key;
};

struct ProfileCredentials {
    Common::String UserName;
    Common::String Password;
};

struct ShortProfileRecord {
    Common::String Text1;
    uint32_t Number = 0;
    Common::Guid Id;
};

struct ProfileRecord : ShortProfileRecord {
    Common::String Text2;
    Common::String Text3;
};

// What the numbered operations of both interfaces do, and with what input, is between the agent and
// whoever calls them. An agent that lacks one refuses it.
inline Common::Error MakeUnsupportedError() { return Common::Error(0x2760007); }

class ProfileVault {
public:
    virtual ~ProfileVault() = default;
    virtual Common::Error Modify1(const CallerIdentity&, const ProfileKey&, const void*,
                                  ProfileRecord&) {
        return MakeUnsupportedError();
    }
    virtual Common::Error Modify2(const CallerIdentity&, const ProfileKey&, const void*,
                                  ProfileRecord&) {
        return MakeUnsupportedError();
    }
    virtual void Reserved4() {}
    virtual Common::Error Modify3(const CallerIdentity&, const ProfileKey&, const void*,
                                  const void*) {
        return MakeUnsupportedError();
    }
    virtual void Reserved6() {}
    virtual Common::Error Modify4(const CallerIdentity&, const ProfileKey&, const void*,
                                  ShortProfileRecord&) {
        return MakeUnsupportedError();
    }
    virtual void Reserved8() {}
    virtual Common::Error Modify5(const CallerIdentity&, const ProfileKey&, const void*,
                                  const void*) {
        return MakeUnsupportedError();
    }
};

// These operations throw when they fail. The caller sets `found` to false before a search.
class ProfileView {
public:
    virtual ~ProfileView() = default;

    virtual void ReadProtectedValue(const CallerIdentity& caller, uint32_t type,
                                    const Common::String& name, uint8_t& unused,
                                    std::string& value) = 0;
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void Reserved5() {}

    // Credentials by the id of a profile, by its secondary id, and of the machine's own profile.
    virtual void Find(const CallerIdentity& caller, const Common::Guid& profile, uint32_t kind,
                      const Common::String& key, bool& found, ProfileCredentials& credentials) = 0;
    virtual void Find2(const CallerIdentity&, const Common::Guid& /*profile*/, const void*,
                       const void*, bool& /*found*/, void* /*output*/) {
        throw MakeUnsupportedError();
    }

    virtual void FindBySecondaryId(const CallerIdentity& caller, const Common::Guid& secondary_id,
                                   uint32_t kind, const Common::String& key, bool& found,
                                   ProfileCredentials& credentials) = 0;
    virtual void FindOfSystem(const CallerIdentity& caller, uint32_t kind,
                              const Common::String& key, bool& found,
                              ProfileCredentials& credentials) = 0;
    virtual void Find2OfSystem(const CallerIdentity&, const void*, const void*, bool& /*found*/,
                               void* /*output*/) {
        throw MakeUnsupportedError();
    }
    virtual void Reserved11() {}
    virtual void Reserved12() {}
    virtual void Reserved13() {}
    virtual void Reserved14() {}
    virtual void Reserved15() {}
    virtual void Reserved16() {}

    virtual void Modify1(const CallerIdentity&, const Common::Guid& /*profile*/, const void*,
                         ProfileRecord&) {
        throw MakeUnsupportedError();
    }
    virtual void Modify2(const CallerIdentity&, const Common::Guid& /*profile*/, const void*,
                         ProfileRecord&) {
        throw MakeUnsupportedError();
    }
    virtual void Reserved19() {}
    virtual void Modify3(const CallerIdentity&, const Common::Guid& /*profile*/, const void*,
                         const void*) {
        throw MakeUnsupportedError();
    }
    virtual void Reserved21() {}
    virtual void Modify1OfSystem(const CallerIdentity&, const void*, ProfileRecord&) {
        throw MakeUnsupportedError();
    }
    virtual void Modify2OfSystem(const CallerIdentity&, const void*, ProfileRecord&) {
        throw MakeUnsupportedError();
    }
    virtual void Reserved24() {}
    virtual void Modify3OfSystem(const CallerIdentity&, const void*, const void*) {
        throw MakeUnsupportedError();
    }
    virtual void Reserved26() {}
    virtual void Modify4(const CallerIdentity&, const Common::Guid& /*secondary_id*/, const void*,
                         ShortProfileRecord&) {
        throw MakeUnsupportedError();
    }
    virtual void Reserved28() {}
    virtual void Modify5(const CallerIdentity&, const Common::Guid& /*secondary_id*/, const void*,
                         const void*) {
        throw MakeUnsupportedError();
    }
};

// Gives the user name and password for which a logon stands.
class CredentialsResolverManager {
public:
    virtual ~CredentialsResolverManager() = default;
    virtual Common::Error Resolve(const Logon& logon, Common::Credentials& credentials) = 0;
};

}  // namespace AccessManagement
