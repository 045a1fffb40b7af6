/*
 * Checks an archive storage that keeps its data in one stream and its metadata in another, from
 * plain backups and deletions to broken disks, lost locks and wrong passwords. The fixture opens a
 * fresh session for nearly every step, so what one step leaves for the next is what it put into
 * the streams. Most tests keep the streams in memory, where hooks can break off, refuse or damage
 * single calls; the last ones use real folders to measure the space that is taken. A test that
 * replaces memory_ must set streams_ as well, since sessions go through the latter. Results are
 * compared as text, Describe() for what is there against DescribeBackups() for what should be.
 */
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <fstream>
#include <random>
#include <thread>

#include "archive/format/append_archive.h"
#include "archive/format/messages.h"
#include "archive/format/read_only_archive.h"
#include "archive/items/messages.h"
#include "archive/places/cached_place.h"
#include "archive/places/guarded_place.h"
#include "archive/places/locations/location_stream_accessor.h"
#include "archive/places/messages.h"
#include "archive/places/raw_stream_place.h"
#include "archive/storages/archive2/archive2_storage.h"
#include "archive/storages/messages.h"
#include "core/common/exception.h"
#include "core/file/messages.h"
#include "io/files/file_delegate.h"
#include "platform/agent/folder_location.h"
#include "support/folder_locks.h"
#include "support/memory_streams.h"
#include "support/storage_session.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

// The streams of an archive named "site". Checks of GetNames() list them in this order, the data
// first.
constexpr char16_t kData[] = u"site.qxf", kMetadata[] = u"site.qxf.meta";

// Gives one password for reading and writing, as an append or a deletion has to read the archive
// that it changes.
ArchiveOpenParameters WithPassword(const String& password, uint32_t algorithm = 3) {
    ArchiveOpenParameters parameters;
    parameters.ReadOptions.emplace().Password = password;
    parameters.WriteOptions.emplace().ArchiveProtection = {true, password, algorithm};
    return parameters;
}

class Archive2Storage : public testing::Test {
protected:
    // Takes the lock before the streams are touched and hands it over to the place, so it is held
    // as long as the place lives. A session that a test keeps in a variable therefore keeps its
    // lock, and one that is a temporary gives it up at the end of the statement.
    std::shared_ptr<ArchivePlace> OpenPlace(uint32_t mode) {
        auto lock = FolderLocks(folder_.Path()).CreateLock(name_);
        lock->Lock(IsReadMode(mode) ? READ_LOCK : WRITE_LOCK);
        return CreateThreadSafeArchivePlace(
            CreateArchivePlaceWithCacheSupport(  // as a session does
                CreateRawStreamArchivePlace(OpenAppArchiveData(name_, streams_, false), streams_,
                                            nullptr, std::move(lock), mode, false, nullptr),
                CreateLruBlockCache(kPlaceCacheBlockSize, kPlaceCacheBlocks)));
    }
    std::unique_ptr<StorageSession> Open(uint32_t mode) {
        const auto place = OpenPlace(mode);
        return std::make_unique<StorageSession>(
            place, mode, OpenArchive2Storage(name_, place, mode, parameters_));
    }

    // As when a whole archive is deleted, in whatever state it is.
    void DeleteArchive() {
        // Gets no parameters, so whoever deletes a whole archive needs no password for it. The
        // check below expects that no stream is left, so nothing else may be stored in memory_.
        OpenArchive2Storage(u"site", OpenPlace(MODE_MODIFY), MODE_MODIFY, {})
            .Writer->DeleteArchive();
        EXPECT_TRUE(memory_->GetNames().empty());
    }

    // Hands back what was thrown, from opening the session to the commit; an Error that converts
    // to false means success. The session ends inside the lambda, so its lock is gone before the
    // caller goes on.
    Error Backup(const TreeItem& backup) {
        return ThrownError([&] {
            const auto session = Open(MODE_APPEND);
            session->Write(backup);
            session->Commit();
        });
    }
    Error Backup(int64_t time) { return Backup(MakeBackup(time)); }
    void BackUpFolder(int64_t time) {
        TreeItem backup = MakeBackup(time);
        // Moves the items one level down, so that "Session/file" becomes "Session/folder/file".
        // The right side is complete before the assignment, so the old children are copied before
        // they are replaced.
        backup.Children = {{.Uid = {u"folder", 0, time}, .Children = backup.Children}};
        const auto session = Open(MODE_APPEND);
        session->Write(backup);
        session->Commit();
    }
    // Adds some backups that each take most of a page of the metadata.
    void FillPages() {
        // Starts from its default seed, so each run gets the same names and a failure can be
        // repeated.
        std::mt19937 random;
        for (int64_t time = 1; time != 7; ++time) {
            // Units lie between 0x100 and 0x70FF, below the surrogates that begin at 0xD800, so
            // each is a character of its own. Being random, they leave compression little to gain.
            String name;
            while (name.size() < 1800) name += char16_t(0x100 + random() % 0x7000);
            TreeItem backup = MakeBackup(time);
            backup.Children.push_back({.Uid = {name, 0, time}});
            ASSERT_FALSE(Backup(backup));
        }
    }
    // Adds a backup with an item of an earlier one.
    uint32_t Refer(int64_t time, int64_t to, const char16_t* path) {
        // Is opened outside of ThrownError, so an archive that can't be opened fails the test by
        // its exception. The code returned is thus one of the write or the commit, or 0 if both
        // succeeded.
        const auto session = Open(MODE_APPEND);
        return ThrownError([&] {
                   // The item carries the time of the earlier backup while the session carries the
                   // new one; this difference is what makes it point there.
                   session->Write({.Uid = SessionUid(time),
                                   .Children = {{.Uid = {path, 0, to}, .IsReference = true}}});
                   session->Commit();
               })
            .GetCode();
    }
    Error Delete(const BackupTimes& backups) {
        return ThrownError([&] {
            const auto session = Open(MODE_MODIFY);
            // The storage must report the very times it was asked for, including those of backups
            // that are gone already.
            EXPECT_EQ(session->Delete(backups), backups);
            session->Commit();
        });
    }
    std::string Describe() { return Open(MODE_READ)->Describe(); }
    // The times of the backups that can be read, and of those that can't.
    std::pair<BackupTimes, BackupTimes> ListBackups() {
        std::pair<BackupTimes, BackupTimes> times;
        const auto session = Open(MODE_READ);
        const auto backups = session->GetResolver()->GetRoot()->GetChildren();
        for (; backups->IsValid(); backups->MoveNext()) {
            const auto backup = backups->GetValue();
            // Only reading a backup down to its last item shows whether it is whole; its mere
            // presence in the list says nothing.
            const bool is_lost = !!ThrownError([&] { DescribeItem(*backup); });
            (is_lost ? times.second : times.first).insert(backup->GetUid().BackupTime);
        }
        return times;
    }

