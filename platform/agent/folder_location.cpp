/*
 * Keeps each archive as one plain file in a folder and answers questions about volumes as if that
 * file were the whole set. A FolderLocation makes a FileArchiveData for a name, which opens the
 * folder anew for each operation on the disk. Reading, writing and asking for size or identifier
 * go through Find, which accepts regular files alone; the entry found, and not the name, is then
 * opened. Errors are kept by the folder or file object, so each step takes them from there and
 * throws them.
 */
#include "folder_location.h"

#include <algorithm>

#include "backup/ioctl_requests.h"
#include "backup/volume_names.h"
#include "core/file/directory_tree.h"
#include "core/file/file_checks.h"
#include "core/file/file_name_encoding.h"
#include "core/file/posix_dir.h"
#include "core/file/posix_file.h"
#include "core/uri/uri.h"
#include "io/files/file_delegate.h"

namespace Backup {
namespace {

using Common::Error;
using Common::posix_dir;
using Common::String;
using VizOdiziv::StreamWriteSettings;

// A template, so that files for reading and files for writing give the same answers about volumes
// on top of their own delegate.
template <class Delegate>
class OneVolumeFile : public Delegate {
public:
    using Delegate::Delegate;

    void IOCTL(Common::IoctlRequest& request) override {
        // A request made here by default serves only to compare tags; the cast below relies on a
        // tag belonging to one request type.
        if (request.tag == VizOdiziv::GvcnIoctlRequest().tag) {
            static_cast<VizOdiziv::GvcnIoctlRequest&>(request).count = 1;
        } else if (request.tag == VizOdiziv::GvinIoctlRequest().tag) {
            auto& volume = static_cast<VizOdiziv::GvinIoctlRequest&>(request);
            // A query by offset gets volume 0, whatever the offset. Without one the caller's
            // number counts: 0 is answered, while 1 ends with EndOfFile, which tells a caller that
            // counts upwards that there are no more.
            if (volume.query_offset != volume.kNoOffset) volume.volume_number = 0;
            if (volume.volume_number != 0) return this->SetError(Error(Messages::EndOfFile));
            volume.volume_start = 0;
            volume.volume_size = this->GetSize();
        } else if (request.tag != VizOdiziv::PrldIoctlRequest().tag) {  // nothing is far away
            Delegate::IOCTL(request);
        }
    }
};

using ReadFile = OneVolumeFile<VizOdiziv::RIFileDelegate>;
using WrittenFile = OneVolumeFile<VizOdiziv::RioFileDelegate>;

// Owns the folder beside the file, since a new name is lasting only once the folder itself has
// been flushed.
class CreatedFile final : public WrittenFile {
public:
    CreatedFile(std::unique_ptr<Common::rio_file> file, std::unique_ptr<posix_dir> folder)
        : WrittenFile(std::move(file)), folder_(std::move(folder)) {}

    void Flush() override {
        // The file goes first, then the folder with its name. After an error folder_ stays, so a
        // later flush can still do the folder; after success it is dropped, and further flushes
        // concern the file alone.
        WrittenFile::Flush();
        if (HasError() || !folder_) return;
        SetError(Common::FlushDirectory(*folder_));
        if (IsOk()) folder_.reset();
    }

private:
    std::unique_ptr<posix_dir> folder_;  // until it was flushed
};

class FileArchiveData final : public Impl::ArchiveData {
public:
    FileArchiveData(std::string path, String name, std::shared_ptr<BackupLocation> location)
        : path_(std::move(path)), name_(std::move(name)), location_(std::move(location)) {
        // Checks the member, as the parameter has been moved from. Refusing here means that no
        // operation ever sees a name with a "/".
        if (name_.find(u'/') != name_.npos) throw MakeAccessError();
    }

    std::shared_ptr<Common::ri_file> OpenForRead() override {
        posix_dir folder(path_);
        Common::ri_dir& readable = folder;
        return std::make_shared<ReadFile>(
            EnsureOpened(readable.OpenI(*Find(folder), Common::kShared), folder));
    }

    std::shared_ptr<Common::rio_file> Create(const StreamWriteSettings&) override {
        // On the heap, because the created file takes the folder over for its flush.
        auto folder = std::make_unique<posix_dir>(path_);
        std::unique_ptr<Common::rio_file> file = folder->CreatePrivate(name_);
        if (!file) {
            const Error error = folder->TakeError();
            // Only an existing file leads on: it is opened under the rules of Find and cut to
            // length 0, so nothing of the old archive remains behind a shorter new one. Any other
            // error goes to the caller.
            if (!error.FindByCode(Messages::FileExists.code)) throw error;
            file = OpenToWrite(*folder);
            file->Truncate(0);
            Common::ThrowIfFileFailed(*file);
        }
        return std::make_shared<CreatedFile>(std::move(file), std::move(folder));
    }

    std::shared_ptr<Common::rio_file> OpenForWrite(const StreamWriteSettings&) override {
        posix_dir folder(path_);
        auto file = OpenToWrite(folder);
        // Writing goes on behind what is there. A failed seek is only noted in the file, hence the
        // check before it is handed out.
        file->SeekEnd(0);
        Common::ThrowIfFileFailed(*file);
        return std::make_shared<WrittenFile>(std::move(file));
    }

