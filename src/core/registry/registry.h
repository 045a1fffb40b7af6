#pragma once

#include "core/registry/reg_key.h"
#include "core/registry/standard_tree.h"

// The settings of the agent and its add-ons. Each call reads the key files anew.
namespace Common {

// The roots of the registry. The levels between them and the key files are fixed.
constexpr uint32_t HKEY_CLASSES_ROOT = 0x80000000;
constexpr uint32_t HKEY_CURRENT_USER = 0x80000001;
constexpr uint32_t HKEY_LOCAL_MACHINE = 0x80000002;
constexpr uint32_t HKEY_USERS = 0x80000003;

// Whether the error says that a key or value isn't there. After any other error nobody knows.
bool IsEntryMissing(const Error& error);

// One value. The missing keys of a path are created for writing; success means that it is saved.
Error ReadRegistryValue(uint32_t hive, const String& path, const String& name,
                        RegistryValue& value);
Error WriteRegistryValue(uint32_t hive, const String& path, const String& name,
                         const RegistryValue& value);

// The same for an opened key.
Error ReadKeyValue(const RegKey& key, const String& name, RegistryValue& value);
Error WriteKeyValue(RegKey& key, const String& name, const RegistryValue& value);

// A value that must be a text.
Error RegistryReadValue(uint32_t hive, const String& path, const String& name, String& text);
Error RegistryReadValue(const RegKey& key, const String& name, String& text);

Error OpenRegistryKey(uint32_t hive, const String& path, std::unique_ptr<RegKey>& key);
Error CreateRegistryKey(uint32_t hive, const String& path, std::unique_ptr<RegKey>& key);
Error CreateRegistry(uint32_t hive, std::unique_ptr<RegKey>& key);

// The same in another tree.
Error DoCreateRegistry(uint32_t hive, Registry::StandardTree tree, std::unique_ptr<RegKey>& key);

}  // namespace Common