    // An archive of others, who may have given it a password that encrypts nothing.
    void WriteArchive(uint16_t schema, const char16_t* password = u"") {
        // Goes round the storage and writes the streams directly, which allows for schemas and
        // keys that the storage itself wouldn't produce.
        const auto create = [&](const String& name) {
            String real_name;
            return ArchiveApi::OpenReadWriteStream(std::make_unique<RioFileDelegate>(
                memory_->CreateStream(name, BackupStreamAccessor::NEW_FORMAT, real_name)));
        };
        // The protection is set up on the stream before the archive is built on it, as anything
        // written earlier would lack it. An empty password skips this and gives a plain archive.
        const auto metadata = create(kMetadata);
        if (*password)
            Common::ThrowIfError(metadata->CreateEncryption(
                {.algorithm = 0, .protectors = {{{}, Crypto::SecretText(password)}}}));
        ArchiveApi::AppendArchiveImpl archive(metadata, create(kData), 0);
        archive.GetArchiveOptions().SetSchemaVersion(schema);
        archive.CreateSubitem()->Close();
        archive.Save();
    }
    // Reads a stream without a session, and so without a lock or a password.
    std::shared_ptr<ArchiveApi::Stream> OpenForRead(const char16_t* name) {
        return ArchiveApi::OpenReadStream(
            std::make_unique<RIFileDelegate>(streams_->OpenStream(name, 0)->OpenForRead()));
    }
    // From which the key of the metadata is recovered.
    Crypto::KeyInformation GetKey() {
        Crypto::KeyInformation key;
        EXPECT_FALSE(OpenForRead(kMetadata)->GetKeyInformation(key));
        return key;
    }

    const TemporaryFolder folder_;
    std::shared_ptr<MemoryStreams> memory_ = std::make_shared<MemoryStreams>();
    std::shared_ptr<BackupStreamAccessor> streams_ = memory_;
    ArchiveOpenParameters parameters_;
    String name_ = u"site";
};

TEST_F(Archive2Storage, KeepsBackupsThatCanBeDeletedOneByOne) {
    // Nothing has been stored yet, and an archive without streams must read as an empty one.
    // Neither reading it nor an idle commit may create any, as the check of the names shows.
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{}));
    EXPECT_EQ(Open(MODE_READ)->GetStorage().Reader->GetArchiveVersion(nullptr), std::nullopt);
    EXPECT_FALSE(ThrownError([&] { Open(MODE_MODIFY)->Commit(); }));
    EXPECT_TRUE(memory_->GetNames().empty());

    for (const int64_t time : {1, 2, 3}) ASSERT_FALSE(Backup(time));
    // Twenty properties of 60,000 characters are 1.2 million, too much to be held back until a
    // commit.
    TreeItem given_up = MakeBackup(4);
    for (int i = 0; i != 20; ++i)  // so much that it is written at once
        given_up.Properties[0][std::to_string(i)] = std::string(60'000, 'x');
    // The session ends here without Commit(), so backup 4 must not be listed, although part of it
    // has reached the streams. The deletion and backup 5 then have to cope with that remainder.
    Open(MODE_APPEND)->Write(given_up);
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2, 3}));
    ASSERT_FALSE(Delete({2}));
    ASSERT_FALSE(Backup(5));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 3, 5}));
    EXPECT_EQ(memory_->GetNames(), (std::vector<String>{kData, kMetadata}));

    // Deleting the last backup leaves an archive that is empty but still there; it takes
    // DeleteArchive() to remove its streams.
    ASSERT_FALSE(Delete({1, 3, 5}));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{}));

    DeleteArchive();
}

TEST_F(Archive2Storage, HidesMetadataBehindThePassword) {
    parameters_ = WithPassword(u"secret");
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time));
    ASSERT_FALSE(Delete({1}));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2}));
    // An empty and a wrong password get the same answer. Backups are refused like reading, or the
    // archive would end up with parts under different keys.
    for (const String password : {u"", u"wrong"}) {
        parameters_ = WithPassword(password);
        EXPECT_EQ(ThrownError([&] { Describe(); }).GetCode(), Messages::PasswordRequired.code);
        EXPECT_EQ(Backup(3).GetCode(), Messages::PasswordRequired.code);
    }
}

// There are archives with a password that encrypts nothing. This storage makes none.
TEST_F(Archive2Storage, KeepsTheKeyWithWhichItBegan) {
    // In the first round the storage makes the archive itself; in the second it finds one whose
    // password is only checked. Both are then used with the same steps.
    for (const bool is_encrypted : {true, false}) {
        SCOPED_TRACE(is_encrypted);
        memory_ = std::make_shared<MemoryStreams>();
        streams_ = memory_;
        if (!is_encrypted) WriteArchive(1, u"secret");
        parameters_ = WithPassword(u"secret", 0);
        ASSERT_FALSE(Backup(1));
        const Crypto::KeyInformation key = GetKey();
        // Algorithm 0 still gives a real encryption key when the storage begins the archive, while
        // the foreign one keeps its kind of key.
        EXPECT_EQ(key.at(0), is_encrypted ? Crypto::kAesKey : Crypto::kPasswordKey);
        parameters_ = WithPassword(u"secret", 3);
        ASSERT_FALSE(Backup(2));
        ASSERT_FALSE(Delete({2}));
        // The other algorithm in the parameters and the metadata rewritten by a deletion must both
        // leave the key as it was, or older backups could no longer be read.
        EXPECT_TRUE(GetKey() == key);
        EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1}));
        parameters_ = {};
        // The password is demanded in both rounds, even where the content could be read without
        // it.
        EXPECT_EQ(ThrownError([&] { Describe(); }).GetCode(), Messages::PasswordRequired.code);
        EXPECT_EQ(Backup(2).GetCode(), Messages::PasswordRequired.code);
    }
}

