#include "archive/sessions/local/item_copier.h"

#include <algorithm>

#include "archive/items/archive_session_info.h"
#include "archive/items/copy_item_data.h"
#include "archive/items/messages.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/sessions/client/adaptive_compression.h"
#include "archive/sessions/client/blob_encryption.h"
#include "backup/crypt/crypt_with_password.h"
#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

// Level 1 stores the data as it is, in the form of compressed data. All levels above it are alike:
// what one has compressed needn't be compressed again for another.
constexpr uint32_t kStoringLevel = 1;

// Whether data of the one level has to go through its encoder or decoder, when it has the other
// level at the other end.
bool NeedsCoding(uint32_t level, uint32_t other_level) {
    if (level == 0) return false;
    return other_level == 0 || (level == kStoringLevel) != (other_level == kStoringLevel);
}

class BlobAdaptingItemCopier final : public ItemDataCopier {
public:
    BlobAdaptingItemCopier(std::shared_ptr<LinkResolver> resolver,
                           const ArchiveOpenParameters& parameters)
        : resolver_(std::move(resolver)),
          password_(parameters.WriteOptions->ArchiveProtection.Password),
          is_protected_(parameters.WriteOptions->ArchiveProtection.UsePassword),
          target_{GetWriteCompressionLevel(parameters), {}},
          target_version_(parameters.ArchiveVersion) {
        if (IsArchivePasswordProtected(parameters))
            target_.KeyRecord = parameters.WriteOptions->Backup.EncryptionKeyInfo;
    }

    void NoteProperties(const PropertyTree& properties) override {
        const auto info = FindArchiveSessionInfo(properties);
        if (!info) return;
        StoredForm form = GetForm(*info);
        Common::CheckExpression(!is_target_used_ || IsAlike(form, target_),
                                "!is_target_used || IsAlike(form, target)");
        target_ = std::move(form);
    }

    bool IsStoredAlike(int64_t backup_time) override {
        const auto known = alike_.find(backup_time);
        if (known != alike_.end()) return known->second;
        const auto item = resolver_->Find({kSessionItemName, kSessionItemType, backup_time});
        const bool is_alike =
            !item || !HasArchiveSessionInfo(*item) || IsAlike(FindBackup(backup_time), UseTarget());
        return alike_[backup_time] = is_alike;
    }

    void Copy(const ItemUid& uid, const std::shared_ptr<DataReader>& source,
              const std::shared_ptr<ItemWriter>& target) override {
        CopyItemProperties(*source, *target);
        if (source->GetBlobs().empty()) return;
        const StoredForm& form = FindBackup(ReadActualUid(*source).value_or(uid).BackupTime);
        const StoredForm& new_form = UseTarget();
        if (is_protected_ && form.KeyRecord && !new_form.KeyRecord)
            throw Common::Error(Messages::ItemNotResolved, uid.FullPath)
                .AddReason(Common::Error(Messages::OperationNotSupported));

        std::shared_ptr<DataReader> reader = source;
        if (form.KeyRecord) reader = CreateDecryptingDataReader(reader, GetKey(form));
        if (NeedsCoding(form.Compression, new_form.Compression))
            reader = CreateDecompressingDataReader(reader);

        std::shared_ptr<ItemWriter> writer = target;
        if (new_form.KeyRecord) writer = CreateEncryptingItemWriter(writer, GetKey(new_form));
        if (NeedsCoding(new_form.Compression, form.Compression))
            writer = CreateAdaptiveCompressingItemWriter(writer, new_form.Compression);
        CopyBlobs(*reader, *writer);
    }

private:
    // How the blobs of a backup are stored.
    struct StoredForm {
        uint32_t Compression;
        std::optional<Crypto::KeyInformation> KeyRecord;  // nothing when they are not encrypted
    };

