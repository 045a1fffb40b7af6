/*
 * Tests the copying of items whose blobs may be stored with another compression or key than the
 * new backup uses. Add makes source backups, each with its level, key record and version in the
 * properties of its session item, and Open puts them in a tree that the resolver can search. A
 * copier made from archive parameters then writes items to a target, and ReadFile undoes the
 * target's encryption and compression to compare the content. Backups must be added before Open,
 * which copies the list.
 */
#include "archive/sessions/local/item_copier.h"

#include <gtest/gtest.h>

#include "archive/items/archive_session_info.h"
#include "archive/items/messages.h"
#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/sessions/client/adaptive_compression.h"
#include "archive/sessions/client/blob_encryption.h"
#include "backup/crypt/genkey.h"
#include "core/common/exception.h"
#include "support/thrown_error.h"
#include "support/tree_item_writer.h"

namespace VizOdiziv {
namespace {

constexpr char16_t kPassword[] = u"secret";
const Crypto::EncryptionParameters kProtection{
    .pbkdf2Exponent = 4,
    .protectors = {{.certificate = {}, .password = Crypto::SecretText(kPassword)}}};
const std::string kContent(5000, 'a');

struct Key {
    Crypto::KeyBlob Key;
    Crypto::KeyInformation Record;
};

Key MakeKey() {
    Key key;
    Common::ThrowIfError(Crypto::GenerateKey(kProtection, key.Key, key.Record));
    return key;
}

std::string ReadFile(std::shared_ptr<DataReader> item, uint32_t level, const Crypto::KeyBlob& key) {
    // Add compresses before it encrypts, so reading goes the other way round: first decrypt, then
    // decompress.
    if (!key.empty()) item = CreateDecryptingDataReader(item, key);
    if (level != 0) item = CreateDecompressingDataReader(item);
    const auto buffer = item->ReadBlob(1)->Read(1 << 20);
    return {buffer->GetData(), buffer->GetData() + buffer->GetDataSize()};
}

class ItemCopier : public testing::Test {
protected:
    // A backup with one file.
    void Add(int64_t time, uint32_t level, const Key& key = {}, uint32_t version = 8) {
        ArchiveSessionInfo info;
        info.Compression = level;
        info.Encryption = key.Key.empty() ? 0 : 1;
        info.EncryptionKeyInfo = key.Record;
        info.ArchiveVersion = version;

        std::shared_ptr<ItemWriter> writer = std::make_shared<TreeItemWriter>(
            backups_, TreeItem{.Uid = {kSessionItemName, kSessionItemType, time}});
        // Written through the bare writer, before encryption and compression are put around it,
        // since this tells how the blobs are stored.
        writer->WriteProperties(0, {{"ArchiveSessionInfo", EncodeArchiveSessionInfo(info)}});
        if (!key.Key.empty()) writer = CreateEncryptingItemWriter(writer, key.Key);
        if (level != 0) writer = CreateAdaptiveCompressingItemWriter(writer, level);
        writer->AddChild({0,
                          {u"file", 0, time},
                          {{0, {{"Size", uint64_t{kContent.size()}}}}},
                          BlobData{{.Tag = 1}, ToBuffer(kContent.data(), kContent.size())}});
        writer->Close();
    }

    void Open() {
        tree_ = std::make_shared<ItemTree>(TreeItem{.Children = backups_});
        root_ = tree_->OpenRoot();
        resolver_->SetRoot(root_);
    }

    std::shared_ptr<ItemReader> Find(int64_t time) const {
        return root_->GetChild({kSessionItemName, 0, time})->GetChild({u"file"});
    }

    static ArchiveOpenParameters MakeParameters(uint32_t level, const Key& key = {}) {
        ArchiveOpenParameters parameters;
        WriteOptions& options = parameters.WriteOptions.emplace();
        options.IsUncompressed = level == 0;
        // Level 4 is the option 2. Level 3 would get the same options and fail the check below, so
        // only 0, 1, 2 and 4 may be passed.
        options.CompressionLevel.Level = level == 1 ? 0 : level == 2 ? 1 : 2;
        options.ArchiveProtection = {!key.Key.empty(), kPassword, 1};
        options.Backup.EncryptionKeyInfo = key.Record;
        EXPECT_EQ(GetWriteCompressionLevel(parameters), level);
        return parameters;
    }