TEST_F(Archive2Storage, StaysPlainWhereItBegan) {
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time));
    parameters_ = WithPassword(u"secret");
    // Encryption can't be added to a plain archive, so asking for it is an error instead of a
    // backup that is silently left unprotected. The deletion below writes no new backup and is
    // allowed with the same parameters.
    EXPECT_EQ(Backup(3).GetCode(), Messages::OperationNotSupported.code);
    ASSERT_FALSE(Delete({1}));
    parameters_ = WithPassword(u"secret", 0);  // with which such archives began
    ASSERT_FALSE(Backup(3));
    parameters_ = {};
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2, 3}));
}

TEST_F(Archive2Storage, TellsWhatIsMissing) {
    ASSERT_FALSE(Backup(1));
    const std::string data = memory_->Load(kData), metadata = memory_->Load(kMetadata);

    for (const String name : {u"site.qxf", u"site.QXF"}) {
        SCOPED_TRACE(Common::Utf8FromUtf16(name));
        memory_ = std::make_shared<MemoryStreams>();
        streams_ = memory_;
        // Only the data is there, once with its extension in capitals. Either way the archive must
        // count as damaged and not as new or empty.
        memory_->Store(name, data);
        EXPECT_EQ(ThrownError([&] { Describe(); }).GetCode(),
                  Messages::ArchiveMetadataNotFound.code);
    }

    // New data would pass for that of the old backup.
    memory_ = std::make_shared<MemoryStreams>();
    streams_ = memory_;
    memory_->Store(kMetadata, metadata);
    EXPECT_EQ(ThrownError([&] { Describe(); }).GetCode(), Messages::FileNotFound.code);
    // The backup must fail instead of creating a new data stream. Deleting the whole archive still
    // works, although half of it is missing.
    EXPECT_EQ(Backup(2).GetCode(), Messages::FileNotFound.code);
    DeleteArchive();
}

TEST_F(Archive2Storage, RefusesOtherSchemas) {
    // Schema 1 is the one that the storage accepts, so 0 is too old and 2 is too new. Backups are
    // refused with the same code as reading, before they could mix two schemas.
    for (const uint16_t schema : {0, 2}) {
        WriteArchive(schema);
        const uint32_t expected =
            schema == 0 ? Messages::UnsupportedArchiveVersion.code : Messages::ArchiveTooNew.code;
        EXPECT_EQ(ThrownError([&] { Describe(); }).GetCode(), expected);
        EXPECT_EQ(Backup(1).GetCode(), expected);
    }
}

// ---- Faults

TEST_F(Archive2Storage, BeginsAnewWhenTheFirstBackupBrokeOff) {
    // The round that is no longer broken off is the last. Points grow faster where a password
    // makes rounds slow: 0, 1, 4, 13, 40 with one, but single steps up to 20 and then 22, 24
    // without.
    for (const bool is_protected : {false, true})  // passwords take long
        for (uint64_t point = 0, was_reached = true; was_reached;
             point += 1 + (is_protected ? 2 * point : point / 20)) {
            SCOPED_TRACE(testing::Message() << is_protected << " at " << point);
            parameters_ = is_protected ? WithPassword(u"secret") : ArchiveOpenParameters();
            memory_ = std::make_shared<MemoryStreams>();
            streams_ = memory_;
            memory_->KillAfter(point);
            const Error error = Backup(1);
            was_reached = memory_->Restart();
            memory_->CutPower(point);
            // There are two outcomes only: an error and no backup, or success and the backup. The
            // next backup must succeed after either, without anyone repairing the archive first.
            ASSERT_EQ(Describe(), DescribeBackups(error ? BackupTimes{} : BackupTimes{1}));
            ASSERT_FALSE(Backup(2));
            ASSERT_EQ(Describe(), DescribeBackups(error ? BackupTimes{2} : BackupTimes{1, 2}));
            parameters_ = {};
            // An archive that was begun anew must ask for its password again; a plain one opens
            // without an error, which is code 0.
            ASSERT_EQ(ThrownError([&] { Describe(); }).GetCode(),
                      is_protected ? Messages::PasswordRequired.code : 0);
        }
}

TEST_F(Archive2Storage, TakesNoDamagedKeyForABackupThatBrokeOff) {
    parameters_ = WithPassword(u"secret");
    ASSERT_FALSE(Backup(1));
    const std::string data = memory_->Load(kData), metadata = memory_->Load(kMetadata);
    // Covers each bit of the first four bytes; bit 13, for example, is in byte 1 with the mask 1
    // << 5, which is 32.
    for (int bit = 0; bit != 32; ++bit) {
        SCOPED_TRACE(bit);
        std::string damaged = metadata;
        damaged[bit / 8] ^= 1 << bit % 8;
        memory_->Store(kMetadata, damaged);
        EXPECT_TRUE(ThrownError([&] { Describe(); }));
        EXPECT_TRUE(Backup(2));
        // Beginning anew would be right for a first backup that broke off, but here it would
        // destroy backup 1. So the failed attempt must leave both streams byte for byte as they
        // were.
        EXPECT_TRUE(memory_->Load(kMetadata) == damaged && memory_->Load(kData) == data);
    }
}