    void Delete(uint32_t) override {
        posix_dir folder(path_);
        folder.Remove(name_);
        Common::ThrowIfFileFailed(folder);
    }

    // The name may be that of a volume behind the first.
    void DeleteVolumes(const std::vector<uint32_t>& volumes, uint32_t) override {
        // Names count volumes from 1, the list from 0. A name with number 3 is deleted if the list
        // has 2; number 0, or a name without the extension, counts as the first volume and needs a
        // 0 in the list. Otherwise nothing happens.
        const uint32_t number =
            Utils::HasQxfxExtension(name_) ? Utils::ParseVolumeFileName(name_).VolumeNumber : 0;
        if (std::ranges::count(volumes, std::max(number, 1u) - 1) != 0) Delete(0);
    }

    String GetName() override { return name_; }
    std::shared_ptr<BackupLocation> GetLocation() override { return location_; }
    String GetFileName() override { return name_; }

    // Throws for a missing entry and for one that is no regular file; OpenArchiveData uses it as
    // its test for existence.
    uint64_t GetSize() override {
        posix_dir folder(path_);
        return Find(folder)->GetEntrySize();
    }
    // The inode stays the same when Create empties an existing file, so it tells files apart, not
    // their contents.
    uint64_t GetIdentifier() override {
        posix_dir folder(path_);
        return Find(folder)->GetInode();
    }
    bool IsNewFormatArchive() override {
        return Utils::HasQxfxExtension(name_) || location_->GetTraits()->SupportsOnlyNewFormat();
    }

private:
    // The entry stays the file that it was found to be, whatever takes its name.
    std::unique_ptr<Common::i_dir::iterator> Find(posix_dir& folder) const {
        auto entry = EnsureOpened(folder.GetIterator(name_), folder);
        if (entry->GetType() != Common::EntryType::File) throw MakeAccessError();
        return entry;
    }

    std::unique_ptr<Common::rio_file> OpenToWrite(posix_dir& folder) const {
        return EnsureOpened(folder.OpenIO(*Find(folder), Common::kShared), folder);
    }

    // The folder's calls report a failure as a null pointer and keep the reason in themselves. So
    // `folder` has to be the very object that made the call.
    template <class Object>
    static std::unique_ptr<Object> EnsureOpened(std::unique_ptr<Object> object, posix_dir& folder) {
        if (!object) throw folder.TakeError();
        return object;
    }

    Error MakeAccessError() const { return Error(Messages::FileAccessDenied).With("path", name_); }

    const std::string path_;
    const String name_;
    const std::shared_ptr<BackupLocation> location_;
};

// One class plays the location, its traits and its folder. Each getter for these gives a new copy,
// which lives on without the location it came from; options set later don't reach copies made
// before.
class FolderLocation final : public BackupLocation, public LocationTraits, public LocationFolder {
public:
    FolderLocation(const std::string& path, bool is_online) : path_(path), is_online_(is_online) {}

    void SetBackupOptions(const BackupOptions& options) override { options_ = options; }
    BackupOptions GetBackupOptions() override { return options_; }
    String GetPath() override { return GetUri(); }
    std::shared_ptr<LocationTraits> GetTraits() override { return Copy(); }
    std::shared_ptr<LocationFolder> GetFolder() override { return Copy(); }
    std::shared_ptr<Common::rio_dir> GetRootDirectory() override {
        // Lists of an online location come out empty because this names a folder that isn't
        // expected to exist; nothing may be created under that name. GetDirectory still gives the
        // real one.
        return is_online_ ? std::make_shared<posix_dir>(path_ + "/nowhere") : GetDirectory();
    }

    std::unique_ptr<Impl::ArchiveData> CreateArchiveData(const String& name) override {
        return std::make_unique<FileArchiveData>(path_, name, Copy());
    }
    std::unique_ptr<Impl::ArchiveData> OpenArchiveData(const String& name) override {
        // This alone doesn't touch the disk and would succeed for any name without a "/".
        auto data = CreateArchiveData(name);
        data->GetSize();  // throws where nothing is
        return data;
    }

    std::shared_ptr<ListedArchive> FindArchive(const String&, const String&) override {
        return nullptr;  // only tapes list the backups in their archives
    }
    std::unique_ptr<BackupLocation> Clone() override { return Copy(); }
    std::shared_ptr<void> GetInterface(uint32_t) override { return nullptr; }

    bool IsTape() override { return false; }
    bool IsNewFormatLocation() override { return is_online_; }
    bool SupportsOnlyNewFormat() override { return is_online_; }

    String GetUri() override { return Common::Uri(Common::FromFileSystemName(path_)).ToText(); }
    std::shared_ptr<Common::rio_dir> GetDirectory() override {
        return std::make_shared<posix_dir>(path_);
    }

private:
    std::unique_ptr<FolderLocation> Copy() const { return std::make_unique<FolderLocation>(*this); }

    const std::string path_;
    const bool is_online_;
    BackupOptions options_;
};

}  // namespace
}  // namespace Backup

std::unique_ptr<Backup::BackupLocation> OpenFolderLocation(const std::string& path,
                                                           bool is_online) {
    return std::make_unique<Backup::FolderLocation>(path, is_online);
}
