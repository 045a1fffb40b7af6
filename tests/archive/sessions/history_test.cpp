/*
 * Tests archives with random histories of backups, deletions and one possible damage. A History
 * keeps a source folder, the archive and a list of what each backup must contain. Step changes the
 * source and then does one thing to the archive, and Check lists and restores the backups and
 * compares them with that list. All choices come from one seeded generator, so a seed that fails
 * can be run again.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <random>
#include <sstream>

#include "archive/places/archive_place.h"
#include "core/common/error_text.h"
#include "core/text/strict_utf8.h"
#include "support/folder_session.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

namespace fs = std::filesystem;
using Common::String;

// The files below a folder by their paths, and the folders without a content.
using Tree = std::map<std::string, std::optional<std::string>>;

Tree ReadTree(const fs::path& folder) {
    Tree tree;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        // Makes the entry for folders too; it stays without a value, while an empty file gets an
        // empty string.
        std::optional<std::string>& content = tree[entry.path().lexically_relative(folder)];
        if (entry.is_directory()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        content.emplace(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
    return tree;
}

constexpr char kSecret[] = "Wish you were here.";  // how files begin

// An archive, and what it must hold.
class History {
public:
    // The folders and all choices for the whole history are made by the member initializers,
    // before these two lines run.
    History(unsigned seed, const String& storage) : random_(seed), storage_(storage) {
        fs::create_directory(archive_);
        fs::create_directory(source_);
    }

    // It takes time to get a key back from a password, and each session does it for many.
    int GetLength() const { return password_.empty() ? 20 : 5; }

    void Step() {
        ChangeSource();
        // Without a backup there is nothing to delete or damage, so the first step always backs
        // up. After that about six steps in ten do.
        const size_t action = backups_.empty() ? 9 : Pick(10);
        // Once the damage is done, a later 0 only changes the source.
        if (action == 0 && is_to_be_damaged_) return Damage();
        if (action < 4) return Delete();
        BackUp();
    }

    // Needs at least one backup, which the first step makes. Writing, deleting and reading must
    // each fail with another password.
    void TryWrongPassword() {
        if (password_.empty()) return;
        const String password = u"mistyped";
        EXPECT_TRUE(ThrownError([&] {
            const auto session = Open(MODE_APPEND_NEW, MakeFolderParameters({}, password));
            // Uses up a time that is not entered in backups_, so Check would report this backup if
            // it got into the archive.
            BackUpFolder(*session, source_, {.Time = ++time_, .Storage = storage_});
            session->Close();
        }));
        const auto& [time, backup] = *backups_.begin();
        EXPECT_TRUE(ThrownError([&] { Open(MODE_MODIFY, password)->DeleteItems({time}); }));
        // A backup without files may have nothing that needs the password, so its restore is
        // allowed to succeed.
        EXPECT_TRUE(backup.Files.empty() || ThrownError([&] {
                        const TemporaryFolder target;
                        RestoreFolder(*Open(MODE_READ, password), time, target.Path());
                    }));
    }

    // After damage it finds out what is left; anything else leaves all other backups as they are.
    void Check(bool was_damaged = false) {
        // Stays null if opening fails. Then listed is empty too, so the loop below does not use
        // it.
        std::shared_ptr<ArchiveSession> session;
        BackupTimes listed;
        ThrownError([&] {  // as when no backup is left
            session = Open(MODE_READ, password_);
            const auto items = session->SelectItems(
                {{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
            for (; items->IsValid(); items->MoveNext()) listed.insert(items->GetUid().BackupTime);
        });
        // Finds backups that were given up or refused and yet are in the archive.
        for (const int64_t time : listed) EXPECT_TRUE(backups_.contains(time)) << time;
        for (auto& [time, backup] : backups_) {
            SCOPED_TRACE(testing::Message() << "backup " << time);
            const bool is_listed = listed.contains(time);
            const Common::Error error =
                is_listed ? Restore(*session, time, backup.Files) : Common::Error();
            if (was_damaged) {
                // From here on a backup counts as whole only if it came back without an error. A
                // deleted one is not listed and becomes DAMAGED as well, which frees it from later
                // checks.
                backup.State = is_listed && !error ? WHOLE : DAMAGED;
            } else if (backup.State != DAMAGED) {
                // Deleted backups must be gone from the list, and whole ones must be in it.
                EXPECT_EQ(is_listed, backup.State == WHOLE);
                EXPECT_FALSE(error) << Common::Utf8FromUtf16(Common::ErrorToText(error));
            }
        }
        if (password_.empty()) return;
        // Files that are not empty begin with this text, so finding it in the archive means that
        // content was stored unprotected.
        for (const auto& [name, content] : ReadTree(archive_))
            EXPECT_EQ(content->find(kSecret), content->npos) << name;
    }

private:
    enum BackupState { WHOLE, DELETED, DAMAGED };
    struct Backup {
        Tree Files;
        // Backups that build on each other share a number. Numbers begin with 1, so 0 can mean
        // that there is no chain yet.
        uint64_t Chain;
        BackupState State = WHOLE;
    };

    size_t Pick(size_t count) { return random_() % count; }
    bool IsArchive2() const { return storage_ == u"Archive2"; }

    // ---- Folders

    void ChangeSource() {
        // Makes up to four changes. There are only six names in each folder, so a change often
        // hits something that exists.
        for (size_t i = Pick(5); i > 0; --i) {
            std::vector<fs::path> folders{source_};
            for (const auto& entry : fs::recursive_directory_iterator(source_))
                if (entry.is_directory()) folders.push_back(entry);
            // The order of a directory iterator is not fixed; without sorting, the same seed could
            // pick another folder.
            std::ranges::sort(folders);
            const fs::path path = folders[Pick(folders.size())] / std::to_string(Pick(6));
            // May take a whole tree with it, and lets a file become a folder or the reverse.
            fs::remove_all(path);
            const size_t kind = Pick(8);
            if (kind == 0) continue;
            if (kind == 1)
                fs::create_directory(path);
            else
                std::ofstream(path, std::ios::binary) << MakeContent();
        }
    }

    std::string MakeContent() {
        // The content depends on this number alone, so there are at most 60 different files.
        std::mt19937 random(Pick(60));  // so equal files occur
        constexpr size_t sizes[] = {0, 100, 3000, 20'000, 200'000};
        const size_t size = random() % (sizes[random() % std::size(sizes)] + 1);
        const bool is_text = random() % 2;
        // A file that is not empty holds the whole text even if size is smaller: for size 5 it has
        // 19 bytes.
        std::string content = size == 0 ? "" : kSecret;
        while (content.size() < size)
            content += is_text ? "some text"[random() % 9] : char(random());
        return content;
    }

    // What comes back is what was backed up, all of it without an error.
    Common::Error Restore(ArchiveSession& session, int64_t time, const Tree& files) {
        // A fresh folder, so nothing left by an earlier restore can hide a missing file.
        const TemporaryFolder target;
        const Common::Error error =
            ThrownError([&] { RestoreFolder(session, time, target.Path()); });
        const Tree restored = ReadTree(target.Path());
        for (const auto& [path, content] : restored) {
            const auto file = files.find(path);
            EXPECT_TRUE(file != files.end() && IsSame(file->second, content)) << path;
        }
        // An error excuses missing files, but never wrong ones: the loop above checks whatever was
        // restored.
        EXPECT_TRUE(error || restored.size() == files.size()) << "files are missing";
        return error;
    }

    // After bytes were overwritten, data stored without compression may come back changed and
    // unnoticed, so there the same size is enough. A file and a folder are never the same.
    bool IsSame(const std::optional<std::string>& one, const std::optional<std::string>& other) {
        return one == other || (has_changed_bytes_ && !always_compresses_ && one && other &&
                                one->size() == other->size());
    }

    // ---- The archive

    std::shared_ptr<ArchiveSession> Open(uint32_t mode, const ArchiveOpenParameters& parameters) {
        // The flag is multiplied by 0 or 1, so it is set for Archive2 only.
        return OpenFolderSession(archive_, mode | (IsArchive2() * MODE_FLAG_NEW_FORMAT), parameters,
                                 CreateStandardCanceller());
    }
    std::shared_ptr<ArchiveSession> Open(uint32_t mode, const String& password) {
        ArchiveOpenParameters parameters;
        parameters.ReadOptions.emplace().Password = password;
        // An empty password switches the protection off.
        parameters.WriteOptions.emplace().ArchiveProtection = {!password.empty(), password, 3};
        return Open(mode, parameters);
    }

    // Once the archive is damaged, any operation may fail.
    void ExpectSuccess(const Common::Error& error) {
        EXPECT_TRUE(!error || is_damaged_) << Common::Utf8FromUtf16(Common::ErrorToText(error));
    }

    void BackUp() {
        constexpr std::optional<uint32_t> levels[] = {1, 3, 0, {}};
        // The last entry has no level, and is left out when all data must be compressed.
        ArchiveOpenParameters parameters =
            MakeFolderParameters(levels[Pick(always_compresses_ ? 3 : 4)], password_);
        WriteOptions& options = *parameters.WriteOptions;
        // Keeps the key of earlier backups and changes it about once in eight times, so one
        // archive can hold data under several keys.
        if (key_.empty() || Pick(8) == 0) key_ = options.Backup.EncryptionKeyInfo;
        options.Backup.EncryptionKeyInfo = key_;

        FolderBackup backup{.Time = ++time_, .Threads = 1, .Storage = storage_};
        uint64_t chain = 0;
        // The map is sorted by time, so the latest whole backup wins. Damaged and deleted ones
        // cannot be built upon.
        for (const auto& [time, earlier] : backups_)
            if (earlier.State == WHOLE) {
                backup.Previous = time;
                chain = earlier.Chain;
            }
        const bool begins_chain = chain == 0 || Pick(4) == 0;
        // A new chain may still compare with the backup before it if it copies what it would refer
        // to. Otherwise it must not know that backup, as it has to stand alone.
        options.CopiesReferencedItems = begins_chain && Pick(2) == 0;
        if (begins_chain && !options.CopiesReferencedItems) backup.Previous.reset();

        // Leaves the session without Close, so nothing of this backup may remain. Never done with
        // the first, which the later steps need.
        const bool is_given_up = !backups_.empty() && Pick(8) == 0;
        const Common::Error error = ThrownError([&] {
            const auto session = Open(begins_chain ? MODE_APPEND_NEW : MODE_APPEND, parameters);
            BackUpFolder(*session, source_, backup);
            if (!is_given_up) session->Close();
        });
        ExpectSuccess(error);
        if (error || is_given_up) return;
        // Reached only after a commit. If the latest whole backup is in chain 2, a new chain gets
        // 3 and a continued one stays 2.
        backups_[time_] = {ReadTree(source_), chain + begins_chain};
    }

    void Delete() {
        BackupTimes asked, deletable;
        std::set<uint64_t> staying;
        // Asks for about two in three of the backups that are left; each of the others keeps its
        // chain.
        for (const auto& [time, backup] : backups_) {
            if (backup.State == DELETED) continue;
            if (Pick(3) != 0)
                asked.insert(time);
            else
                staying.insert(backup.Chain);
        }
        // Archive2 can delete any backup, the other storage only whole chains. If backups 1 and 2
        // form a chain and only 1 is asked for, the result is 1 with Archive2 and nothing
        // otherwise.
        for (const int64_t time : asked)
            if (IsArchive2() || !staying.contains(backups_[time].Chain)) deletable.insert(time);

        const Common::Error error = ThrownError([&] {
            const auto session = Open(MODE_MODIFY, password_);
            const BackupTimes found = session->GetDeletableVersions(asked);
            EXPECT_TRUE(found == deletable || is_damaged_);
            // Goes on with the answer of the archive, which may differ from the expected one after
            // damage.
            deletable = found;
            if (!deletable.empty()) session->DeleteItems(deletable);
            session->Close();
        });
        ExpectSuccess(error);
        if (error) return;
        // The entry stays, so that Check can see that the backup does not come back.
        for (const int64_t time : deletable) backups_[time].State = DELETED;
    }

    void Damage() {
        std::vector<fs::path> files;
        for (const auto& entry : fs::directory_iterator(archive_))
            if (entry.file_size() != 0) files.push_back(entry);
        if (files.empty() || is_damaged_) return;
        // As with the source folders, a fixed order lets a seed hit the same file again.
        std::ranges::sort(files);
        const fs::path file = files[Pick(files.size())];
        const size_t size = fs::file_size(file), position = Pick(size);
        is_damaged_ = true;
        if (Pick(2) == 0) {
            // Large files lose whole pages.
            fs::resize_file(file, size >= 4096 ? position / 4096 * 4096 : position);
        } else {
            has_changed_bytes_ = true;
            // Overwrites a single byte or up to 512, but not beyond the end, so the size of the
            // file stays as it was.
            const size_t length = Pick(2) == 0 ? 1 : std::min<size_t>(512, size - position);
            std::fstream stream(file, std::ios::binary | std::ios::in | std::ios::out);
            stream.seekp(position);
            stream << std::string(length, char(Pick(2) * random_()));
        }
        // Finds out at once which backups survived, before the next step relies on their states.
        Check(true);
    }

    const TemporaryFolder folder_;
    const fs::path archive_ = folder_.Path() / "archive", source_ = folder_.Path() / "source";
    // Has to stand before the members below that call Pick. Their order decides which number each
    // one gets, so moving one changes what every seed does.
    std::mt19937 random_;
    const String storage_;
    const bool always_compresses_ = Pick(2) == 0;  // so all data has checksums
    const bool is_to_be_damaged_ = Pick(3) != 0;
    const String password_ = Pick(2) == 0 ? u"" : u"secret";
    std::vector<uint8_t> key_;

    // By time, deleted and damaged ones included.
    std::map<int64_t, Backup> backups_;
    // Raised for each attempt, even one that fails or is given up, so no time is used twice.
    int64_t time_ = 0;
    bool is_damaged_ = false, has_changed_bytes_ = false;
};

class HistoryTest : public testing::TestWithParam<const char16_t*> {};

INSTANTIATE_TEST_SUITE_P(, HistoryTest, testing::Values(u"SqliteRanked", u"Archive2"),
                         [](const auto& info) { return Common::Utf8FromUtf16(info.param); });

// HISTORY_TEST_SEEDS="100 200" tries those from 100 to 199.
TEST_P(HistoryTest, BringsBackWhatWasBackedUp) {
    unsigned seed = 8, end = 11;  // a protected archive, and two without a password
    if (const char* const seeds = getenv("HISTORY_TEST_SEEDS"))
        std::istringstream(seeds) >> seed >> end;
    for (; seed < end; ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        History history(seed, GetParam());
        // Stops at the first step that fails, since later ones would only repeat its errors. Seeds
        // that follow then do no steps either.
        for (int step = 0; step < history.GetLength() && !HasFailure(); ++step) {
            SCOPED_TRACE(testing::Message() << "step " << step);
            history.Step();
            if (step == 0) history.TryWrongPassword();
            history.Check();
        }
    }
}

}  // namespace
}  // namespace VizOdiziv