// Metadata that lost only its first page would pass for that of a plain archive, which takes no
// protected backups.
TEST_F(Archive2Storage, HasItsKeyOnTheDiskFirst) {
    parameters_ = WithPassword(u"secret");
    // Everything ends at the moment the data stream is to be created. What the power cut leaves of
    // the metadata was therefore saved before that, and it must not be empty.
    memory_->OnCall = [&](const std::string& call) {
        if (call == "CreateStream site.qxf") memory_->KillAfter(0);
    };
    EXPECT_TRUE(Backup(1));
    memory_->OnCall = nullptr;
    // Makes sure that the hook was really reached; without that the check of the metadata would
    // prove nothing.
    EXPECT_TRUE(memory_->Restart());
    memory_->CutPower();
    EXPECT_FALSE(memory_->Load(kMetadata).empty());
}

TEST_F(Archive2Storage, DeletesABackupOrNothing) {
    for (const int64_t time : {1, 2, 3}) ASSERT_FALSE(Backup(time));
    const std::string data = memory_->Load(kData), metadata = memory_->Load(kMetadata);
    // Breaks the deletion off at growing points, once by killing the process and once by a full
    // disk. Only the killed one loses power too, and the last round of each kind is the one that
    // runs to its end.
    for (const bool is_killed : {true, false})
        for (uint64_t point = 0, was_reached = true; was_reached; point += 307) {
            SCOPED_TRACE(testing::Message() << is_killed << " at " << point);
            memory_ = std::make_shared<MemoryStreams>();
            streams_ = memory_;
            memory_->Store(kData, data);
            memory_->Store(kMetadata, metadata);
            is_killed ? memory_->KillAfter(point) : memory_->FillAfter(point);
            const Error error = Delete({2});
            was_reached = memory_->Restart();
            if (is_killed) memory_->CutPower(point);
            const std::string backups = Describe();
            // After an error the deletion may or may not have happened, so either list is right,
            // but nothing between them. After success backup 2 must be gone.
            if (!error || backups != DescribeBackups(BackupTimes{1, 2, 3})) {
                ASSERT_EQ(backups, DescribeBackups(BackupTimes{1, 3}));
            }
            ASSERT_FALSE(Backup(4));
            // Backup 2 may be gone already, and deleting it once more must work all the same. The
            // names are checked at the end, since a broken deletion may not leave its temporary
            // stream behind for good.
            ASSERT_FALSE(Delete({1, 2}));
            ASSERT_EQ(Describe(), DescribeBackups(BackupTimes{3, 4}));
            ASSERT_EQ(memory_->GetNames(), (std::vector<String>{kData, kMetadata}));
        }
}

TEST_F(Archive2Storage, KeepsDeletionsWhateverBecomesOfTheSession) {
    for (const int64_t time : {1, 2, 3, 4}) ASSERT_FALSE(Backup(time));
    // There is no Commit() here: a deletion counts from the moment that Delete() returns.
    Open(MODE_MODIFY)->Delete({1});
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2, 3, 4}));

    // Locations may ask for them while a backup is written.
    const std::string half(5 << 20, 'x'), whole = half + half;
    // Writes half of a blob, deletes another backup in the same session and goes on with the
    // second half. The disk is full only after the deletion, so an error concerns the backup
    // alone. Dropping returns before anything but the blob is closed.
    const auto back_up = [&](int64_t deleted, bool is_disk_full, bool is_dropped) {
        const auto session = Open(MODE_APPEND);
        const auto root = session->GetStorage().Writer->OpenRoot({}, session->GetResolver());
        const auto backup = root->CreateChild(0, SessionUid(9));
        const auto blob = backup->CreateBlob({1, 1});
        blob->Write(ToBuffer(half.data(), half.size()));
        session->Delete({deleted});
        if (is_disk_full) memory_->FillAfter(100);
        blob->Write(ToBuffer(half.data(), half.size()));
        blob->Close();
        if (is_dropped) return;
        backup->Close();
        root->Close();
        session->Commit();
    };
    back_up(2, false, true);
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{3, 4}));
    EXPECT_TRUE(ThrownError([&] { back_up(3, true, false); }));
    memory_->Restart();
    // Backup 3 stays deleted although the session that deleted it failed, and nothing is seen of
    // the half-written backup 9.
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{4}));
    back_up(4, false, false);
    // Both halves must have ended up in one blob of 10,485,760 bytes, with the deletion between
    // them leaving no trace.
    const TreeItem expected{.Uid = SessionUid(9),
                            .Blobs = {{{1, 1}, ToBuffer(whole.data(), whole.size())}}};
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{expected}));
    ASSERT_FALSE(Backup(10));
    ASSERT_FALSE(Delete({9}));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{10}));
}

// Some locations delete a file before another takes its name.
TEST_F(Archive2Storage, SurvivesARenameThatBreaksOff) {
    parameters_ = WithPassword(u"secret");
    for (const int64_t time : {1, 2, 3}) ASSERT_FALSE(Backup(time));
    for (const int failures : {1, 2}) {
        SCOPED_TRACE(failures);
        int left = failures;
        memory_->OnCall = [&](const std::string& call) {
            if (!call.starts_with("RenameStream") || left == 0) return;
            // Only the first failing rename removes the old metadata, as a location does that
            // deletes before it renames. With one failure a second try gets through; with two,
            // that try fails as well.
            if (left-- == failures) memory_->DeleteStream(kMetadata);
            throw Error(Messages::CannotRenameFile);
        };
        ASSERT_FALSE(Delete({failures}));
        memory_->OnCall = nullptr;
        // Whichever name holds the metadata now, a reader has to find it there and leave it there.
        // The next backup, which may write, puts the names right.
        const auto names = memory_->GetNames();
        EXPECT_EQ(Describe(), DescribeBackups(failures == 1 ? BackupTimes{2, 3} : BackupTimes{3}));
        EXPECT_EQ(memory_->GetNames(), names) << "who reads may not write";
    }
    ASSERT_FALSE(Backup(4));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{3, 4}));
    EXPECT_EQ(memory_->GetNames(), (std::vector<String>{kData, kMetadata}));

    // One that isn't whole was never meant to take the place.
    const std::string metadata = memory_->Load(kMetadata);
    // Cuts off the end, so this stream is recognizably incomplete. With the proper metadata gone,
    // reading and backing up must fail and leave the names alone, rather than use the fragment or
    // begin anew.
    memory_->Store(u"site.qxf~.meta", metadata.substr(0, metadata.size() - 100));
    memory_->DeleteStream(kMetadata);
    EXPECT_EQ(ThrownError([&] { Describe(); }).GetCode(), Messages::MetadataReadError.code);
    EXPECT_EQ(Backup(5).GetCode(), Messages::MetadataReadError.code);
    EXPECT_EQ(memory_->GetNames(), (std::vector<String>{kData, u"site.qxf~.meta"}));
}