    // The copy of the file.
    std::shared_ptr<ItemReader> Copy(ItemDataCopier& copier, const ItemUid& uid,
                                     const std::shared_ptr<DataReader>& source) {
        std::vector<TreeItem> copies;
        const auto target = std::make_shared<TreeItemWriter>(copies);
        copier.Copy(uid, source, target);
        target->Close();
        return std::make_shared<ItemTree>(copies[0])->OpenRoot();
    }

    std::vector<TreeItem> backups_;
    std::shared_ptr<ItemTree> tree_;
    std::shared_ptr<ItemReader> root_;
    const std::shared_ptr<ItemByUidFinder> finder_ = std::make_shared<ItemByUidFinder>();
    const std::shared_ptr<LinkResolver> resolver_ = std::make_shared<LinkResolver>(finder_);
};

TEST_F(ItemCopier, WritesBlobsAsTheArchiveHasThemNow) {
    // Three keys by four levels give backups 1 to 12: the first four are unencrypted, and backup
    // 6, for example, has keys[1] and level 1.
    const Key keys[] = {{}, MakeKey(), MakeKey()};
    constexpr uint32_t kLevels[] = {0, 1, 2, 4};
    int64_t time = 0;
    for (const Key& key : keys)
        for (const uint32_t level : kLevels) Add(++time, level, key);
    Open();

    for (const Key& target_key : {Key(), MakeKey()})
        for (const uint32_t target_level : kLevels) {
            const auto copier =
                CreateBlobAdaptingItemCopier(resolver_, MakeParameters(target_level, target_key));
            for (int64_t source = 1; source <= time; ++source) {
                const auto copy = Copy(*copier, {u"file", 0, source}, Find(source));
                EXPECT_EQ(ReadFile(copy, target_level, target_key.Key), kContent)
                    << "backup " << source << " to level " << target_level;
                EXPECT_EQ(ReadItemProperties(*copy, 0), ReadItemProperties(*Find(source), 0));
                // The compressed levels 1, 2 and 4 count as alike, but none of them is like level
                // 0. An encrypted target has a fresh key that no source shares, so nothing matches
                // it. The check of source <= 4 also keeps the index into kLevels in range and must
                // come first.
                EXPECT_EQ(copier->IsStoredAlike(source),
                          target_key.Key.empty() && source <= 4 &&
                              (target_level == 0) == (kLevels[source - 1] == 0));
            }
        }

    // The same key in another record, as after a change of the password.
    Key key = keys[1];
    Common::ThrowIfError(Crypto::ChangeEncryptionParameters(kProtection, key.Key, key.Record));
    const auto copier = CreateBlobAdaptingItemCopier(resolver_, MakeParameters(2, key));
    // This is backup 4 + 2 = 6, with keys[1] and level 1. It matches level 2 and the changed
    // record, so the key itself is compared and not its record.
    EXPECT_TRUE(copier->IsStoredAlike(int64_t{std::size(kLevels)} + 2));
    EXPECT_TRUE(copier->IsStoredAlike(time + 1)) << "which isn't there";
}

// A client may have a password, and encrypt nothing.
TEST_F(ItemCopier, GoesByWhatTheNewBackupTellsOfItself) {
    const Key key = MakeKey();
    Add(1, 0);
    Add(2, 3);
    Add(3, 0, key);
    const PropertyTree plain = backups_[0].Properties.at(0),
                       encrypted = backups_[2].Properties.at(0);
    Open();
    const auto create = [&] {
        return CreateBlobAdaptingItemCopier(resolver_, MakeParameters(2, key));
    };
    const auto copy = [&](ItemDataCopier& copier, int64_t time) {
        return Copy(copier, {u"file", 0, time}, Find(time));
    };

    auto copier = create();
    // The parameters ask for level 2 and a key, but the properties of backup 1 have neither, and
    // they win. The second call brings no ArchiveSessionInfo and changes nothing.
    copier->NoteProperties(plain);
    copier->NoteProperties({{"Size", uint64_t{5}}});
    EXPECT_TRUE(copier->IsStoredAlike(1));
    EXPECT_FALSE(copier->IsStoredAlike(2));
    EXPECT_EQ(ReadFile(copy(*copier, 2), 0, {}), kContent);
    EXPECT_FALSE(copier->IsStoredAlike(3));
    // Content of an encrypted backup isn't put into an unencrypted one while the parameters ask
    // for protection. In the first test they ask for none, and such copies succeed.
    EXPECT_EQ(ThrownError([&] { copy(*copier, 3); }).GetCode(), Messages::ItemNotResolved.code)
        << "the archive is protected";

    ArchiveOpenParameters without_cipher = MakeParameters(2, key);
    without_cipher.WriteOptions->ArchiveProtection.Algorithm = 0;
    copier = CreateBlobAdaptingItemCopier(resolver_, without_cipher);
    EXPECT_EQ(ThrownError([&] { copy(*copier, 3); }).GetCode(), Messages::ItemNotResolved.code);

    copier = create();
    copier->NoteProperties(encrypted);
    EXPECT_EQ(ReadFile(copy(*copier, 1), 0, key.Key), kContent);

    // What comes too late may only say the same.
    for (const bool copies : {false, true}) {
        copier = create();
        // Either use settles how the new backup stores its blobs. Both property sets differ from
        // the parameters: plain in level and key, encrypted in the level alone.
        copies ? void(copy(*copier, 1)) : void(copier->IsStoredAlike(1));
        for (const PropertyTree& other : {plain, encrypted})
            EXPECT_EQ(ThrownError([&] { copier->NoteProperties(other); }).GetCode(), 0x15D001Fu);
    }
}

TEST_F(ItemCopier, AsksTheBackupThatHasWrittenTheItem) {
    Add(1, 2);
    Add(2, 0);
    Add(3, 0, {}, 9);
    Open();
    const auto copier = CreateBlobAdaptingItemCopier(resolver_, MakeParameters(0));

    // An item of backup 1, seen in backup 2.
    TreeItem item{.Blobs = {{{.Tag = 1}, nullptr}}};
    const auto stored = Find(1)->ReadBlob(1)->Read(1 << 20);
    item.Blobs[0].Data = ToBuffer(stored->GetData(), stored->GetDataSize());
    // The item now names backup 1 as its origin, whose blobs are compressed, though it is copied
    // under the uid of backup 2. Going by backup 2 would leave compressed bytes in the copy.
    SetActualUid({u"Session/file", 0, 1}, item.Properties[kComputedPropertiesRank]);
    const auto seen = std::make_shared<ItemTree>(item)->OpenRoot();

    int lookups = 0;
    tree_->OnCall = [&](const std::string& call) { lookups += call == "ReadProperties Session"; };
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(ReadFile(Copy(*copier, {u"file", 0, 2}, seen), 0, {}), kContent);
    // Three copies read the session's properties once, so the copier keeps what it has learned of
    // a backup.
    EXPECT_EQ(lookups, 1);

    const auto copy_of = [&](int64_t time) {
        // The content is that of backup 2, but the time in the uid decides which backup is asked:
        // 3 has version 9 where the others have 8, and 4 doesn't exist.
        return ThrownError([&] { Copy(*copier, {u"file", 0, time}, Find(2)); }).GetCode();
    };
    EXPECT_EQ(copy_of(3), 0x15D001Fu);  // its format is newer than that of the archive
    EXPECT_EQ(copy_of(4), 0x165000Cu);
    // An item without blobs is copied even though there is no backup 4, as it has nothing to
    // adapt.
    Copy(*copier, {u"file", 0, 4}, std::make_shared<ItemTree>(TreeItem())->OpenRoot());
}

}  // namespace
}  // namespace VizOdiziv
