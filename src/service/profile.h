#pragma once

#include "agent/access_management.h"
#include "agent/component.h"

namespace AccessManagement {

// The interfaces of the agent's component for profiles and protected values.
struct ProfileAccess {
    ProfileVault& vault;
    ProfileView& view;
};

// Throws the errors of Common::GetComponentByType.
ProfileAccess GetProfileAccess(Core::ComponentContainer& components, Common::Here here = {});

CallerIdentity MakeCallerIdentity(Common::Here here = {});

namespace Facade {

// One profile. The agent's errors become the reasons of CannotAccessUserProfile and
// CannotModifyUserProfile.
class UserProfile {
public:
    // Either id may be null. Entries of the secondary one come first.
    UserProfile(const Common::Guid& id, const Common::Guid& secondary_id,
                const ProfileAccess& access)
        : id_(id), secondary_id_(secondary_id), access_(access) {}
    virtual ~UserProfile() = default;

    const Common::Guid& GetProfileId() const { return id_; }
    const Common::Guid& GetSecondaryProfileId() const { return secondary_id_; }

    // The id of a key within this profile; for the machine's own profile that of the profile
    // itself.
    Common::Guid GetScopedId(const Common::Guid& key) const;

    // Finds the credentials of that kind under the key: kind 5 by the address of a storage, kind 6
    // for archive passwords. False when there are none.
    bool AccessUserProfile(uint32_t kind, const Common::String& key,
                           ProfileCredentials& credentials, Common::Here here = {}) const;
    ProfileCredentials AccessUserProfileOrDefault(uint32_t kind, const Common::String& key,
                                                  const ProfileCredentials& credentials,
                                                  Common::Here here = {}) const;

    // The agent knows what these do and takes their input as it is. A null key stands for the whole
    // profile. The last two act on the secondary id. A modification without its id throws
    // UserProfileCaseNotSupported.
    bool AccessUserProfile2(const void* input1, const void* input2, void* output,
                            Common::Here here = {}) const;
    ProfileRecord ModifyOperation1(const void* input, const Common::Guid& key,
                                   Common::Here here = {}) const;
    ProfileRecord ModifyOperation2(const void* input, const Common::Guid& key,
                                   Common::Here here = {}) const;
    void ModifyOperation3(const void* input1, const void* input2, const Common::Guid& key,
                          Common::Here here = {}) const;
    ShortProfileRecord ModifyOperation4(const void* input, const Common::Guid& key,
                                        Common::Here here = {}) const;
    void ModifyOperation5(const void* input1, const void* input2, const Common::Guid& key,
                          Common::Here here = {}) const;

protected:
    const ProfileAccess& GetAccess() const { return access_; }

private:
    virtual bool Find(const CallerIdentity& caller, uint32_t kind, const Common::String& key,
                      ProfileCredentials& credentials) const;
    virtual bool Find2(const CallerIdentity& caller, const void* input1, const void* input2,
                       void* output) const;

    const Common::Guid id_;
    const Common::Guid secondary_id_;
    const ProfileAccess access_;
};

// The profile of one user.
class PersistentProfile final : public UserProfile {
public:
    // Throws UserProfileNotValid for a null id.
    PersistentProfile(const Common::Guid& id, const ProfileAccess& access, Common::Here here = {});
};

// The machine's own.
class SystemProfile final : public UserProfile {
public:
    explicit SystemProfile(const ProfileAccess& access)
        : UserProfile(kSystemProfileId, {}, access) {}

private:
    bool Find(const CallerIdentity& caller, uint32_t kind, const Common::String& key,
              ProfileCredentials& credentials) const override;
    bool Find2(const CallerIdentity& caller, const void* input1, const void* input2,
               void* output) const override;
};

}  // namespace Facade
}  // namespace AccessManagement