// A machine sleeps in the middle of its work, its lock vanishes, and another one works on.
TEST_F(Archive2Storage, HarmsNoBackupOfOthersOnceItsLockIsLost) {
    // What others do while the session has no lock, and the backups that must be there afterwards.
    // Backup 9 of that session is in none of the lists, since it has to fail each time.
    const struct {
        const char* what;
        std::function<void()> others;
        BackupTimes left;
    } cases[] = {
        {"backup", [&] { ASSERT_FALSE(Backup(2)); }, {1, 2}},
        {"deletion", [&] { ASSERT_FALSE(Delete({1})); }, {}},
        {"new archive",
         [&] {
             DeleteArchive();
             ASSERT_FALSE(Backup(2));
         },
         {2}},
    };
    // Without the file, others can take a lock of the same name while the first session still
    // believes it has its own.
    const auto lose_lock = [&] { std::filesystem::remove(folder_.Path() / "site.lock"); };
    const std::string large(5 << 20, 'x');  // is written at once
    for (const auto& c : cases)
        for (const std::string& text : {std::string("small"), large}) {
            SCOPED_TRACE(testing::Message() << c.what << ", " << text.size());
            memory_ = std::make_shared<MemoryStreams>();
            streams_ = memory_;
            ASSERT_FALSE(Backup(1));
            const Error error = ThrownError([&] {
                const auto session = Open(MODE_APPEND);
                const auto root =
                    session->GetStorage().Writer->OpenRoot({}, session->GetResolver());
                const auto backup = root->CreateChild(0, SessionUid(9));
                const auto blob = backup->CreateBlob({1, 1});
                blob->Write(ToBuffer(text.data(), text.size()));
                // Others may only come in once the writing has begun, so this waits for 4,000,000
                // of the 5,242,880 bytes. A small text is held back and would never get there,
                // hence the comparison first.
                while (text == large && memory_->OpenStream(kData, 0)->GetSize() < 4'000'000)
                    std::this_thread::yield();  // two units are under way
                // The order matters: the lock must be gone before others can write, and the
                // session must go on after them to notice it.
                lose_lock();
                c.others();
                blob->Write(ToBuffer(text.data(), text.size()));
                blob->Close();
                backup->Close();
                root->Close();
                session->Commit();
            });
            // The error may be wrapped in another one, so it is searched for the code. The backup
            // after it shows that the archive is still usable.
            EXPECT_TRUE(error.FindByCode(Messages::ArchiveLocked.code));
            EXPECT_EQ(Describe(), DescribeBackups(c.left));
            ASSERT_FALSE(Backup(10));
        }

    // Deletions are there before the metadata is replaced, which may last longer. A backup without
    // data changes the metadata alone.
    const TreeItem empty{.Uid = SessionUid(11)};
    // The flag is cleared before the nested backup, whose own calls come through this hook again.
    // As && stops early, calls to other streams don't use it up.
    memory_->OnCall = [&, is_first = true](const std::string& call) mutable {
        if (!call.starts_with("Write site.qxf~.meta") || !std::exchange(is_first, false)) return;
        lose_lock();
        const auto reader = Open(MODE_READ);  // or the backup would delete the new metadata
        ASSERT_FALSE(Backup(empty));
    };
    // Works on the archive of the last case, which holds backups 2 and 10. The deletion succeeds
    // although its lock vanishes halfway, and backup 11, which arrives in between, survives it.
    ASSERT_FALSE(Delete({2}));
    memory_->OnCall = nullptr;
    EXPECT_EQ(Describe(), DescribeBackups(std::vector{MakeBackup(10), empty}));
}

// Who can't be sure that a file is still his must not lose his backups by it.
TEST_F(Archive2Storage, BacksUpWhereLocationsTellLittleOfTheirFiles) {
    uint64_t questions = 0;
    // The ways in which a location may fail to identify a file: the same 0 for all, another number
    // at each question, or an error. None of them may be taken as proof that the file belongs to
    // someone else.
    const std::function<uint64_t(uint64_t)> tell_identifier[] = {
        [](uint64_t) { return 0; },
        [&](uint64_t) { return ++questions; },
        [](uint64_t) -> uint64_t { throw Error(Messages::NotSupported); },
    };
    for (const auto& tell : tell_identifier) {
        memory_ = std::make_shared<MemoryStreams>();
        streams_ = memory_;
        memory_->TellIdentifier = tell;
        memory_->PadsData = true;
        // New files have no names until they are closed.
        memory_->OnCall = [](const std::string& call) {
            if (call.starts_with("OpenStream")) throw Error(Messages::FileNotFound);
        };
        ASSERT_FALSE(Backup(1));
        // Others are overlooked, or can't be asked about.
        for (const auto& text : {Messages::FileNotFound, Messages::CannotOpenFile}) {
            // Lets one OpenStream after the first flush fail and then no more; the flags start
            // anew with each lambda.
            memory_->OnCall = [&, is_flushed = false, is_over = false](const auto& call) mutable {
                is_flushed |= call.starts_with("Flush");
                if (is_flushed && call.starts_with("OpenStream") && !std::exchange(is_over, true))
                    throw Error(text);
            };
            // The code of the message doubles as the time of the backup, which gives each round a
            // time of its own that the list below can name.
            ASSERT_FALSE(Backup(text.code));
        }
        memory_->OnCall = nullptr;
        ASSERT_FALSE(Delete({1}));
        EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{Messages::FileNotFound.code,
                                                          Messages::CannotOpenFile.code}));
    }
}

