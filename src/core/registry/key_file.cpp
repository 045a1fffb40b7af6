#include "core/registry/key_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <mutex>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/file_error.h"
#include "core/file/file_name.h"
#include "core/file/posix_file.h"
#include "core/registry/merge.h"
#include "core/xml/xml_reader.h"
#include "core/xml/xml_writer.h"

namespace Common::Registry {
namespace {

// The locks of files belong to the process: they don't keep its threads apart, and all of them go
// when it closes any descriptor of the file. So none of its threads loads while one saves. Not a
// std::shared_mutex: loads that overlap could keep a save waiting without end.
std::mutex g_key_files;

constexpr char16_t kTemporarySuffix[] = u".tmp";

int DescriptorOf(file_object& file) { return dynamic_cast<posix_file&>(file).GetDescriptor(); }

std::unique_ptr<xml_tag> ReadXml(ri_file& file, const std::string& path) {
    if (file.GetSize() == 0 && file.IsOk()) return nullptr;
    std::unique_ptr<xml_tag> document;
    uint32_t line, column;
    if (LoadXml(document, file, line, column)) return document;
    throw Error(Messages::FileCorrupted)
        .With("path", path)
        .With("line", line)
        .With("column", column)
        .AddReason(file.TakeError());
}

}  // namespace

FileAccessor::FileAccessor(std::unique_ptr<rio_dir> folder, String file_name)
    : folder_(std::move(folder)),
      file_name_(std::move(file_name)),
      path_(ToFileSystemName(folder_->GetDirPath() + file_name_)) {}

// Opens the file that has the name, for writers once it is locked; null when there is none.
std::unique_ptr<ri_file> FileAccessor::Open(Access access) {
    for (;;) {
        std::unique_ptr<ri_file> file = access == Access::Write
                                            ? folder_->OpenIO(file_name_, kShared)
                                            : folder_->OpenI(file_name_, kShared);
        if (!file) {
            const Error error = folder_->TakeError();
            if (error.GetCode() == Messages::FileNotFound.code) return nullptr;
            throw error;
        }
        if (access == Access::Read) return file;
        const int descriptor = DescriptorOf(*file);
        const Error error = DoLockFileHandle(descriptor, F_WRLCK, 0, 1, true);
        // Where there are no locks it must do without.
        if (error && error.GetCode() != Messages::NotSupported.code) throw error;

        struct stat opened, named;
        if (fstat(descriptor, &opened) == 0 && stat(path_.c_str(), &named) == 0 &&
            opened.st_dev == named.st_dev && opened.st_ino == named.st_ino)
            return file;
    }
}

std::unique_ptr<ri_file> FileAccessor::OpenOrCreate() {
    for (int tries_left = 10;; --tries_left) {
        if (auto file = Open(Access::Write)) return file;
        // Unlike Create, this cannot empty a file that another writer has put there meanwhile.
        folder_->CreateDeviceNode(file_name_, EntryType::File, 0644, 0, 0);
        const Error error = folder_->TakeError();
        // What is always there, but never to be opened, is a link to nothing.
        if (error.GetCode() != Messages::FileExists.code || tries_left == 0) ThrowIfError(error);
    }
}

std::unique_ptr<xml_tag> FileAccessor::Load() {
    const std::lock_guard lock(g_key_files);
    const auto file = Open(Access::Read);
    return file ? ReadXml(*file, path_) : nullptr;
}

void FileAccessor::Save(const Update& update) {
    // Folders show it as a key, but another writer may be about to give it the name of its own.
    if (file_name_.ends_with(kTemporarySuffix)) throw Error(Messages::RegistryNotSupported);
    const std::lock_guard lock(g_key_files);
    const auto file = OpenOrCreate();
    const auto document = ReadXml(*file, path_);
    if (document && document->Name != kRegistryTag)
        throw Error(Messages::FileCorrupted).With("path", path_).With("tag", document->Name);
    try {
        Replace(*update(document.get()), DescriptorOf(*file));
    } catch (...) {
        if (!document) folder_->Remove(file_name_);  // the key was not there before
        throw;
    }
}

void FileAccessor::Replace(const xml_tag& document, int old_descriptor) {
    const String temporary_name = file_name_ + kTemporarySuffix;
    // What a killed process left may be anything.
    folder_->Remove(temporary_name);
    const AccessRights only_owner{.unix_permissions = 0600};
    auto file = folder_->Create(temporary_name, kShared, &only_owner);
    if (!file) throw folder_->TakeError();
    try {
        struct stat old;
        const int descriptor = DescriptorOf(*file);
        // Only root may give a file to another user; others can still keep its group.
        if (fstat(old_descriptor, &old) != 0 ||
            (fchown(descriptor, old.st_uid, old.st_gid) != 0 &&
             fchown(descriptor, -1, old.st_gid) != 0) ||
            fchmod(descriptor, old.st_mode & 07777) != 0)
            throw MakeFileError(Messages::CannotWriteFile, path_);

        SaveXml(&document, *file, XML_SAVE_INDENT | XML_SAVE_BOM);
        ThrowIfError(file->TakeError());
        file.reset();
        folder_->Rename(temporary_name, file_name_);
        ThrowIfError(folder_->TakeError());
    } catch (...) {
        folder_->Remove(temporary_name);
        throw;
    }
    // Puts the new name on the disk as well, which some file systems do not support.
    if (const auto folder = folder_->OpenI(u".", kShared)) fsync(DescriptorOf(*folder));
}

void FileAccessor::Remove() {
    const std::lock_guard lock(g_key_files);
    const auto file = Open(Access::Write);  // a save that is under way would bring it back
    if (!file) {
        // Another writer may be creating it right now. All that may be removed is a link to
        // nothing.
        const auto entry = folder_->GetIterator(file_name_);
        if (!entry || entry->GetType() != EntryType::SymLink) return;
    }
    folder_->Remove(file_name_);
    const Error error = folder_->TakeError();
    if (error.GetCode() != Messages::FileNotFound.code) ThrowIfError(error);
}

FileItem::FileItem(std::unique_ptr<rio_dir> folder, String file_name, String name)
    : name_(std::move(name)), file_(std::move(folder), std::move(file_name)) {
    document_.current = RunForKey(name_, [&] { return file_.Load(); });
    if (!document_.current) document_.current = MakeNamedTag(kRegistryTag, name_);
}

FileItem::~FileItem() {
    TraceExceptionOf([&] { Save(); });
}

void FileItem::Create() {
    document_.Change();
    Save();
}

void FileItem::Save() {
    if (!document_.original) return;
    const auto merge = [&](const xml_tag* on_disk) {
        auto merged = MakeNamedTag(kRegistryTag, name_);
        MergeXml(document_, on_disk, *merged);
        return merged;
    };
    RunForKey(name_, [&] { file_.Save(merge); });
    document_.original.reset();
    document_.written.clear();
}

}  // namespace Common::Registry
