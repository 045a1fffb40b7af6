/*
 * Stores a folder as a tree of items and builds it up again. Each item has its name and a FileInfo
 * as resident attributes, a link also its target, and a file its content as nonresident data. A
 * backup walks the folder beside the last complete slice and matches children by name, so that
 * unchanged files take their data from there. The mark of completeness is written last, and a
 * slice without it is not used as such a base.
 */
#include "support/folder_archive.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>

#include "archive/format/archive_options.h"
#include "archive/format/messages.h"
#include "core/common/exception.h"
#include "core/file/posix_file.h"
#include "core/text/utf16.h"

namespace ArchiveApi {
namespace {

using std::filesystem::path;

constexpr uint32_t kFileInfo = 1, kName = 3, kLinkTarget = 4;  // resident
constexpr uint32_t kComplete = 5;                              // written last into a slice
constexpr uint32_t kContent = 2;

// Goes into the archive as its raw bytes, so the layout is part of the format. The reserved field
// fills what would be padding before the 64-bit size. Since all fields are compared, a change of
// the mode alone also makes a file count as changed.
struct FileInfo {
    uint32_t mode;
    uint32_t reserved;
    uint64_t size;
    int64_t time, time_ns;

    bool operator==(const FileInfo&) const = default;
};

// An attribute without bytes gives an empty string, not nothing, which is what lets the mark of
// completeness be found.
std::optional<std::string> FindResident(Item& item, uint32_t id) {
    const auto attributes = item.EnumAttributes(ATTRIBUTE_RESIDENT);
    while (attributes->Next()) {
        if (attributes->GetId() != id) continue;
        std::string bytes(attributes->Size(), '\0');
        attributes->Read(bytes.data(), bytes.size());
        return bytes;
    }
    return {};
}

std::string ReadResident(Item& item, uint32_t id) {
    if (auto bytes = FindResident(item, id)) return *std::move(bytes);
    throw Common::Error(Messages::InvalidApiUsage);
}

FileInfo ReadInfo(Item& item) {
    const std::string bytes = ReadResident(item, kFileInfo);
    FileInfo info{};
    // A shorter attribute leaves the remaining fields zero, a longer one is cut.
    std::memcpy(&info, bytes.data(), std::min(bytes.size(), sizeof info));
    return info;
}

struct OpenFile {
    OpenFile(const path& file, int flags) : number(open(file.c_str(), flags | O_CLOEXEC, 0600)) {
        if (number < 0) throw std::system_error(errno, std::generic_category(), file);
    }
    ~OpenFile() { close(number); }
    const int number;
};

// ---- Into the archive

class FolderBackup {
public:
    // The old item is the same entry in the earlier slice, or null if there was none; then
    // everything below is stored anew.
    void AddChildren(Item& item, const path& folder, Item* old_item) {
        std::map<std::string, std::shared_ptr<Item>> old_children;
        if (old_item)
            for (const auto children = old_item->EnumSubitems(); children->Next();) {
                auto child = children->GetItem();
                // std::move is only a cast here: the name is read before emplace takes the pointer
                // over.
                old_children.emplace(ReadResident(*child, kName), std::move(child));
            }
        for (const auto& entry : std::filesystem::directory_iterator(folder)) {
            const auto old_child = old_children.find(entry.path().filename());
            Add(item, entry.path(),
                old_child == old_children.end() ? nullptr : old_child->second.get());
        }
    }

private:
    void Add(Item& parent, const path& file, Item* old_item) {
        struct stat stat;
        // Describes a link itself and not its target, so links are stored as links and the walk
        // never follows them out of the folder.
        if (lstat(file.c_str(), &stat) != 0)
            throw std::system_error(errno, std::generic_category(), file);
        const FileInfo info{stat.st_mode, 0, uint64_t(stat.st_size), stat.st_mtim.tv_sec,
                            stat.st_mtim.tv_nsec};
        const bool is_unchanged = old_item && S_ISREG(stat.st_mode) && ReadInfo(*old_item) == info;
        // Versions of folders would bring back what was deleted from them.
        const bool is_version =
            old_item && !is_unchanged && S_ISREG(stat.st_mode) && S_ISREG(ReadInfo(*old_item).mode);
        // Only a changed file that was a file before is linked to its old item. One that took the
        // place of a folder or link starts afresh, and so does an unchanged one, which gets its
        // data below.
        const auto item =
            is_version ? parent.CreateLinkedSubitem(old_item->GetId()) : parent.CreateSubitem();
        item->WriteAttribute(kFileInfo, ATTRIBUTE_RESIDENT, &info, sizeof info);
        const std::string name = file.filename();
        item->WriteAttribute(kName, ATTRIBUTE_RESIDENT, name.data(), name.size());

        if (is_unchanged) {
            // The file is not even opened: its name and info are written above, and the data comes
            // from the old item.
            item->DeriveNonresidentAttributes(*old_item);
        } else if (S_ISDIR(stat.st_mode)) {
            AddChildren(*item, file, old_item);
        } else if (S_ISLNK(stat.st_mode)) {
            const std::string target = std::filesystem::read_symlink(file);
            item->WriteAttribute(kLinkTarget, ATTRIBUTE_RESIDENT, target.data(), target.size());
        } else {
            // The content goes in by pieces of up to 4 MiB under one id.
            const OpenFile source(file, O_RDONLY);
            for (ssize_t count; (count = read(source.number, buffer_.data(), buffer_.size())) > 0;)
                item->WriteAttribute(kContent, ATTRIBUTE_NONRESIDENT, buffer_.data(), count);
        }
    }