TEST_F(Archive2Storage, WaitsForTheDiskAsOftenHoweverManyBackupsStay) {
    std::vector<int> flushes;
    // The first deletion meets 10 backups and the second 19, since 9 of the first ten are still
    // there. A flush for each remaining backup would make the counts differ.
    for (const int64_t first : {1, 11}) {
        for (int64_t time = first; time != first + 10; ++time) ASSERT_FALSE(Backup(time));
        // Counts directly into the new element, which starts at 0. The hook must be gone before
        // the next emplace_back(), as the vector may then move its elements and leave the
        // reference dangling.
        memory_->OnCall = [&, &count = flushes.emplace_back()](const std::string& call) {
            count += call.starts_with("Flush");
        };
        ASSERT_FALSE(Delete({first}));
        memory_->OnCall = nullptr;
    }
    EXPECT_EQ(flushes[0], flushes[1]);
}

TEST_F(Archive2Storage, ListsNoBackupThatWasSaidToHaveFailed) {
    std::vector<TreeItem> expected;
    bool was_reached = true;
    // Fails the first flush, then the second and so on, until a backup needs fewer than that; this
    // last one must succeed.
    for (int failing = 1; was_reached; ++failing) {
        SCOPED_TRACE(failing);
        // Each round takes an even time and the odd one after it, such as 2 and 3, then 4 and 5,
        // so that times stay unique and rising on the one archive that all rounds share.
        const int64_t time = 2 * failing;
        TreeItem backup = MakeBackup(time);
        for (const char name : {'a', 'b', 'c', 'd'})  // large records are written before the end
            backup.Children.push_back(
                {.Uid = {String(1, name), 0, time},
                 .Properties = {{1, {{"Text", std::string(400'000 + time, name)}}}}});
        int flushes = 0;
        memory_->OnCall = [&](const std::string& call) {
            if (call.starts_with("Flush") && ++flushes == failing)
                throw Error(Messages::CannotWriteFile);
        };
        const Error error = Backup(backup);
        memory_->OnCall = nullptr;
        was_reached = flushes >= failing;
        EXPECT_EQ(bool(error), was_reached);
        if (!error) expected.push_back(backup);
        ASSERT_EQ(Describe(), DescribeBackups(expected));

        // The disk forgets what that flush should have saved, and the next backup still succeeds.
        ASSERT_FALSE(Backup(time + 1));
        expected.push_back(MakeBackup(time + 1));
        // Comes after a backup that was reported as successful, so that one must already be on the
        // disk; the next round sees whether it is.
        memory_->CutPower();
    }
}

// Whatever is damaged, the others are there, a lost one is listed, and all goes on.
TEST_F(Archive2Storage, DamageCostsOneBackupAndSaysSo) {
    const BackupTimes times{100, 200, 300, 400};
    for (const int64_t time : times) ASSERT_FALSE(Backup(time));
    const std::string data = memory_->Load(kData), metadata = memory_->Load(kMetadata);
    constexpr size_t kSector = 512;
    // Flips one bit in every 83rd byte, then zeroes one sector after the other. As 83 is odd, the
    // places go through all bits of a byte: 0, 3, 6, 1, 4, 7, 2, 5.
    for (const size_t size : {size_t{1}, kSector})
        for (size_t place = 0; place < metadata.size(); place += size == 1 ? 83 : kSector) {
            SCOPED_TRACE(testing::Message() << size << " at " << place);
            std::string damaged = metadata;
            if (size == 1)
                damaged[place] ^= 1 << place % 8;
            else
                damaged.replace(place, kSector, kSector, '\0').resize(metadata.size());
            memory_ = std::make_shared<MemoryStreams>();
            streams_ = memory_;
            memory_->Store(kData, data);
            memory_->Store(kMetadata, damaged);

            auto [whole, lost] = ListBackups();
            // A power cut can take the last sector, too. Others may hold several backups.
            if (size == 1 || place + kSector < metadata.size()) {
                // The comparison on the right counts as 1 or 0: if three of the four backups are
                // whole, exactly one must be listed as lost, and if all four are, none.
                ASSERT_EQ(lost.size(), whole.size() < times.size());
            }
            ASSERT_TRUE(lost.empty() || *lost.begin() < *whole.rbegin()) << "it is not the newest";

            ASSERT_FALSE(Backup(500));
            // Deletes a whole backup while the damage is still there. The lost one goes in a
            // second step, which may get an empty set if nothing was lost.
            ASSERT_FALSE(Delete({*whole.begin()}));
            whole.erase(whole.begin());
            whole.insert(500);
            lost = ListBackups().second;
            ASSERT_FALSE(Delete(lost));
            ASSERT_EQ(Describe(), DescribeBackups(whole));
            // Once the lost backup is deleted, the metadata must be free of damage, so that it
            // isn't reported for ever.
            ASSERT_FALSE(ArchiveApi::InputArchiveImpl(OpenForRead(kMetadata), OpenForRead(kData))
                             .IsDamaged());
        }
}

TEST_F(Archive2Storage, ABadSectorCostsAsMuchAsZerosInItsPlace) {
    constexpr size_t kPage = 4096;  // the kernel reads whole ones
    for (const bool is_encrypted : {false, true}) {
        if (is_encrypted) parameters_ = WithPassword(u"secret");
        // Removes the plain archive of the first round, which would refuse protected backups. In
        // the first round there is nothing to delete, and that is no error.
        DeleteArchive();
        FillPages();
        const std::string metadata = memory_->Load(kMetadata);
        const size_t step = is_encrypted ? 4 * kPage : kPage;  // a password takes half a second
        // With a password the first page is left out, as nothing can be read without the key.
        for (size_t page = is_encrypted * kPage; page < metadata.size(); page += step) {
            SCOPED_TRACE(testing::Message() << is_encrypted << " at " << page);
            std::string copy = metadata;
            copy.replace(page, kPage, kPage, '\0').resize(metadata.size());
            memory_->Store(kMetadata, copy);
            // Zeros set the measure first; then the intact metadata is put back and reading the
            // same page fails instead. Both must leave the same backups.
            const BackupTimes expected = ListBackups().first;
            memory_->Store(kMetadata, metadata);
            memory_->OnCall = [=](const std::string& call) {
                size_t size, start;
                const bool is_read =
                    std::sscanf(call.c_str(), "Read site.qxf.meta %zu at %zu", &size, &start) == 2;
                // Fails each read that overlaps the page. For the page at 4096, one of 8192 bytes
                // at 0 fails, while one of 4096 bytes at 0 ends just before it and passes.
                if (is_read && start < page + kPage && start + size > page)
                    throw Error(Messages::CannotReadFile);
            };
            EXPECT_EQ(ListBackups().first, expected);
            memory_->OnCall = nullptr;
        }
    }
}

TEST_F(Archive2Storage, TakesNoPassingErrorForABadSector) {
    FillPages();
    const std::string data = memory_->Load(kData), metadata = memory_->Load(kMetadata);
    bool has_failed = true;
    // Lets a single read fail, a later one in each round, until a backup needs no more reads than
    // that. The streams are restored each time, since a backup that succeeds despite the error
    // changes them.
    for (int failed = 0; has_failed; ++failed) {
        memory_->Store(kData, data);
        memory_->Store(kMetadata, metadata);
        has_failed = false;
        memory_->OnCall = [&, reads = 0](const std::string& call) mutable {
            if (!call.starts_with("Read site.qxf.meta") || reads++ != failed) return;
            has_failed = true;
            throw Error(Messages::CannotReadFile);
        };
        // Success is fine here, and so are other errors; but an error that occurs once must not be
        // reported as a permanent one.
        EXPECT_NE(Backup(7).GetCode(), Messages::MetadataOnBadSector.code) << failed;
        memory_->OnCall = nullptr;
    }
}

// Each read may take it a minute.
TEST_F(Archive2Storage, AsksNoPlaceThatStoppedAnsweringForLong) {
    FillPages();
    for (const uint32_t mode : {MODE_READ, MODE_APPEND}) {
        int reads = 0;
        memory_->OnCall = [&](const std::string& call) {
            if (!call.starts_with("Read ")) return;
            ++reads;
            throw Error(Messages::CannotReadFile);
        };
        EXPECT_TRUE(ThrownError([&] { Open(mode)->Describe(); }));
        // The limit holds for all reads of a session together, on both streams, so neither retries
        // nor a search for other pages may go on and on.
        EXPECT_LE(reads, 10);
        memory_->OnCall = nullptr;
    }
}

// Else its folders would seem to be empty.
TEST_F(Archive2Storage, WhatABackupHasLostStaysAnErrorWithoutTheDamagedOne) {
    BackUpFolder(100);
    ASSERT_EQ(Refer(200, 100, u"Session/folder"), 0u);
    ASSERT_FALSE(Backup(300));
    std::string metadata = memory_->Load(kMetadata);
    metadata[300] ^= 1;  // in the first backup
    memory_->Store(kMetadata, metadata);
    // The damaged backup 100 is listed as 199, just before the next one that is known. 200 is
    // whole itself but refers to a folder of 100, so it is lost too, and must stay so when 199 is
    // deleted.
    const std::pair<BackupTimes, BackupTimes> damaged{{300}, {199, 200}}, left{{300}, {200}};
    EXPECT_EQ(ListBackups(), damaged);
    ASSERT_FALSE(Delete({199}));
    EXPECT_EQ(ListBackups(), left);
}

// A restore months later is too late to learn it.
TEST_F(Archive2Storage, RefusesReferencesToDataThatIsLost) {
    ASSERT_FALSE(Backup(1));
    BackUpFolder(2);
    const std::string data = memory_->Load(kData);
    // The end of the data belongs to backup 2, the last one written, so backup 1 stays whole and
    // can still be referred to.
    memory_->Store(kData, data.substr(0, data.size() - 4));  // the end word of a unit

    EXPECT_EQ(Refer(3, 2, u"Session/folder"), Messages::FullBackupRequired.code);
    EXPECT_EQ(Refer(3, 1, u"Session/file"), 0u);
    ASSERT_FALSE(Backup(4));
    // Backup 4 has added data behind the gap, so the length of the stream no longer gives the loss
    // away; it must be found all the same.
    EXPECT_EQ(Refer(5, 2, u"Session/folder/file"), Messages::FullBackupRequired.code);
    EXPECT_EQ(Refer(5, 4, u"Session/file"), 0u);

    // This reader has used backup 1 and stays open, which keeps the deletion from freeing its
    // data. The loss in backup 2 must be known even then.
    const auto reader = Open(MODE_READ);
    ASSERT_TRUE(reader->GetResolver()->Find(SessionUid(1)));
    ASSERT_FALSE(Delete({1}));  // without freeing anything
    EXPECT_EQ(Refer(6, 2, u"Session/folder/file"), Messages::FullBackupRequired.code);
}

TEST_F(Archive2Storage, RefusesReferencesToFoldersThatLostTheirItems) {
    ASSERT_FALSE(Backup(1));
    BackUpFolder(2);
    // Is looked up before the reference adds units of its own; the position stays valid, as those
    // come behind it.
    const size_t items = memory_->Load(kMetadata).rfind("\x77\x14");  // the last unit
    ASSERT_EQ(Refer(3, 2, u"Session/folder"), 0u);
    std::string metadata = memory_->Load(kMetadata);
    metadata[items] = 0;
    memory_->Store(kMetadata, metadata);

    // Goes through backup 3, which only refers to the folder of backup 2. The damage has to be
    // found at the end of that chain, while backup 1 isn't affected by it.
    EXPECT_EQ(Refer(4, 3, u"Session/folder"), Messages::MetadataReadError.code);
    EXPECT_EQ(Refer(4, 1, u"Session/file"), 0u);
}

TEST_F(Archive2Storage, DeletesNothingOfArchivesWithSimilarNames) {
    for (const char16_t* const name : {u"~site", u"site~", u"site"}) {
        // The loop ends with "site", so the deletion below concerns that one. Its neighbours have
        // a tilde where temporary names have one, and must not be taken for leftovers.
        name_ = name;
        for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time));
    }
    ASSERT_FALSE(Delete({1}));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2}));
    for (const char16_t* const name : {u"~site", u"site~"}) {
        name_ = name;
        EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2}));
    }
}