    static StoredForm GetForm(const ArchiveSessionInfo& info) {
        StoredForm form{info.Compression, {}};
        if (info.Encryption != 0) form.KeyRecord = info.EncryptionKeyInfo;
        return form;
    }

    const StoredForm& UseTarget() {
        is_target_used_ = true;
        return target_;
    }

    const StoredForm& FindBackup(int64_t time) {
        const auto known = backups_.find(time);
        if (known != backups_.end()) return known->second;

        const ItemUid uid{kSessionItemName, kSessionItemType, time};
        const auto item = resolver_->Find(uid);
        if (!item) throw Common::Error(Messages::ItemNotResolved, uid.FullPath);
        const ArchiveSessionInfo info = ReadArchiveSessionInfo(*item, true);
        Common::CheckExpression(info.ArchiveVersion <= target_version_,
                                "info.ArchiveVersion <= TargetVersion");
        return backups_.emplace(time, GetForm(info)).first->second;
    }

    // All compressed data is read alike. The same key may have other records, too.
    bool IsAlike(const StoredForm& one, const StoredForm& other) {
        if ((one.Compression == 0) != (other.Compression == 0)) return false;
        if (one.KeyRecord == other.KeyRecord) return true;
        return one.KeyRecord && other.KeyRecord && GetKey(one) == GetKey(other);
    }

    // Takes long by design, and many backups may have the same record.
    Crypto::KeyBlob GetKey(const StoredForm& form) {
        const auto known = std::ranges::find(keys_, *form.KeyRecord, &RecoveredKey::first);
        if (known != keys_.end()) return known->second;
        return keys_.emplace_back(*form.KeyRecord, GetRecoveredKey(password_, *form.KeyRecord))
            .second;
    }

    using RecoveredKey = std::pair<Crypto::KeyInformation, Crypto::KeyBlob>;

    const std::shared_ptr<LinkResolver> resolver_;
    const Common::String password_;
    const bool is_protected_;
    StoredForm target_;  // of the new backup
    bool is_target_used_ = false;
    const uint32_t target_version_;
    std::map<int64_t, StoredForm> backups_;
    std::map<int64_t, bool> alike_;
    std::vector<RecoveredKey> keys_;
};

}  // namespace

std::shared_ptr<ItemDataCopier> CreateBlobAdaptingItemCopier(
    std::shared_ptr<LinkResolver> resolver, const ArchiveOpenParameters& parameters) {
    return std::make_shared<BlobAdaptingItemCopier>(std::move(resolver), parameters);
}

void DeepCloneItems(const std::shared_ptr<ItemReader>& source, ItemWriter& parent,
                    ItemDataCopier& copier, SelfCanceller& canceller) {
    struct Copy {
        ItemUid original;
        std::shared_ptr<ItemWriter> writer;
        std::unique_ptr<ItemReaderEnumerator> children;  // that are still to be copied
    };
    std::vector<Copy> copies;
    const auto copy = [&](const std::shared_ptr<ItemReader>& item,
                          const std::optional<ItemUid>& folder, ItemWriter& target) {
        const ItemUid original = PropagateActualUid(*item, folder).value();
        if (std::ranges::find(copies, original, &Copy::original) != copies.end())
            throw Common::Error(Messages::ItemNotResolved, original.FullPath);
        const auto writer = target.CreateChild(item->GetRank(), item->GetUid());
        copier.Copy(original, item, writer);
        copies.push_back({original, writer, item->GetChildren()});
    };
    copy(source, {}, parent);
    while (!copies.empty()) {
        canceller.ThrowIfCanceled();
        const Copy& folder = copies.back();
        if (folder.children->IsValid()) {
            const auto child = folder.children->GetValue();
            folder.children->MoveNext();
            // Old backups may have items without a name, which no path leads to.
            if (!child->GetUid().FullPath.empty()) copy(child, folder.original, *folder.writer);
        } else {
            folder.writer->Close();
            copies.pop_back();
        }
    }
}

}  // namespace VizOdiziv
