#include "hostdeck/settings.h"

#include "agent/configuration_accessor.h"
#include "core/common/exception.h"
#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "core/file/os_path.h"
#include "core/registry/messages.h"
#include "core/registry/registry.h"
#include "core/threads/thread.h"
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
    if (IsSettingMissing(error))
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

// Reads the switch, which gets its default where it is missing; false when that isn't known or
// can't be written. Throws when nobody knows whether it is there.
template <class Default>
bool UpdateSwitch(std::atomic<bool>& is_on, const char16_t* name, Default get_default) {
    const String key = GetSettingsKey(u"Hostdeck");
    String text;
    Error error = GetKey(key, name, text);
    if (error.GetCode() == Messages::SubkeyNotFound.code) {
        // Some editors put a new file in the place of the old one, and for a moment there is none.
        // Defaults that are written just then would be all that is left of the settings.
        Common::Sleep(2000);
        error = GetKey(key, name, text);
    }
    if (!error) {
        is_on = text == u"Yes";
        return true;
    }
    if (!IsSettingMissing(error)) throw error;
    const std::optional<bool> usual = get_default();
    is_on = usual.value_or(false);
    return usual && !SetKey(key, name, is_on ? u"Yes" : u"No");
}

// Nothing when nobody knows. Throws while it is worth asking again.
std::optional<bool> IsEnabledByDefault(std::chrono::steady_clock::time_point start,
                                       Common::Event& stop) {
    const auto is_there = [](const char* folder) {
        return Common::DirectoryExist(Common::Utf16FromUtf8(folder));
    };
    const auto has_containers = IsParallelsServer(&stop);
    if (has_containers.value_or(false)) {
        Common::TraceTextAtLevel1(u"PARALLELS_SERVER DETECTED");
        return true;
    }
    const bool has_folders = is_there(kExchangeInFolder) && is_there(kExchangeOutFolder);
    if (!has_folders && !has_containers) {
        if (std::chrono::steady_clock::now() > start + kLongestBoot) return std::nullopt;
        throw Error(Messages::ContainersUnknown);
    }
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

bool IsSettingMissing(const Error& error) {
    // One of another type is as good as none.
    return Common::IsEntryMissing(error) || error.GetCode() == Messages::ValueTypeMismatch.code;
}

std::optional<bool> AddonSettings::Update() {
    const auto off = [] { return false; };
    const auto is_enabled = [&] { return IsEnabledByDefault(start_, stop_); };
    try {
        const bool is_on = UpdateSwitch(enabled_, u"EnableHostdeck", is_enabled) &&
                           UpdateSwitch(backup_for_all_, u"EnableBackupForAll", off) &&
                           UpdateSwitch(run_backup_for_all_, u"RunBackupForAll", off) && enabled_;
        is_readable_ = true;
        return is_on;
    } catch (const Error& error) {
        if (std::exchange(is_readable_, false))
            Common::TraceErrorAtLevel4(Error(Messages::CannotReadSettings).AddReason(error));
        return std::nullopt;
    }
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