// A new file would take the place of the first volume only.
TEST_F(Archive2Storage, LeavesMetadataInSeveralVolumesAsItIs) {
    memory_->VolumeSize = 500;
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time));
    const std::string metadata = memory_->Load(kMetadata);
    ASSERT_FALSE(Delete({1}));
    // The old metadata is still the beginning of the new, so the deletion was appended and nothing
    // was replaced.
    EXPECT_TRUE(memory_->Load(kMetadata).starts_with(metadata));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2}));
}

// The time is the seed, so a backup has the same bytes whenever it is made, and another time gives
// others. Random bytes can't be compressed, so the sizes that tests measure follow from the size
// given.
TreeItem MakeLargeBackup(int64_t time, size_t size) {
    std::mt19937 random(time);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = char(random());
    TreeItem backup = MakeBackup(time);
    backup.Blobs = {{{1, 1}, ToBuffer(bytes.data(), bytes.size())}};
    return backup;
}

TEST_F(Archive2Storage, FreesSpaceOnceNobodyReadsIt) {
    const TemporaryFolder archive;
    streams_ = CreateLocationStreamAccessor(OpenFolderLocation(archive.Path()), {});
    constexpr size_t kBlobSize = 5 << 20;
    const auto get_size = [&] {
        struct stat info;
        EXPECT_EQ(stat((archive.Path() / "site.qxf").c_str(), &info), 0);
        // Counts the blocks that are allocated, in units of 512 bytes, and not the length of the
        // file, which freeing space within it wouldn't change.
        return info.st_blocks * 512u;
    };
    std::vector<TreeItem> backups;
    for (const int64_t time : {1, 2, 3}) {
        backups.push_back(MakeLargeBackup(time, kBlobSize));
        ASSERT_FALSE(Backup(backups.back()));
    }

    auto reader = Open(MODE_READ);
    EXPECT_EQ(reader->Describe(), DescribeBackups(backups));
    ASSERT_FALSE(Delete({1}));
    // All three blobs, 15,728,640 bytes, are still there, as the reader was opened before the
    // deletion and goes on reading backup 1.
    EXPECT_GT(get_size(), 3 * kBlobSize);
    EXPECT_EQ(reader->Describe(), DescribeBackups(backups));
    reader.reset();

    ASSERT_FALSE(Delete({2}));
    // With the reader gone, the second deletion also frees what the first had to leave. One blob
    // of 5,242,880 bytes remains, well below the limit of 7,864,320.
    EXPECT_LT(get_size(), 3 * kBlobSize / 2);
    EXPECT_EQ(Describe(), DescribeBackups({backups.back()}));
}

