// Backups of folders through sessions, as clients make them, with three threads on either way.

#include <fstream>

#include "archive/places/archive_place.h"
#include "backup_programs.h"
#include "core/text/strict_utf8.h"
#include "support/folder_session.h"

namespace {

using namespace VizOdiziv;
using std::filesystem::path;

// Times backups of directory trees made through folder sessions, beside other backup programs.
// OurSessions packs a storage and a password into the steps that the shared comparison calls,
// among them a backup and a restore. CompareDeletions backs up one changing tree eleven times with
// our sessions and with restic, then times the removal of two backups. Exceptions end in main,
// which prints the message and returns 1; the deletions are compared only where the shell finds
// restic.
constexpr char16_t kArchive2[] = u"Archive2";

Bench::Program OurSessions(const Common::String& storage, const std::string& password) {
    const uint32_t flag = storage == kArchive2 ? uint32_t{MODE_FLAG_NEW_FORMAT} : 0;
    const auto parameters = MakeFolderParameters(1, Common::ConvertFromUtf8(password));
    // Captures by value, as do the functions returned below, because they outlive this call and
    // its parameters.
    const auto open = [=](const path& archive, uint32_t mode) {
        return OpenFolderSession(archive, mode | flag, parameters, CreateStandardCanceller());
    };
    return {[](const path&) {},
            [=](const path& tree, const path& archive) {
                // Asked before the session opens, so that nothing it puts there counts. An empty
                // folder gets a backup with time 1, any other one with time 2 that builds on the
                // first. The restore below reads time 2, so it needs both.
                const bool is_first = std::filesystem::is_empty(archive);
                const auto session = open(archive, MODE_APPEND);
                FolderBackup backup{.Time = is_first ? 1 : 2, .Storage = storage};
                if (!is_first) backup.Previous = 1;
                BackUpFolder(*session, tree, backup);
                session->Close();
            },
            [=](const path& archive, const path& target) {
                RestoreFolder(*open(archive, MODE_READ), 2, target);
            }};
}

// Of many small files, one in a hundred of which changes from backup to backup.
void CompareDeletions() {
    constexpr int kFiles = 50'000, kBackups = 11;
    const TemporaryFolder tree, cache, archive, repository;
    setenv("RESTIC_PASSWORD", "password", true);
    // restic keeps its cache in a folder of its own here, so the user's cache neither helps nor
    // changes.
    setenv("XDG_CACHE_HOME", cache.Path().c_str(), true);
    const auto parameters = MakeFolderParameters(1, u"password");
    const auto open = [&](const path& folder, uint32_t mode) {
        return OpenFolderSession(folder, mode | MODE_FLAG_NEW_FORMAT, parameters,
                                 CreateStandardCanceller());
    };
    const auto run = [](const path& folder, const std::function<void()>& work) {
        return Bench::Seconds(Bench::Measure(folder, work)[0]);
    };

    run(repository.Path(), [&] { Bench::Execute("restic -q init -r \"$1\"", repository.Path()); });
    for (int backup = 1; backup <= kBackups; ++backup) {
        for (int file = 0; file != kFiles; ++file) {
            // A folder holds 100 files, and each later backup rewrites one in each folder: backup
            // 3 takes files 3, 103, 203 and so on, 500 in all.
            if (backup != 1 && file % 100 != backup) continue;
            const path folder = tree.Path() / std::to_string(file / 100);
            create_directory(folder);
            // The backup number at the end makes the rewritten text new. The stream is a temporary
            // that closes with the statement, so the text is written out before the backups read
            // it.
            std::ofstream(folder / std::to_string(file)) << std::string(500, 'x') << file << backup;
        }
        run(archive.Path(), [&] {
            const auto session = open(archive.Path(), MODE_APPEND);
            FolderBackup next{.Time = backup, .Storage = kArchive2};
            if (backup != 1) next.Previous = backup - 1;
            BackUpFolder(*session, tree.Path(), next);
            session->Close();
        });
        run(repository.Path(), [&] {
            Bench::Execute("cd \"$1\" && restic -q -r \"$2\" backup .", tree.Path(),
                           repository.Path());
        });
    }

    const auto delete_two = [&](const path& folder, const std::function<void(const path&)>& work) {
        // Each run deletes from a fresh copy, as the first would otherwise leave nothing for the
        // next. The copying is not timed.
        const TemporaryFolder copy;
        std::filesystem::copy(folder, copy.Path(), std::filesystem::copy_options::recursive);
        return run(copy.Path(), [&] { work(copy.Path()); });
    };
    Bench::PrintHead("11 backups of 50,000 files", "restic");
    Bench::Compare(
        "deleting two",
        [&] {
            return delete_two(archive.Path(), [&](const path& folder) {
                const auto session = open(folder, MODE_MODIFY);
                session->DeleteItems({1, 2});
                session->Close();
            });
        },
        [&] {
            return delete_two(repository.Path(), [](const path& folder) {
                // Of 11 snapshots the last 9 stay, so two go, and pruning also removes the data
                // that only they used.
                Bench::Execute("restic -q -r \"$1\" forget --keep-last 9 --prune", folder);
            });
        },
        3);
}

}  // namespace

int main() try {
    // The storage is fixed here, and the comparison supplies the password.
    for (const char16_t* const storage : {u"SqliteRanked", kArchive2})
        Bench::CompareWithOthers(std::bind_front(OurSessions, storage));
    if (std::system("command -v restic > /dev/null") == 0) CompareDeletions();
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
