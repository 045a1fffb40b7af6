#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>
#include <future>
#include <random>

#include "archive/items/open_parameters.h"
#include "archive/places/archive_place.h"
#include "archive/sessions/client/messages.h"
#include "archive/sessions/local/messages.h"
#include "archive/storages/messages.h"
#include "core/file/messages.h"
#include "core/process/command.h"
#include "support/disk_faults.h"
#include "support/document.h"
#include "support/folder_session.h"
#include "support/remote_folder_session.h"
#include "support/temp_directory.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

namespace fs = std::filesystem;
using Common::String;

// More of everything that is done at random moments, as SESSION_TEST_ROUNDS=20 says.
int GetRounds() {
    const char* const rounds = getenv("SESSION_TEST_ROUNDS");
    return rounds ? std::max(1, atoi(rounds)) : 1;
}

std::string RunCommand(const std::string& command) {
    std::string output;
    Common::RunCommandCaptureOutput(output, command + " 2>&1");
    return output;
}

std::string Compare(const fs::path& one, const fs::path& other) {
    return RunCommand("diff -r --no-dereference '" + one.string() + "' '" + other.string() + "'");
}

// Archives of folders, with what opens them as the parameter.
struct TestedArchive {
    const char* Name;
    decltype(&OpenFolderSession) Open;
    uint32_t ModeFlag = 0;
    String Storage = u"SqliteRanked";
};
const auto g_tested_archives = testing::Values(
    TestedArchive{"RankedInAFolder", &OpenFolderSession},
    TestedArchive{"ArchiveFormatInAFolder", &OpenFolderSession, MODE_FLAG_NEW_FORMAT, u"Archive2"},
    TestedArchive{"RankedOnAnotherAgent", &OpenRemoteFolderSession});

// For cases in which the copies on this machine may differ from the archive.
const auto g_online_archive = testing::Values(TestedArchive{
    "ArchiveFormatOnline", &OpenOnlineFolderSession, MODE_FLAG_NEW_FORMAT, u"Archive2"});

std::string GetArchiveName(const testing::TestParamInfo<TestedArchive>& info) {
    return info.param.Name;
}

class SessionTest : public testing::TestWithParam<TestedArchive> {
protected:
    SessionTest() {
        fs::create_directory(archive_);
        fs::create_directory(source_);
    }

    std::shared_ptr<ArchiveSession> Open(uint32_t mode) const {
        return GetParam().Open(archive_, mode | GetParam().ModeFlag, parameters_, canceller_);
    }

