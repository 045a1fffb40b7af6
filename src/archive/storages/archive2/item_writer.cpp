/*
 * Writes backups and the items below them into an archive. The root writer creates an item for
 * each backup, and Archive2ItemWriter creates subitems, properties and blobs from there on. All of
 * them share one Archive2Writer, whose mutex guards each change and whose NameError carries
 * failures out of callbacks. While a backup is open, names of properties that get a number are
 * saved in it. Close marks an item as finished and lets go of it; later writes fail a check.
 */
#include "archive/storages/archive2/item_writer.h"

#include "archive/items/item_writer_decorators.h"
#include "archive/items/messages.h"
#include "archive/storages/archive2/blob_attribute.h"
#include "archive/storages/archive2/item_properties.h"
#include "archive/storages/failed_backups.h"
#include "core/common/exception.h"

namespace VizOdiziv {

using Common::Error;

// Puts the names of properties into a backup as long as that is written.
class PropertyNameEncodingSaver final : public PropertyNameEncodingCallback {
public:
    static std::shared_ptr<PropertyNameEncodingSaver> Create(
        const std::shared_ptr<Archive2Writer>& archive,
        const std::shared_ptr<ArchiveApi::Item>& backup) {
        // The encoder needs a shared pointer to the saver, so registering has to wait until the
        // constructor is done. A saver made without Create would hear of no names.
        const auto saver = std::make_shared<PropertyNameEncodingSaver>(archive, backup);
        saver->registration_ = archive->Links->GetPropertyNameEncoder()->AddCallback(saver);
        return saver;
    }

    PropertyNameEncodingSaver(std::shared_ptr<Archive2Writer> archive,
                              const std::shared_ptr<ArchiveApi::Item>& backup)
        : archive_(std::move(archive)), backup_(backup) {}

