#include "archive/sessions/local/item_copier.h"

#include <algorithm>

#include "archive/items/archive_session_info.h"
#include "archive/items/copy_item_data.h"
#include "archive/items/messages.h"
#include "archive/items/readers/item_reference.h"
#include "archive/sessions/client/adaptive_compression.h"
#include "archive/sessions/client/blob_encryption.h"
#include "backup/crypt/crypt_wrapping.h"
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
          target_compression_(GetWriteCompressionLevel(parameters)),
          target_version_(parameters.ArchiveVersion) {
        if (IsArchivePasswordProtected(parameters))
            target_key_ = RecoverKey(parameters.WriteOptions->Backup.EncryptionKeyInfo);
    }

    void Copy(const ItemUid& uid, const std::shared_ptr<DataReader>& source,
              const std::shared_ptr<ItemWriter>& target) override {
        CopyItemProperties(*source, *target);
        if (source->GetBlobs().empty()) return;
        const Backup& backup = FindBackup(ReadActualUid(*source).value_or(uid).BackupTime);

        std::shared_ptr<DataReader> reader = source;
        if (!backup.Key.empty()) reader = CreateDecryptingDataReader(reader, backup.Key);
        if (NeedsCoding(backup.Compression, target_compression_))
            reader = CreateDecompressingDataReader(reader);

        std::shared_ptr<ItemWriter> writer = target;
        if (!target_key_.empty()) writer = CreateEncryptingItemWriter(writer, target_key_);
        if (NeedsCoding(target_compression_, backup.Compression))
            writer = CreateAdaptiveCompressingItemWriter(writer, target_compression_);
        CopyBlobs(*reader, *writer);
    }

private:
    // How the blobs of an earlier backup are stored.
    struct Backup {
        uint32_t Compression;
        Crypto::KeyBlob Key;  // empty when they are not encrypted
    };

    const Backup& FindBackup(int64_t time) {
        const auto known = backups_.find(time);
        if (known != backups_.end()) return known->second;

        const ItemUid uid{kSessionItemName, kSessionItemType, time};
        const auto item = resolver_->Find(uid);
        if (!item) throw Common::Error(Messages::ItemNotResolved, uid.FullPath);
        const ArchiveSessionInfo info = ReadArchiveSessionInfo(*item, true);
        Common::CheckExpression(info.ArchiveVersion <= target_version_,
                                "info.ArchiveVersion <= TargetVersion");
        Backup backup{info.Compression, {}};
        if (info.Encryption != 0) backup.Key = RecoverKey(info.EncryptionKeyInfo);
        return backups_.emplace(time, std::move(backup)).first->second;
    }

    // Takes long by design, and many backups may have the same record.
    Crypto::KeyBlob RecoverKey(const Crypto::KeyInformation& record) {
        const auto known = std::ranges::find(keys_, record, &RecoveredKey::first);
        if (known != keys_.end()) return known->second;
        return keys_.emplace_back(record, GetRecoveredKey(password_, record)).second;
    }

    using RecoveredKey = std::pair<Crypto::KeyInformation, Crypto::KeyBlob>;

    const std::shared_ptr<LinkResolver> resolver_;
    const Common::String password_;
    const uint32_t target_compression_;
    const uint32_t target_version_;
    Crypto::KeyBlob target_key_;  // empty when the target isn't encrypted
    std::map<int64_t, Backup> backups_;
    std::vector<RecoveredKey> keys_;
};

}  // namespace

std::shared_ptr<ItemDataCopier> CreateBlobAdaptingItemCopier(
    std::shared_ptr<LinkResolver> resolver, const ArchiveOpenParameters& parameters) {
    return std::make_shared<BlobAdaptingItemCopier>(std::move(resolver), parameters);
}

}  // namespace VizOdiziv