// Mounts a disk of 3 MiB over the temporary folder. The base class is built first and destroyed
// last, so the folder exists before the mount and is removed after it. Mounting takes privileges;
// without them is_mounted is false. MNT_DETACH unmounts even while files are still open.
struct SmallDisk : TemporaryFolder {
    const bool is_mounted = mount("test", Path().c_str(), "tmpfs", 0, "size=3m") == 0;
    ~SmallDisk() {
        if (is_mounted) umount2(Path().c_str(), MNT_DETACH);
    }
};

TEST_F(Archive2Storage, DeletionsMakeRoomOnAFullDisk) {
    std::vector<TreeItem> backups;
    for (const int64_t time : {1, 2, 3}) backups.push_back(MakeLargeBackup(time, 1 << 20));
    for (const bool is_read : {false, true}) {
        SCOPED_TRACE(is_read);
        const SmallDisk disk;
        if (!disk.is_mounted) GTEST_SKIP() << "may not mount here";
        streams_ = CreateLocationStreamAccessor(OpenFolderLocation(disk.Path()), {});
        for (const int i : {0, 1}) ASSERT_FALSE(Backup(backups[i]));
        // Two backups of 1 MiB each fit. This file is as large as the whole disk, so its writing
        // fails, but only after it has taken all that was left.
        std::ofstream(disk.Path() / "others") << std::string(3 << 20, 'x');
        ASSERT_TRUE(Backup(backups[2]).FindByCode(Messages::DiskFull.code));

        auto reader = is_read ? Open(MODE_READ) : nullptr;
        // The reader has to have used the archive, and so depend on its data, before backup 1 is
        // deleted.
        if (reader) reader->GetResolver()->Find(SessionUid(1));
        ASSERT_FALSE(Delete({1}));
        if (reader) {  // the next backup frees it, once nobody reads
            // Still finds no room, as the reader may need the data of backup 1. It must also leave
            // that data intact, which the description below shows.
            ASSERT_TRUE(Backup(backups[2]).FindByCode(Messages::DiskFull.code));
            EXPECT_EQ(reader->Describe(), DescribeBackups(std::vector{backups[0], backups[1]}));
            reader.reset();
        }
        // Fits only into the room that backup 1 took, as the other file still fills the rest of
        // the disk.
        ASSERT_FALSE(Backup(backups[2]));
        EXPECT_EQ(Describe(), DescribeBackups(std::vector{backups[1], backups[2]}));
        EXPECT_FALSE(ArchiveApi::InputArchiveImpl(OpenForRead(kMetadata), OpenForRead(kData))
                         .HasDeletedSlices())
            << "or each backup would look for it";
    }
}

}  // namespace
}  // namespace VizOdiziv
