#include "service/profile.h"

#include "core/common/exception.h"
#include "core/common/explain.h"
#include "core/common/find_component.h"
#include "core/common/module_path.h"
#include "core/file/file_name_encoding.h"
#include "core/file/os_path.h"
#include "service/messages.h"

namespace AccessManagement {

using Common::Guid;
using Common::Here;
using Common::RaisedText;
using Common::String;

ProfileAccess GetProfileAccess(Core::ComponentContainer& components, Here here) {
    return {Common::GetComponentByType<ProfileVault>(components, kProfilesId, here),
            Common::GetComponentByType<ProfileView>(components, kProfilesId, here)};
}

CallerIdentity MakeCallerIdentity(Here here) {
    const auto folder = [](const String& path) { return path.substr(0, path.rfind(u'/') + 1); };
    return {folder(Common::GetExecutablePath()),
            folder(Common::FromFileSystemName(Common::GetModuleFilePath())),
            Common::SourceLocation(here).id};
}

namespace Facade {
namespace {

const Guid& CheckId(const Guid& id, Here here) {
    if (!IsGuidNotNull(id))
        throw Common::Error(RaisedText(Messages::UserProfileNotValid, here), id);
    return id;
}

// Sends a modification to the vault when it is for a key. Otherwise it goes to the view, which may
// have an operation of its own for the system profile.
template <class VaultOperation, class Operation, class SystemOperation, class... Arguments>
void Modify(const ProfileAccess& access, const Guid& profile, const Guid& key, Here here,
            VaultOperation vault_operation, Operation operation, SystemOperation system_operation,
            Arguments&... arguments) {
    if (!IsGuidNotNull(profile))
        throw Common::Error(RaisedText(Messages::UserProfileCaseNotSupported, here));
    Common::Explain(RaisedText(Messages::CannotModifyUserProfile, here), [&] {
        const CallerIdentity caller = MakeCallerIdentity(here);
        if (IsGuidNotNull(key))
            return Common::ThrowIfError(
                (access.vault.*vault_operation)(caller, {profile, key}, arguments...));
        if constexpr (!std::is_null_pointer_v<SystemOperation>)
            if (profile == kSystemProfileId)
                return (access.view.*system_operation)(caller, arguments...);
        (access.view.*operation)(caller, profile, arguments...);
    });
}

}  // namespace

Guid UserProfile::GetScopedId(const Guid& key) const {
    Guid scoped = id_;
    if (id_ == kSystemProfileId) return scoped;
    scoped.Data1 ^= key.Data1;
    scoped.Data2 ^= key.Data2;
    scoped.Data3 ^= key.Data3;
    for (size_t i = 0; i < sizeof key.Data4; ++i) scoped.Data4[i] ^= key.Data4[i];
    return scoped;
}

bool UserProfile::AccessUserProfile(uint32_t kind, const String& key,
                                    ProfileCredentials& credentials, Here here) const {
    return Common::Explain(RaisedText(Messages::CannotAccessUserProfile, here),
                           [&] { return Find(MakeCallerIdentity(here), kind, key, credentials); });
}

ProfileCredentials UserProfile::AccessUserProfileOrDefault(uint32_t kind, const String& key,
                                                           const ProfileCredentials& credentials,
                                                           Here here) const {
    ProfileCredentials found;
    return AccessUserProfile(kind, key, found, here) ? found : credentials;
}

bool UserProfile::AccessUserProfile2(const void* input1, const void* input2, void* output,
                                     Here here) const {
    return Common::Explain(RaisedText(Messages::CannotAccessUserProfile, here),
                           [&] { return Find2(MakeCallerIdentity(here), input1, input2, output); });
}

bool UserProfile::Find(const CallerIdentity& caller, uint32_t kind, const String& key,
                       ProfileCredentials& credentials) const {
    bool found = false;
    if (IsGuidNotNull(secondary_id_))
        access_.view.FindBySecondaryId(caller, secondary_id_, kind, key, found, credentials);
    if (!found && IsGuidNotNull(id_)) access_.view.Find(caller, id_, kind, key, found, credentials);
    return found;
}

bool UserProfile::Find2(const CallerIdentity& caller, const void* input1, const void* input2,
                        void* output) const {
    bool found = false;
    if (IsGuidNotNull(id_)) access_.view.Find2(caller, id_, input1, input2, found, output);
    return found;
}

ProfileRecord UserProfile::ModifyOperation1(const void* input, const Guid& key, Here here) const {
    ProfileRecord result;
    Modify(access_, id_, key, here, &ProfileVault::Modify1, &ProfileView::Modify1,
           &ProfileView::Modify1OfSystem, input, result);
    return result;
}

ProfileRecord UserProfile::ModifyOperation2(const void* input, const Guid& key, Here here) const {
    ProfileRecord result;
    Modify(access_, id_, key, here, &ProfileVault::Modify2, &ProfileView::Modify2,
           &ProfileView::Modify2OfSystem, input, result);
    return result;
}

void UserProfile::ModifyOperation3(const void* input1, const void* input2, const Guid& key,
                                   Here here) const {
    Modify(access_, id_, key, here, &ProfileVault::Modify3, &ProfileView::Modify3,
           &ProfileView::Modify3OfSystem, input1, input2);
}

ShortProfileRecord UserProfile::ModifyOperation4(const void* input, const Guid& key,
                                                 Here here) const {
    ShortProfileRecord result;
    Modify(access_, secondary_id_, key, here, &ProfileVault::Modify4, &ProfileView::Modify4,
           nullptr, input, result);
    return result;
}

void UserProfile::ModifyOperation5(const void* input1, const void* input2, const Guid& key,
                                   Here here) const {
    Modify(access_, secondary_id_, key, here, &ProfileVault::Modify5, &ProfileView::Modify5,
           nullptr, input1, input2);
}

PersistentProfile::PersistentProfile(const Guid& id, const ProfileAccess& access, Here here)
    : UserProfile(CheckId(id, here), {}, access) {}

bool SystemProfile::Find(const CallerIdentity& caller, uint32_t kind, const String& key,
                         ProfileCredentials& credentials) const {
    bool found = false;
    GetAccess().view.FindOfSystem(caller, kind, key, found, credentials);
    return found;
}

bool SystemProfile::Find2(const CallerIdentity& caller, const void* input1, const void* input2,
                          void* output) const {
    bool found = false;
    GetAccess().view.Find2OfSystem(caller, input1, input2, found, output);
    return found;
}

}  // namespace Facade
}  // namespace AccessManagement
