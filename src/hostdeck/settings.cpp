#include "hostdeck/settings.h"

#include <algorithm>

#include "agent/configuration_accessor.h"
#include "core/common/exception.h"
#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "core/file/os_path.h"
#include "core/registry/messages.h"
#include "core/registry/registry.h"
#include "hostdeck/containers.h"
#include "hostdeck/locations.h"
#include "hostdeck/messages.h"
#include "service/protected_value.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;

namespace {

constexpr uint32_t kClientCredentials = 14;  // their type in the protected storage

String GetSettingsKey(const String& subkey = {}) {
    const String key = Common::Format(Messages::SettingsKey);
    return subkey.empty() ? key : key + u'\\' + subkey;
}

Error GetKey(const String& key, const String& name, String& value) {
    const Error error = Common::RegistryReadValue(Common::HKEY_LOCAL_MACHINE, key, name, value);
    if (error)
        Common::TraceErrorAtLevel2(Error(Messages::CannotReadSetting, name, key).AddReason(error));
    return error;
}

Error SetKey(const String& key, const String& name, const String& value) {
    const Error error = Common::WriteRegistryValue(Common::HKEY_LOCAL_MACHINE, key, name,
                                                   Common::RegistryValue(value));
    if (error)
        Common::TraceErrorAtLevel4(
            Error(Messages::CannotWriteSetting, value, name, key).AddReason(error));
    return error;
}

// Reads the switch, which gets its default where it is missing; false when that can't be written.
// While the registry's file can't be read, the switch stays as it is.
template <class Default>
bool UpdateSwitch(std::atomic<bool>& is_on, const char16_t* name, Default get_default) {
    const String key = GetSettingsKey(u"Hostdeck");
    String text;
    const Error error = GetKey(key, name, text);
    if (!error) {
        is_on = text == u"Yes";
        return true;
    }
    const auto missing = {Messages::SubkeyNotFound.code, Messages::ValueNotFound.code,
                          Messages::ValueTypeMismatch.code};
    if (std::ranges::find(missing, error.GetCode()) == missing.end()) return true;
    is_on = get_default();
    return !SetKey(key, name, is_on ? u"Yes" : u"No");
}

bool IsEnabledByDefault() {
    const auto is_there = [](const char* folder) {
        return Common::DirectoryExist(Common::Utf16FromUtf8(folder));
    };
    if (IsParallelsServer()) {
        Common::TraceTextAtLevel1(u"PARALLELS_SERVER DETECTED");
        return true;
    }
    const bool has_folders = is_there(kExchangeInFolder) && is_there(kExchangeOutFolder);
    Common::TraceTextAtLevel1(has_folders ? u"HOSTDECK ENABLED" : u"HOSTDECK DISABLED");
    return has_folders;
}

Common::Guid GetMachineManagerId(const char16_t* name) {
    String text;
    Common::ThrowIfError(GetKey(GetSettingsKey(u"MachineManager"), name, text));
    return Common::ParseGuidOrNull(text);
}

std::string LoadProtectedValue(Core::ComponentContainer& components, const char16_t* name) {
    return AccessManagement::CallWithProtectedStorageError(
        AccessManagement::GetProfileAccess(components), kClientCredentials, name);
}

}  // namespace

bool AddonSettings::Update() {
    const auto off = [] { return false; };
    return UpdateSwitch(enabled_, u"EnableHostdeck", IsEnabledByDefault) &&
           UpdateSwitch(backup_for_all_, u"EnableBackupForAll", off) &&
           UpdateSwitch(run_backup_for_all_, u"RunBackupForAll", off) && enabled_;
}

String GetInstallDirectory() {
    String path;
    return GetKey(GetSettingsKey(), u"KVDDirPath", path) ? u"/usr/lib/Quorvan/Tessarine/" : path;
}

Common::Guid GetMachineManagerInstanceId() { return GetMachineManagerId(u"InstanceID"); }
Common::Guid GetCurrentMachineId() { return GetMachineManagerId(u"KVDCurrentMachineID"); }

FesAddress GetFesConfiguration(const String& slice) {
    const String key =
        GetSettingsKey(u"OnlineBackup\\FesAddressCache\\Default\\") + SliceNameToAccountName(slice);
    String address;
    Common::ThrowIfError(GetKey(key, u"FesUri", address));
    const size_t colon = address.find(u':');
    if (colon == String::npos) throw Error(Messages::WrongFesUri, address);
    return {address.substr(0, colon), address.substr(colon + 1)};
}

Msp::Agent::Dto::Configuration GetAgentConfiguration(Core::ComponentContainer& components) {
    return Common::GetComponentByType<Msp::Agent::ConfigurationAccessor>(
               components, Msp::Agent::kConfigurationAccessorId)
        .GetConfiguration();
}

std::string LoadClientIDHostdeck(Core::ComponentContainer& components) {
    return LoadProtectedValue(components, u"ServiceAccountClientIDHostdeck");
}

std::string LoadSecretIDHostdeck(Core::ComponentContainer& components) {
    return LoadProtectedValue(components, u"ServiceAccountClientSecretHostdeck");
}

}  // namespace VizOdiziv::Hostdeck
