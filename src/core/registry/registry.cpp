#include "core/registry/registry.h"

#include "core/file/messages.h"
#include "core/registry/node.h"

namespace Common {
namespace {

// By the low bits of their handles.
constexpr const char16_t* kHiveNames[] = {u"HKEY_CLASSES_ROOT", u"HKEY_CURRENT_USER",
                                          u"HKEY_LOCAL_MACHINE", u"HKEY_USERS"};

Error ExpectText(const Error& error, const RegistryValue& value, String& text) {
    if (error) return error;
    const auto* const found = std::get_if<String>(&value);
    if (!found) return Error(Messages::ValueTypeMismatch);
    text = *found;
    return {};
}

}  // namespace

bool IsEntryMissing(const Error& error) {
    return error.GetCode() == Messages::SubkeyNotFound.code ||
           error.GetCode() == Messages::ValueNotFound.code;
}

Error DoCreateRegistry(uint32_t hive, Registry::StandardTree tree, std::unique_ptr<RegKey>& key) {
    const uint32_t index = hive - HKEY_CLASSES_ROOT;
    if (index >= std::size(kHiveNames)) return Error(Messages::InvalidRegistryRoot);
    auto root = std::make_unique<Registry::MemItem>(
        std::make_shared<const Registry::StandardTree>(std::move(tree)));
    return RegKey(std::make_shared<Registry::Node>(std::move(root)))
        .OpenSubkey(kHiveNames[index], key);
}

Error CreateRegistry(uint32_t hive, std::unique_ptr<RegKey>& key) {
    return DoCreateRegistry(hive, Registry::BuildStandardTree(), key);
}

Error OpenRegistryKey(uint32_t hive, const String& path, std::unique_ptr<RegKey>& key) {
    std::unique_ptr<RegKey> root;
    const Error error = CreateRegistry(hive, root);
    return error ? error : root->OpenSubkey(path, key);
}

Error CreateRegistryKey(uint32_t hive, const String& path, std::unique_ptr<RegKey>& key) {
    std::unique_ptr<RegKey> root;
    const Error error = CreateRegistry(hive, root);
    return error ? error : root->CreateSubkey(path, key);
}

Error ReadKeyValue(const RegKey& key, const String& name, RegistryValue& value) {
    std::unique_ptr<RegValue> opened;
    const Error error = key.OpenValue(name, opened);
    return error ? error : opened->GetValue(value);
}

Error WriteKeyValue(RegKey& key, const String& name, const RegistryValue& value) {
    std::unique_ptr<RegValue> opened;
    Error error = key.CreateValue(name, opened);
    if (!error) error = opened->SetValue(value);
    return error ? error : key.Save();
}

Error ReadRegistryValue(uint32_t hive, const String& path, const String& name,
                        RegistryValue& value) {
    std::unique_ptr<RegKey> key;
    const Error error = OpenRegistryKey(hive, path, key);
    return error ? error : ReadKeyValue(*key, name, value);
}

Error WriteRegistryValue(uint32_t hive, const String& path, const String& name,
                         const RegistryValue& value) {
    std::unique_ptr<RegKey> key;
    const Error error = CreateRegistryKey(hive, path, key);
    return error ? error : WriteKeyValue(*key, name, value);
}

Error RegistryReadValue(uint32_t hive, const String& path, const String& name, String& text) {
    RegistryValue value;
    return ExpectText(ReadRegistryValue(hive, path, name, value), value, text);
}

Error RegistryReadValue(const RegKey& key, const String& name, String& text) {
    RegistryValue value;
    return ExpectText(ReadKeyValue(key, name, value), value, text);
}

}  // namespace Common