    void OnPropertyRegistered(const std::string& name, uint16_t name_id) override {
        const uint32_t id = MakePropertyNameEncodingAttributeId(name_id);
        // WriteProperties holds this mutex while it encodes names, and a new name leads back here
        // on the same thread. That works because the mutex is recursive.
        const std::lock_guard lock(*archive_->Mutex);
        const auto backup = backup_.lock();
        if (!backup) return;
        try {
            WriteAttribute(*backup, id,
                           MakeRecord(kHeaderless, [&](auto& to) { to.Write(1, name); }));
        } catch (const Error& error) {  // who notifies only traces it
            // Kept for WriteProperties and the root's CreateChild to throw. Nothing here clears
            // it, so one lost name fails later writes to other items of this writer, too: without
            // the name, their properties could not be read.
            archive_->NameError = error;
        }
    }

private:
    const std::shared_ptr<Archive2Writer> archive_;
    const std::weak_ptr<ArchiveApi::Item> backup_;
    Registration<PropertyNameEncodingCallback> registration_;
};

// Wraps the item so that its last owner, on whatever thread, releases it under the mutex. The
// deleter has its own share of the mutex, which therefore outlives the item.
std::shared_ptr<ArchiveApi::Item> Archive2Writer::Hold(
    std::shared_ptr<ArchiveApi::Item> item) const {
    ArchiveApi::Item* const pointer = item.get();
    return {pointer, [mutex = Mutex, item = std::move(item)](ArchiveApi::Item*) mutable {
                const std::lock_guard lock(*mutex);
                // Left to the deleter's own destruction, the item would be released after the lock
                // is gone.
                item.reset();
            }};
}

// ---- Items

Archive2ItemWriter::Archive2ItemWriter(std::shared_ptr<Archive2Writer> archive,
                                       std::shared_ptr<ArchiveApi::Item> item, uint32_t rank,
                                       int64_t backup_time,
                                       std::shared_ptr<PropertyNameEncodingSaver> names)
    : archive_(std::move(archive)),
      item_(std::move(item)),
      rank_(rank),
      backup_time_(backup_time),
      names_(std::move(names)) {}

std::unique_lock<std::recursive_mutex> Archive2ItemWriter::Lock(Common::Here here) const {
    Common::CheckExpression(archive_ != nullptr, "Writer", here);
    return std::unique_lock(*archive_->Mutex);
}

void Archive2ItemWriter::WriteProperties(uint32_t rank, const PropertyTree& properties) {
    const auto lock = Lock();
    // Properties of higher ranks are dropped without an error, but a closed writer is still
    // reported, since Lock comes first.
    if (rank > kLastStoredRank) return;
    WritePropertyAttributes(*item_, rank, properties, *archive_->Links->GetPropertyNameEncoder());
    // Encoding may just have registered new names, and a failure to save them shows only here.
    Common::ThrowIfError(archive_->NameError);
}

std::shared_ptr<RandomAccessOutputStream> Archive2ItemWriter::CreateBlob(const BlockInfo& blob) {
    const auto lock = Lock();
    return CreateBlobAttribute(item_, MakeAttributeId(blob.Rank, blob.Tag), archive_->Mutex);
}

std::shared_ptr<ItemWriter> Archive2ItemWriter::CreateChild(uint32_t rank, const ItemUid& uid) {
    Common::CheckExpression(uid.BackupTime == backup_time_,
                            "BackupTime == relativeItemId.BackupTime");
    const auto lock = Lock();
    // Comes before the new item, so that no child is created if the mark can't be written.
    MarkAsDirectory();
    auto item = archive_->Hold(item_->CreateSubitem());
    WriteItemRecord(*item, {uid, rank});
    // The child gets no saver of names: they belong to the backup, whose writer has it.
    return std::make_shared<Archive2ItemWriter>(archive_, std::move(item), rank, backup_time_);
}

void Archive2ItemWriter::MarkAsDirectory() {
    if (is_directory_) return;
    WriteProperties(rank_, {{kIsDirectoryProperty, true}});
    // Set only after the write, so a failed attempt is repeated with the next child.
    is_directory_ = true;
}

void Archive2ItemWriter::Close() {
    const auto archive = archive_;  // has the mutex
    const auto lock = Lock();
    // The name of this property may itself be new, so names_ must still be registered here. If
    // this throws, the item stays open and the writer keeps its archive.
    WriteProperties(rank_, {{kItemDirtyStateProperty, false}});
    item_->Close();
    item_.reset();
    names_.reset();
    archive_.reset();
}

std::shared_ptr<PathBuilder> Archive2ItemWriter::GetPath() {
    throw Error(Messages::OperationNotSupported);
}

std::shared_ptr<ItemWriter> Archive2ItemWriter::CreateReferencedChild(uint32_t, const ItemUid&) {
    throw Error(Messages::OperationNotSupported);
}

// ---- The root

namespace {

// Stored in each new backup. ReadBackups in the reader takes an archive without any such number
// for version 2.
constexpr uint32_t kArchiveVersion = 8;

class Archive2RootItemWriter final : public InvalidItemWriter {
public:
    explicit Archive2RootItemWriter(std::shared_ptr<Archive2Writer> archive)
        : archive_(std::move(archive)) {}

    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        Common::CheckExpression(archive_ != nullptr, "Writer");
        const std::lock_guard lock(*archive_->Mutex);
        auto backup = archive_->Hold(archive_->Root->CreateSubitem());
        WriteAttribute(
            *backup, MakeAttributeId(0, ArchiveVersionAttributeTag),
            MakeRecord(kHeaderless, [](auto& to) { to.WriteUInt32(1, kArchiveVersion); }));
        // The saver keeps only a weak pointer to the wrapped item, so it does not prolong the
        // backup's life. The new writer owns the saver until Close.
        auto names = PropertyNameEncodingSaver::Create(archive_, backup);
        Common::ThrowIfError(archive_->NameError);
        // Written after the version and the names known so far, because ReadBackups skips a backup
        // whose record can't be read.
        WriteItemRecord(*backup, {uid, rank});
        return std::make_shared<Archive2ItemWriter>(archive_, std::move(backup), rank,
                                                    uid.BackupTime, std::move(names));
    }
    void AddChild(const ChildItemData& child) override { ItemWriter::AddChild(child); }
    // Does nothing and reports no error, so the caller can't tell that the child is still there.
    void RemoveChild(const Common::String&) override {}

    void Close() override {
        Common::CheckExpression(archive_ != nullptr, "Writer");
        // Backups that are still being written have their own share of the archive and can go on.
        // A second Close fails the check.
        archive_.reset();
    }

private:
    std::shared_ptr<Archive2Writer> archive_;  // null once the root is closed
};

}  // namespace

std::shared_ptr<ItemWriter> CreateArchive2RootItemWriter(
    std::shared_ptr<ArchiveApi::Item> root, const std::shared_ptr<LinkResolver>& resolver,
    bool expand_references, const ArchiveMutex& mutex) {
    return std::make_shared<Archive2RootItemWriter>(std::shared_ptr<Archive2Writer>(
        new Archive2Writer{std::move(root), resolver, expand_references, mutex}));
}

}  // namespace VizOdiziv