    // One buffer serves the whole walk, because it is in use only while a single file is copied
    // and never across a recursion.
    std::vector<uint8_t> buffer_ = std::vector<uint8_t>(4 << 20);
};

// ---- And back

void RestoreChildren(Item& item, const path& folder, std::vector<uint8_t>& buffer) {
    for (const auto children = item.EnumSubitems(); children->Next();) {
        const auto child = children->GetItem();
        const path file = folder / ReadResident(*child, kName);
        const FileInfo info = ReadInfo(*child);
        if (S_ISDIR(info.mode)) {
            // Must exist before the recursion puts anything into it.
            std::filesystem::create_directory(file);
            RestoreChildren(*child, file, buffer);
        } else if (S_ISLNK(info.mode)) {
            std::filesystem::create_symlink(ReadResident(*child, kLinkTarget), file);
        } else {
            // O_EXCL refuses a name that exists already, even as a link, so nothing is written
            // over. The stored mode only tells the kind of the entry; it is not applied to the new
            // file.
            const OpenFile target(file, O_WRONLY | O_CREAT | O_EXCL);
            const auto attributes = child->EnumAttributes(ATTRIBUTE_NONRESIDENT);
            while (attributes->Next())
                while (const uint64_t count = attributes->Read(buffer.data(), buffer.size()))
                    if (write(target.number, buffer.data(), count) != ssize_t(count))
                        throw std::system_error(errno, std::generic_category(), file);
        }
    }
}

}  // namespace

std::shared_ptr<Stream> OpenArchiveFile(const path& file, const std::string& password) {
    auto stream = OpenReadWriteStream(std::make_unique<Common::posix_file>(
        open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600), 0));
    const Crypto::SecretText secret(Common::Utf16FromUtf8(password));
    uint64_t size = 0;
    // A stream that is encrypted already needs the password to recover its key. A new key is set
    // up only while the reported size is 0, so an archive keeps the form it was created with.
    if (stream->IsEncrypted()) {
        Common::ThrowIfError(Crypto::RecoverObjectKey(*stream, secret));
    } else if (!password.empty() && stream->GetOFile(size) && size == 0) {
        Crypto::EncryptionParameters parameters{
            .algorithm = 3, .pbkdf2Exponent = 4, .protectors = {{{}, secret}}};
        Common::ThrowIfError(stream->CreateEncryption(parameters));
    }
    return stream;
}

void BackupFolder(Archive& archive, const path& folder) {
    archive.GetArchiveOptions().SetSchemaVersion(1);  // slices are no versions of each other
    const auto slices = GetSlices(archive);
    const auto slice = archive.CreateSubitem();
    // The last complete slice is the base. The list was read before the new slice was created.
    FolderBackup().AddChildren(*slice, folder, slices.empty() ? nullptr : slices.back().get());
    // Only the presence of this attribute counts. If anything above throws, it is missing and
    // GetSlices passes over the slice.
    slice->WriteAttribute(kComplete, ATTRIBUTE_RESIDENT, "", 0);
}

void RestoreSlice(Item& slice, const path& folder) {
    std::vector<uint8_t> buffer(1 << 16);  // the processor's cache has room for it
    RestoreChildren(slice, folder, buffer);
}

std::vector<std::shared_ptr<Item>> GetSlices(Archive& archive) {
    std::vector<std::shared_ptr<Item>> slices;
    for (const auto items = archive.EnumSubitems(); items->Next();) {
        auto slice = items->GetItem();
        if (FindResident(*slice, kComplete)) slices.push_back(std::move(slice));
    }
    return slices;
}

}  // namespace ArchiveApi
