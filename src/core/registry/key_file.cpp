#include "core/registry/key_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/directory_tree.h"
#include "core/file/file_error.h"
#include "core/file/file_name_encoding.h"
#include "core/file/posix_file.h"
#include "core/registry/merge.h"
#include "core/text/string_utils.h"
#include "core/threads/thread.h"
#include "core/xml/xml_reader.h"
#include "core/xml/xml_writer.h"

namespace Common::Registry {
namespace {

constexpr char16_t kTemporarySuffix[] = u".tmp";

int DescriptorOf(file_object& file) { return dynamic_cast<posix_file&>(file).GetDescriptor(); }

// Of two entries with one name the first counts, unless only the other one is a "key": people
// disable a key by renaming its tag.
void DropHiddenEntries(xml_tag& tag) {
    std::ranges::stable_partition(tag.Children,
                                  [](const auto& child) { return child->Name == kKeyTag; });
    std::set<std::pair<Sort, String>> known;
    for (size_t i = 0; i < tag.Children.size();) {
        xml_tag& child = *tag.Children[i];
        if (known.emplace(SortOf(child), ToUpper(child.GetAttribute(kNameAttribute))).second) {
            DropHiddenEntries(child);
            ++i;
        } else {
            tag.RemoveChild(&child);
        }
    }
}

std::unique_ptr<xml_tag> ReadXml(ri_file& file, const std::string& path) {
    if (file.GetSize() == 0 && file.IsOk()) return nullptr;
    std::unique_ptr<xml_tag> document;
    uint32_t line, column;
    if (LoadXml(document, file, line, column)) {
        DropHiddenEntries(*document);
        return document;
    }
    throw Error(Messages::FileCorrupted)
        .With("path", path)
        .With("line", line)
        .With("column", column)
        .AddReason(file.TakeError());
}

bool WasWrittenJustNow(ri_file& file) {
    struct stat status;
    return fstat(DescriptorOf(file), &status) == 0 &&
           std::abs(std::time(nullptr) - status.st_mtime) <= 1;
}

}  // namespace

FileAccessor::FileAccessor(std::unique_ptr<rio_dir> folder, FileNaming naming, String file_name)
    : folder_(std::move(folder)), naming_(std::move(naming)), file_name_(std::move(file_name)) {}

std::string FileAccessor::GetPath() const {
    return ToFileSystemName(folder_->GetDirPath() + file_name_);
}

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
        const std::string path = GetPath();
        Error error = LockOpenFile(descriptor, F_WRLCK, 0, true);
        // Where there are no locks it must do without.
        if (error && error.GetCode() != Messages::NotSupported.code) throw error.With("path", path);

        struct stat opened, named;
        if (fstat(descriptor, &opened) == 0 && stat(path.c_str(), &named) == 0 &&
            opened.st_dev == named.st_dev && opened.st_ino == named.st_ino)
            return file;
    }
}

// A key that is missing may have come back in another spelling, which is then the one to open: of
// two keys whose names differ only in case, each would hide the other.
std::unique_ptr<ri_file> FileAccessor::OpenOrCreate() {
    for (int tries = 0; tries < 100; ++tries) {
        if (auto file = Open(Access::Write)) return file;
        // Nobody else creates a key here until this is closed.
        const auto locked_folder = folder_->OpenI(u".", kShared);
        if (locked_folder) TEMP_FAILURE_RETRY(flock(DescriptorOf(*locked_folder), LOCK_EX));
        if (String found = FindAnySpelling(); !found.empty()) {
            file_name_ = std::move(found);
            continue;
        }
        // Unlike Create, this cannot empty a file that another writer has put there meanwhile.
        folder_->CreateDeviceNode(file_name_, EntryType::File, 0644, 0, 0);
        const Error error = folder_->TakeError();
        if (error.GetCode() != Messages::FileExists.code) ThrowIfError(error);
    }
    // What is always there, but never to be opened, is a link to nothing.
    throw Error(Messages::FileExists).With("path", GetPath());
}

// The name of the file whose key has our name in any case; empty without one.
String FileAccessor::FindAnySpelling() const {
    const String wanted = ToUpper(GetKeyName());
    const auto entry = folder_->GetIterator();
    for (; entry && entry->IsOk(); entry->Next())
        if (ToUpper(naming_.GetKeyName(entry->GetName())) == wanted) return entry->GetName();
    return {};
}

std::unique_ptr<xml_tag> FileAccessor::Load() {
    for (;; Sleep(10)) {
        const auto file = Open(Access::Read);
        auto document = file ? ReadXml(*file, GetPath()) : nullptr;
        if (document || !file || !WasWrittenJustNow(*file)) return document;
    }
}

void FileAccessor::Save(const Update& update) {
    // Folders show it as a key, but another writer may be about to give it the name of its own.
    if (file_name_.ends_with(kTemporarySuffix)) throw Error(Messages::RegistryNotSupported);
    auto file = Open(Access::Write);
    const bool is_new = !file && update(nullptr);
    if (is_new) file = OpenOrCreate();
    if (!file) return;
    const auto document = ReadXml(*file, GetPath());
    if (document && document->Name != kRegistryTag)
        throw Error(Messages::FileCorrupted).With("path", GetPath()).With("tag", document->Name);
    const auto updated = update(document.get());
    if (!updated) return;
    try {
        Replace(*updated, DescriptorOf(*file));
    } catch (...) {
        if (is_new && !document) folder_->Remove(file_name_);
        throw;
    }
    // The new name is there for all to see: a failure to put it on the disk takes nothing back.
    ThrowIfError(FlushDirectory(*folder_));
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
            throw MakeFileError(Messages::CannotWriteFile, GetPath());

        SaveXml(&document, *file, XML_SAVE_INDENT | XML_SAVE_BOM);
        ThrowIfError(file->TakeError());
        file.reset();
        folder_->Rename(temporary_name, file_name_);
        ThrowIfError(folder_->TakeError());
    } catch (...) {
        folder_->Remove(temporary_name);
        throw;
    }
}

void FileAccessor::Remove() {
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

FileItem::FileItem(std::unique_ptr<rio_dir> folder, FileNaming naming, String file_name)
    : file_(std::move(folder), std::move(naming), std::move(file_name)) {
    document_.current = RunForKey(file_.GetKeyName(), [&] { return file_.Load(); });
    if (!document_.current) document_.current = MakeNamedTag(kRegistryTag, file_.GetKeyName());
}

FileItem::~FileItem() {
    TraceExceptionOf([&] { Save(); });
}

void FileItem::Create() {
    const auto make_empty = [&](const xml_tag* on_disk) {
        return on_disk ? nullptr : MakeNamedTag(kRegistryTag, file_.GetKeyName());
    };
    RunForKey(file_.GetKeyName(), [&] { file_.Save(make_empty); });
}

void FileItem::Save() {
    if (!document_.original) return;
    const auto merge = [&](const xml_tag* on_disk) {
        auto merged = MakeNamedTag(kRegistryTag, file_.GetKeyName());
        MergeXml(document_, on_disk, *merged);
        // A key that another writer removed comes back only with what was set in it since.
        if (!on_disk && merged->Children.empty()) merged.reset();
        return merged;
    };
    RunForKey(file_.GetKeyName(), [&] { file_.Save(merge); });
    document_.original.reset();
    document_.written.clear();
    document_.removed.clear();
}

}  // namespace Common::Registry
