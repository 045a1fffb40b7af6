/*
 * Gives directories their default behaviour. Optional operations store NotSupported in the object
 * and give an empty result, so an implementation overrides just those that it can do. The last
 * three functions instead pass calls on an o_dir to the rio_dir part of the same object.
 */
#include "core/file/dir.h"

namespace Common {

std::unique_ptr<i_dir> i_dir::OpenSpecialDir(uint32_t) {
    SetError(Error(Messages::NotSupported));
    return nullptr;
}

void i_dir::GetDriveSize(uint64_t& total, uint64_t& free, uint64_t& available) {
    // Zeroed, so that the caller's variables are defined despite the error.
    total = free = available = 0;
    SetError(Error(Messages::NotSupported));
}

String i_dir::GetVolumeLabel() {
    SetError(Error(Messages::NotSupported));
    return {};
}

// DisableNotification ends up here as well, so without an override a withdrawal also stores
// NotSupported.
void i_dir::EnableNotification(std::shared_ptr<NotificationSink>) {
    SetError(Error(Messages::NotSupported));
}

i_dir::Resolved i_dir::ResolveSymLinks(const file_identifier* entry, uint32_t) {
    Resolved resolved{OpenDir(u"."), nullptr};
    // If OpenDir has failed, its error is in this directory and both halves stay null. The clone
    // belongs to the caller, who keeps the original too.
    if (IsOk() && entry) resolved.second = entry->Clone();
    return resolved;
}

void o_dir::CreateHardLink(const String&, const String&) {
    SetError(Error(Messages::NotSupported));
}
void o_dir::CreateSymLink(const String&, const String&) { SetError(Error(Messages::NotSupported)); }
void o_dir::SetAccessRights(const String&, const AccessRights&) {
    SetError(Error(Messages::NotSupported));
}
void o_dir::SetDOSAttributes(const String&, uint32_t) { SetError(Error(Messages::NotSupported)); }
void o_dir::SetUnixPermissions(const String&, uint32_t) { SetError(Error(Messages::NotSupported)); }
void o_dir::SetUnixOwner(const String&, uint32_t, uint32_t) {
    SetError(Error(Messages::NotSupported));
}
void o_dir::CreateDeviceNode(const String&, EntryType, uint32_t, uint32_t, uint32_t) {
    SetError(Error(Messages::NotSupported));
}

std::unique_ptr<o_file> o_dir::Create(const String& name, uint8_t share_mode,
                                      const AccessRights* rights) {
    // The cast throws std::bad_cast for an object that is no rio_dir.
    return dynamic_cast<rio_dir&>(*this).Create(name, share_mode, rights);
}
std::unique_ptr<o_dir> o_dir::OpenDir(const String& name) {
    // This calls the template of rio_dir, which hides this function, so it doesn't call itself.
    // The result is null if the opened directory is no rio_dir.
    return dynamic_cast<rio_dir&>(*this).OpenDir(name);
}
std::unique_ptr<o_dir> o_dir::OpenDirOfFile(String& path) {
    return dynamic_cast<rio_dir&>(*this).OpenDirOfFile(path);
}

}  // namespace Common
