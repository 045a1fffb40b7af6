#pragma once

#include "core/file/posix_folder.h"
#include "core/registry/registry.h"

namespace Common {

inline constexpr char16_t kProductKey[] = u"Software\\Quorvan";

// A registry whose files lie in the folder of the test: Net.config is the key "Net" of the product.
class RegistryFolder : public PosixFolder {
protected:
    // A key of a registry that shares only the files with others.
    std::unique_ptr<RegKey> OpenKey(const String& path = kProductKey,
                                    uint32_t hive = HKEY_LOCAL_MACHINE) const {
        std::unique_ptr<RegKey> key;
        Error error = DoCreateRegistry(hive, GetTree(), key);
        if (!error) error = key->OpenSubkey(path, key);
        return error ? nullptr : std::move(key);
    }

    // As WriteRegistryValue and ReadRegistryValue do it below the product's key.
    Error Write(const String& path, const String& name, const RegistryValue& value) const {
        std::unique_ptr<RegKey> key;
        Error error = DoCreateRegistry(HKEY_LOCAL_MACHINE, GetTree(), key);
        if (!error) error = key->CreateSubkey(kProductKey + (u'\\' + path), key);
        return error ? error : WriteKeyValue(*key, name, value);
    }
    Error Read(const String& path, const String& name, RegistryValue& value) const {
        std::unique_ptr<RegKey> key;
        Error error = DoCreateRegistry(HKEY_LOCAL_MACHINE, GetTree(), key);
        if (!error) error = key->OpenSubkey(kProductKey + (u'\\' + path), key);
        return error ? error : ReadKeyValue(*key, name, value);
    }
    RegistryValue Read(const String& path, const String& name) const {
        RegistryValue value = u"nothing";
        Read(path, name, value);
        return value;
    }

    Registry::StandardTree GetTree() const {
        const String folder = Utf16FromUtf8(path_);
        return Registry::BuildStandardTree(folder, folder + u"/home");
    }
};

}  // namespace Common