    void WriteSource(const fs::path& name, size_t size, bool is_text = true) {
        std::string data(size, '\0');
        for (char& byte : data) byte = is_text ? "some text"[random_() % 9] : char(random_());
        std::ofstream(source_ / name) << data;
    }
    void MakeSmallSource(int files = 20) {
        fs::create_directory(source_ / "folder");
        for (int i = 0; i < files; ++i)
            WriteSource((i % 2 ? "folder/" : "") + std::to_string(i), random_() % 20'000);
    }

    void BackUp(FolderBackup backup, uint32_t mode = MODE_APPEND) const {
        backup.Storage = GetParam().Storage;
        const auto session = Open(mode);
        BackUpFolder(*session, source_, backup);
        session->Close();
    }

    // What differs from the folder that was backed up at that time.
    std::string Restore(int64_t time, const fs::path& expected) const {
        const TemporaryFolder target;
        RestoreFolder(*Open(MODE_READ), time, target.Path());
        return Compare(expected, target.Path());
    }

    BackupTimes GetBackups() const {
        BackupTimes backups;
        const auto session = Open(MODE_READ);
        const auto items =
            session->SelectItems({{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
        for (; items->IsValid(); items->MoveNext()) backups.insert(items->GetUid().BackupTime);
        return backups;
    }

    const TemporaryFolder folder_;
    const TempDirectory temporary_;
    const fs::path archive_ = folder_.Path() / "archive", source_ = folder_.Path() / "source";
    ArchiveOpenParameters parameters_ = MakeFolderParameters(1);
    std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    std::mt19937 random_;
};

INSTANTIATE_TEST_SUITE_P(, SessionTest, g_tested_archives, GetArchiveName);

TEST_P(SessionTest, BringsFoldersBack) {
    fs::create_directories(source_ / "a" / "\\back\\slash" / "empty");
    fs::create_symlink("../nowhere", source_ / "a" / "link");
    WriteSource("empty file", 0);
    WriteSource("a/\u4E16\u754C", 100);
    WriteSource("media", 6'000'000, false);
    WriteSource("a/large text", 9'000'000);
    for (int i = 0; i < 200; ++i) WriteSource("a/" + std::to_string(i), random_() % 100'000);
    std::ofstream(source_ / "postcard") << "Wish you were here.";
    WriteSource("caf\xE9", 10);  // in Latin-1
    fs::create_symlink("caf\xE9", source_ / "link to the caf\xE9");

    const struct {
        const char* what;
        ArchiveOpenParameters parameters;
    } cases[] = {{"plain", MakeFolderParameters()},
                 {"compressed", MakeFolderParameters(3)},
                 {"encrypted", MakeFolderParameters({}, u"secret")},
                 {"both", MakeFolderParameters(1, u"secret")}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        fs::remove_all(archive_);
        fs::create_directory(archive_);
        parameters_ = c.parameters;
        BackUp({.Time = 100});
        BackUp({.Time = 200, .Previous = 100});
        for (const int64_t time : {100, 200}) EXPECT_EQ(Restore(time, source_), "") << time;
        const std::string legible =
            RunCommand("grep -rl 'Wish you\\|postcard' '" + archive_.string() + "'");
        EXPECT_EQ(legible.empty(), !c.parameters.ReadOptions->Password.empty()) << legible;
    }
}

TEST_P(SessionTest, RestoresOverWhatIsThere) {
    for (const char* name : {"file", "other file"}) WriteSource(name, 100);
    for (const char* name : {"folder", "other folder"}) fs::create_directory(source_ / name);
    WriteSource("folder/file", 100);
    fs::create_symlink("folder", source_ / "link");
    BackUp({.Time = 1});

    const fs::path target = folder_.Path() / "target", outside = folder_.Path() / "outside";
    fs::create_directories(target);
    fs::create_directories(outside);
    fs::create_symlink(outside, target / "folder");
    fs::create_symlink("nowhere", target / "file");
    for (const char* name : {"other file", "other folder"})
        ASSERT_EQ(mkfifo((target / name).c_str(), 0600), 0);
    for (int i = 0; i != 2; ++i) {
        RestoreFolder(*Open(MODE_READ), 1, target);
        EXPECT_EQ(Compare(source_, target), "");
    }
    EXPECT_TRUE(fs::is_empty(outside));
}

TEST_P(SessionTest, PassesOverFilesThatVanishBeforeTheirTurn) {
    MakeSmallSource();
    WriteSource("large", 5'000'000);
    std::atomic<int> file = 0;
    BackUp({.Time = 1, .OnFile = [&] {
                if (file++ != 10) return;
                fs::remove(source_ / "large");
                fs::remove_all(source_ / "folder");
            }});
    const TemporaryFolder target;
    RestoreFolder(*Open(MODE_READ), 1, target.Path());
    for (const char* name : {"large", "folder"}) fs::remove_all(target.Path() / name);
    EXPECT_EQ(Compare(source_, target.Path()), "");
}

TEST_P(SessionTest, KeepsBackupsWhoseFilesOthersShare) {
    MakeSmallSource();
    parameters_ = MakeFolderParameters(1, u"secret");
    std::map<int64_t, fs::path> states;
    for (int64_t time = 1; time <= 10; ++time) {
        WriteSource("folder/" + std::to_string(random_() % 20), 100 * time);
        WriteSource("new" + std::to_string(time), 1000);
        WriteSource("changed", 100);
        fs::last_write_time(source_ / "changed", {});  // so neither its size nor this time tells
        fs::remove(source_ / ("new" + std::to_string(time - 3)));
        // The chains are 1 to 3, 4 to 6 and 7 to 10.
        const bool begins_chain = time == 4 || time == 7;
        FolderBackup backup{.Time = time};
        if (time != 1 && !begins_chain) backup.Previous = time - 1;
        BackUp(backup, begins_chain ? MODE_APPEND_NEW : MODE_APPEND);
        states[time] = folder_.Path() / std::to_string(time);
        fs::copy(source_, states[time], fs::copy_options::recursive);
    }

    {
        const auto session = Open(MODE_MODIFY);
        const BackupTimes deletable = session->GetDeletableVersions({4, 5, 6, 8});
        if (GetParam().ModeFlag == 0) {
            EXPECT_EQ(deletable, BackupTimes({4, 5, 6}));
            EXPECT_EQ(ThrownError([&] { session->DeleteItems({5}); }).GetCode(),
                      Messages::BackupsHaveDependents.code);
        } else {
            EXPECT_EQ(deletable, BackupTimes({4, 5, 6, 8}));
        }
        const ItemQuery folder{.What = {.BackupTime = 5, .Path = u"Session/files/folder"}};
        EXPECT_TRUE(session->SelectItems({{folder}})->IsValid());
        session->DeleteItems(deletable);
        if (GetParam().ModeFlag == 0) {
            EXPECT_FALSE(session->SelectItems({{folder}})->IsValid());
        }
        session->Close();
        for (const int64_t deleted : deletable) states.erase(deleted);
    }
    EXPECT_EQ(ThrownError([&] { Open(MODE_APPEND)->DeleteItems({1}); }).GetCode(),
              Messages::ArchiveOperationNotPermitted.code);
    BackUp({.Time = 11, .Previous = 10});
    states[11] = source_;

    BackupTimes expected;
    for (const auto& [time, state] : states) {
        expected.insert(time);
        EXPECT_EQ(Restore(time, state), "") << time;
    }
    EXPECT_EQ(GetBackups(), expected);
}

// Each backup shows the files of those before it, and has a key of its own where it is encrypted.
TEST_P(SessionTest, SharesFilesAmongBackupsThatAreStoredDifferently) {
    MakeSmallSource(5);
    WriteSource("large", 5'000'000);
    for (const char16_t* const password : {u"", u"secret"}) {
        fs::remove_all(archive_);
        fs::create_directory(archive_);
        int64_t time = 0;
        for (const std::optional<uint32_t> level : {std::optional<uint32_t>(), {3}, {}}) {
            parameters_ = MakeFolderParameters(level, password);
            BackUp(
                {.Time = ++time, .Previous = time == 1 ? std::nullopt : std::optional(time - 1)});
        }
        for (; time != 0; --time) EXPECT_EQ(Restore(time, source_), "") << time;
    }
}

TEST_P(SessionTest, CopiesFilesIntoASyntheticBackup) {
    MakeSmallSource();
    parameters_ = MakeFolderParameters(0);
    BackUp({.Time = 1});
    WriteSource("folder/1", 5000);
    parameters_ = MakeFolderParameters(3);
    BackUp({.Time = 2, .Previous = 1});

    parameters_ = MakeFolderParameters();
    parameters_.WriteOptions->CopiesReferencedItems = true;
    WriteSource("folder/3", 5'000'000);
    BackUp({.Time = 3, .Previous = 2}, MODE_APPEND_NEW);
    Open(MODE_MODIFY)->DeleteItems({1, 2});  // which stands without Close
    EXPECT_EQ(GetBackups(), BackupTimes{3});
    EXPECT_EQ(Restore(3, source_), "");
    parameters_ = MakeFolderParameters();
    BackUp({.Time = 4, .Previous = 3});
    EXPECT_EQ(Restore(4, source_), "");
}

class SetBackSessionTest : public SessionTest {};
INSTANTIATE_TEST_SUITE_P(, SetBackSessionTest, g_tested_archives, GetArchiveName);
INSTANTIATE_TEST_SUITE_P(Online, SetBackSessionTest, g_online_archive, GetArchiveName);

// By the provider, or because a copy takes over that lags behind.
TEST_P(SetBackSessionTest, GoesOnWhereTheLocationWasSetBack) {
    MakeSmallSource(5);
    BackUp({.Time = 1});
    const fs::path yesterday = folder_.Path() / "yesterday";
    fs::copy(archive_, yesterday);
    BackUp({.Time = 2});
    fs::remove_all(archive_);
    fs::rename(yesterday, archive_);
    BackUp({.Time = 3});
    EXPECT_EQ(GetBackups(), BackupTimes({1, 3}));
    EXPECT_EQ(Restore(1, source_), "");
    EXPECT_EQ(Restore(3, source_), "");
}

TEST_P(SessionTest, WritesNothingThatIsNotClosed) {
    MakeSmallSource();
    BackUp({.Time = 1});
    const auto size = [&] { return RunCommand("du -sb '" + archive_.string() + "'"); };
    const std::string size_before = size();
    BackUpFolder(*Open(MODE_APPEND), source_, {.Time = 2, .Storage = GetParam().Storage});
    EXPECT_EQ(GetBackups(), BackupTimes{1});
    EXPECT_EQ(ThrownError([&] { Restore(2, source_); }).GetCode(), Messages::ItemNotFound.code);
    EXPECT_EQ(size(), size_before);

    const auto session = Open(MODE_APPEND);
    const auto root = session->CreateItemWriter(GetParam().Storage, nullptr);
    EXPECT_TRUE(ThrownError([&] { session->Close(); })) << "an item is open";
}

#ifndef __SANITIZE_THREAD__  // it allows no threads in a child
class FaultySessionTest : public SessionTest {
protected:
    // Does the work with each kind of fault at many points, each time on the archive as it is now.
    void RunWithFaults(const std::function<void()>& work,
                       const std::function<void(DiskFault fault, bool is_successful)>& check) {
        const fs::path before = folder_.Path() / "before";
        fs::copy(archive_, before);
        const size_t step = 299 / GetRounds() + 1;
        for (const DiskFault fault : {DiskFault::KILL, DiskFault::FULL, DiskFault::POWER_CUT}) {
            bool was_reached = true;
            for (size_t point = size_t(fault); was_reached; point += step) {
                SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at " << point);
                fs::remove_all(archive_);
                fs::copy(before, archive_);
                const FaultyRun run = RunWithFault(fault, point, work);
                was_reached = run.was_reached;
                ASSERT_TRUE(RunInChild([&] { check(fault, run.is_successful); }));
            }
        }
    }
};

INSTANTIATE_TEST_SUITE_P(, FaultySessionTest, g_tested_archives, GetArchiveName);
INSTANTIATE_TEST_SUITE_P(Online, FaultySessionTest, g_online_archive, GetArchiveName);

TEST_P(FaultySessionTest, WritesABackupOrNothing) {
    MakeSmallSource();
    ASSERT_TRUE(RunInChild([&] {
        BackUp({.Time = 1});
        BackUp({.Time = 2, .Previous = 1});
    }));
    const fs::path old_source = folder_.Path() / "old source";
    fs::copy(source_, old_source, fs::copy_options::recursive);
    for (int i = 0; i < 5; ++i) WriteSource(std::to_string(2 * i), 30'000);

    RunWithFaults([&] { BackUp({.Time = 3, .Previous = 2}); },
                  [&](DiskFault fault, bool is_successful) {
                      const BackupTimes backups = GetBackups();
                      if (fault == DiskFault::FULL) {
                          EXPECT_EQ(is_successful, backups.contains(3)) << "as the client knows it";
                      }
                      EXPECT_EQ(backups.size(), backups.contains(3) ? 3u : 2u);
                      if (is_successful || backups.contains(3)) {
                          EXPECT_EQ(Restore(3, source_), "");
                      }
                      EXPECT_EQ(Restore(1, old_source), "");
                      EXPECT_EQ(Restore(2, old_source), "");
                      BackUp({.Time = 4, .Previous = 2});
                      EXPECT_EQ(Restore(4, source_), "");
                  });
}

TEST_P(FaultySessionTest, LeavesRoomOnAFullDisk) {
    MakeSmallSource(5);
    ASSERT_TRUE(RunInChild([&] { BackUp({.Time = 1}); }));
    const auto size = [&] { return RunCommand("cd '" + archive_.string() + "'; cat * | wc -c"); };
    const std::string size_before = size();
    WriteSource("large", 9'000'000, false);
    parameters_ = MakeFolderParameters();
    for (size_t point = 0;; point += 1 + point) {
        const FaultyRun run = RunWithFault(DiskFault::FULL, point, [&] { BackUp({.Time = 2}); });
        if (!run.was_reached) break;
        ASSERT_TRUE(run.is_successful || size() == size_before) << point;
    }
}

TEST_P(FaultySessionTest, DeletesNoOtherBackups) {
    MakeSmallSource(5);
    ASSERT_TRUE(RunInChild([&] {
        BackUp({.Time = 1});
        BackUp({.Time = 2}, MODE_APPEND_NEW);
        BackUp({.Time = 3, .Previous = 2});
    }));
    RunWithFaults(
        [&] {
            const auto session = Open(MODE_MODIFY);
            session->DeleteItems({1});
            session->Close();
        },
        [&](DiskFault, bool is_successful) {
            EXPECT_EQ(Restore(2, source_), "");
            EXPECT_EQ(Restore(3, source_), "");
            BackUp({.Time = 4, .Previous = 3});
            EXPECT_EQ(Restore(4, source_), "");
            BackupTimes expected{2, 3, 4};
            if (!is_successful && GetBackups().contains(1)) {
                expected.insert(1);
                EXPECT_EQ(Restore(1, source_), "");
            }
            EXPECT_EQ(GetBackups(), expected);
        });
}

// The programs in the documents get all files back without this one.
using DocumentedSessionTest = FaultySessionTest;

INSTANTIATE_TEST_SUITE_P(, DocumentedSessionTest,
                         testing::Values(TestedArchive{"Ranked", &OpenFolderSession}),
                         GetArchiveName);

TEST_P(DocumentedSessionTest, BringsFoldersBack) {
    for (const std::string name : {"archive_places", "stored_streams", "ranked_storage"})
        std::ofstream(folder_.Path() / (name + ".py"))
            << FindBlocks(ReadProjectFile("docs/" + name + ".md", false), "```python\n").at(0);
    fs::create_directories(source_ / "a" / "\\back\\slash" / "empty");
    WriteSource("a/\\back\\slash/\u4E16\u754C", 100);
    WriteSource("\xED\xA0\x80", 10);  // not valid UTF-8
    WriteSource("empty file", 0);
    WriteSource("media", 300'000, false);
    WriteSource("text", 300'000);

    const fs::path states = folder_.Path() / "states";  // by the times of their backups
    const auto begin = [&](const ArchiveOpenParameters& parameters) {
        parameters_ = parameters;
        for (const fs::path& folder : {archive_, states}) {
            fs::remove_all(folder);
            fs::create_directory(folder);
        }
    };
    const auto back_up = [&](const FolderBackup& backup, uint32_t mode = MODE_APPEND) {
        WriteSource("new", 100 + backup.Time);
        BackUp(backup, mode);
        const fs::path state = states / std::to_string(backup.Time);
        fs::create_directory(state);
        fs::copy(source_, state / "files", fs::copy_options::recursive);
    };
    const auto check = [&] {
        EXPECT_EQ(RunCommand("cd '" + folder_.Path().string() +
                             "'; rm -rf streams files; mkdir streams files;"
                             "python3 archive_places.py archive/site.qxf streams >log &&"
                             "PASSWORD=secret python3 ranked_storage.py streams files >log;"
                             "diff -r states files"),
                  "");
    };

    begin(MakeFolderParameters(3));
    ASSERT_TRUE(RunInChild([&] {
        back_up({.Time = 100});
        back_up({.Time = 300, .Previous = 100});
        back_up({.Time = 250}, MODE_APPEND_NEW);  // the clock was set back
        back_up({.Time = 200}, MODE_APPEND_NEW);
        const auto session = Open(MODE_MODIFY);
        session->DeleteItems({250});
        session->Close();
        fs::remove_all(states / "250");
    }));
    ASSERT_TRUE(RunWithFault(DiskFault::KILL, 150, [&] { back_up({.Time = 400}); }).was_reached);
    check();

    begin(MakeFolderParameters(1, u"secret"));
    back_up({.Time = 100});
    check();
}
#endif

// Sessions that are used, cancelled, and dropped because a thread of the client fails.
TEST_P(SessionTest, CanEndAtAnyMoment) {
    MakeSmallSource();
    const auto start = std::chrono::steady_clock::now();
    BackUp({.Time = 1});
    EXPECT_EQ(Restore(1, source_), "");
    const auto usual_time = std::chrono::steady_clock::now() - start;

    // Small batches, so that somebody always waits.
    parameters_.SessionOptions = {{"BackupBatchQueueLimit", uint64_t{1}},
                                  {"BackupBatchSizeLimit", uint64_t{10'000}}};
    BackupTimes expected{1};
    for (int64_t time = 2; time < 20 * GetRounds(); ++time) {
        canceller_ = CreateStandardCanceller();
        const auto delay = usual_time * (random_() % 1000) / 1000;
        std::future<void> cancelling;
        std::atomic<int> files_left = 1000;
        if (time % 3 == 0)
            files_left = random_() % 20;
        else
            cancelling = std::async(std::launch::async, [&] {
                std::this_thread::sleep_for(delay);
                canceller_->Cancel();
            });
        const Common::Error error = ThrownError([&] {
            BackUp({.Time = time,
                    .Previous = time % 2 ? std::optional(1) : std::nullopt,
                    .OnFile = [&] {
                        if (files_left-- == 0) throw Common::Error(Messages::Canceled);
                    }});
            expected.insert(time);
            const TemporaryFolder target;
            RestoreFolder(*Open(MODE_READ), time, target.Path());
        });
        EXPECT_TRUE(!error || error.FindByCode(Messages::Canceled.code))
            << Common::Utf8FromUtf16(error.GetMessage());
    }
    canceller_ = CreateStandardCanceller();
    EXPECT_EQ(GetBackups(), expected);
    for (const int64_t time : expected) EXPECT_EQ(Restore(time, source_), "") << time;

    const fs::directory_iterator threads("/proc/self/task");
    EXPECT_LT(std::distance(begin(threads), end(threads)), 30) << "some wait in the pool";
}

}  // namespace
}  // namespace VizOdiziv
