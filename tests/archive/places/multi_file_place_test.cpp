/*
 * Drives an archive that keeps each stream in a file of its own, beside a main file and a second
 * copy of the metadata, through backups, deletions, deaths of the writer and disturbed disks. Each
 * test opens places over the one in-memory disk in streams_, lets them write and commit, and opens
 * new places to see what a later program would find. A place that is already open goes on to show
 * the state it was opened with. Failures are injected through the disk: its OnCall hook sees calls
 * by name and may throw or change files, and other switches fill it, kill the writer or cut the
 * power.
 */
#include "archive/places/multi_file_place.h"

#include <gtest/gtest.h>

#include <map>

#include "archive/places/meta/archive_meta.h"
#include "archive/places/meta/stream_format.h"
#include "archive/places/single_file_place.h"
#include "archive/places/stream_names.h"
#include "core/common/error_text.h"
#include "core/file/checked_operations.h"
#include "support/memory_streams.h"
#include "support/place_backup.h"
#include "support/thrown_error.h"
#include "support/watched_canceller.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

// Others may be reading the archive: then nobody gets it alone.
struct TestLock final : ArchiveLock {
    explicit TestLock(bool readers) : has_readers(readers) {}
    // A place may only try for the exclusive lock, because waiting for it would block behind
    // readers.
    void Lock(uint32_t kind) override { EXPECT_NE(kind, uint32_t{EXCLUSIVE_LOCK}); }
    bool TryLock(uint32_t kind, Common::Error*) override {
        return kind != EXCLUSIVE_LOCK || !has_readers;
    }
    const bool has_readers;
};

class MappingPlace : public testing::Test {
protected:
    using Contents = std::map<String, std::string>;

    // Each place gets a lock of its own that knows nothing of other places, so two of them can
    // write at once like programs on different machines. Whether there are readers is just what
    // the caller says.
    std::unique_ptr<ArchivePlace> Open(uint32_t mode, const String& name = u"site",
                                       bool has_readers = false) {
        return CreateMappingArchivePlace(OpenAppArchiveData(name, streams_, false), name, streams_,
                                         std::make_unique<TestLock>(has_readers), mode);
    }

    // An empty error, which counts as false, means that the backup was committed. The place is
    // gone when this returns, so nothing but the files carries over to the next call.
    Error Backup(const std::string& text) {
        return ThrownError([&] { WriteBackup(*Open(MODE_APPEND), text); });
    }

    // Leaves a commit whose space the next one gives back.
    void BackupBehindOldCommit(const std::string& text) {
        const auto commit = [&](const String& value) {
            const auto place = Open(MODE_APPEND);
            place->SetStorageProperty(u"key", value);
            WriteBackup(*place, text);
        };
        commit(String(5000, u'x'));
        commit(u"");
        commit(u"");
    }

    // Takes a copy of the whole disk, so that two states can be compared by names and contents at
    // once.
    Contents GetFiles() {
        Contents files;
        for (const String& name : streams_->GetNames()) files[name] = streams_->Load(name);
        return files;
    }

    // Stands for the disk. Tests put a new one here to start empty, which also drops the hook and
    // the limits set on the old one.
    std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
};

TEST_F(MappingPlace, KeepsStreamsUnderTheirNames) {
    CommitBackup(*Open(MODE_MODIFY));  // makes no archive, for one may be there that a share misses
    EXPECT_EQ(ThrownError([&] { Open(MODE_READ); }).GetCode(), 0x1650011u);
    ASSERT_FALSE(Backup("one"));
    // Opened before the second backup, this place must go on to read "one", both while the other
    // writes and after it has committed.
    const auto reader = Open(MODE_READ);
    {
        const auto place = Open(MODE_APPEND);
        place->SetStorageProperty(u"key", u"value");
        const auto writer = place->OpenForWrite(u"new", STREAM_OLD_FORMAT);
        // A stream does not exist until its end is written. Then its own place can read it, before
        // any commit.
        EXPECT_FALSE(place->DoesExist(u"new"));
        WriteStream(*writer, "two");
        EXPECT_EQ(ReadStream(*place, u"new"), "two");
        // What is written behind the end of a stream is not lost, but refused.
        EXPECT_TRUE(ThrownError([&] { WriteStream(*writer, "three"); }));
        WriteStream(*place->OpenForReadWrite(u"log", 0), "two");
        EXPECT_EQ(ReadStream(*reader, u"new"), "one");
        CommitBackup(*place);
        // A place commits once; after that it has to be opened anew.
        EXPECT_EQ(ThrownError([&] { CommitBackup(*place); }).GetCode(), 0x15E0025u);
    }
    EXPECT_EQ(ReadStream(*reader, u"new"), "one");

    const auto place = Open(MODE_READ);
    EXPECT_EQ(ReadStream(*place, u"new"), "two");
    const std::string log = ReadStream(*place, u"log");  // with the old end within
    // A log is extended in place, unlike "new", which gets another file. So the old text, its end
    // and the new text follow each other.
    EXPECT_TRUE(log.starts_with("one") && log.ends_with("two"));
    EXPECT_EQ(place->FindStorageProperty(u"key"), u"value");
    EXPECT_FALSE(place->CheckDataIntegrity(u"log"));
    EXPECT_EQ(ThrownError([&] { place->OpenForRead(u"old", 0); }).GetCode(), 0x1650005u);
    // Each way to change the archive is refused with the same code in a place opened for reading.
    for (const auto& change : std::vector<std::function<void()>>{
             [&] { place->OpenForWrite(u"x", STREAM_OLD_FORMAT); },
             [&] { place->OpenForReadWrite(u"log", 0); }, [&] { place->Delete(u"log"); },
             [&] { place->DeleteAll(); }, [&] { place->Commit({}, true); }})
        EXPECT_EQ(ThrownError(change).GetCode(), 0x15E0006u);
}

TEST_F(MappingPlace, OnlyAddsToTheEndOfAStream) {
    ASSERT_FALSE(Backup("one"));
    const auto place = Open(MODE_APPEND);
    {
        const auto writer = place->OpenForReadWrite(u"log", 0);
        // The first writer is still alive and holds the stream. The end of the block lets go of
        // it, so that the log can be opened again below.
        EXPECT_EQ(ThrownError([&] { place->OpenForReadWrite(u"log", 0); }).GetCode(), 0x1650013u);
        // Going back has no effect: "two" still lands behind "one". The truncation does not throw,
        // but leaves an error in the writer that has to be fetched.
        writer->Rewind();
        WriteStream(*writer, "two");
        writer->Truncate(0);
        EXPECT_TRUE(writer->TakeError());
    }
    const std::string log = ReadStream(*place, u"log");
    EXPECT_TRUE(log.starts_with("one") && log.ends_with("two"));

    // Another machine doesn't see the lock.
    const auto writer = place->OpenForReadWrite(u"log", 0);
    // This place has its own lock, so it extends the log although the writer above is open. That
    // writer must notice that the log has grown before it adds "four" at the wrong spot, and the
    // finished backup stays readable.
    ASSERT_FALSE(Backup("three"));
    const Error error = ThrownError([&] { WriteStream(*writer, "four"); });
    EXPECT_TRUE(error.FindByCode(0x1650008));
    place->Close();
    EXPECT_EQ(ReadBackup(*Open(MODE_READ)), "three");
}

TEST_F(MappingPlace, CommitsNothingThatAFlushHasLost) {
    ASSERT_FALSE(Backup("one"));
    const auto place = Open(MODE_APPEND);
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("Flush")) throw Error(Messages::CannotWriteFile);
    };
    EXPECT_TRUE(ThrownError([&] { WriteStream(*place->OpenForReadWrite(u"log", 0), "two"); }));
    streams_->OnCall = nullptr;
    // The disk works again, but what the failed flush should have saved may be gone. A later flush
    // that succeeds proves nothing about those bytes, so the place refuses to go on with the log.
    EXPECT_TRUE(ThrownError([&] { WriteStream(*place->OpenForReadWrite(u"log", 0), "three"); }));
}

TEST_F(MappingPlace, LosesNothingWheneverTheWriterDies) {
    // At each call, and within some writes. The power is cut with the first death or the second.
    for (const auto& [step, is_cut_late] :
         {std::pair{5, false}, std::pair{1, true}, std::pair{37, false}, std::pair{41, true}}) {
        bool was_reached = true;
        for (uint64_t point = 0; was_reached; point += step) {
            SCOPED_TRACE(testing::Message() << step << ' ' << is_cut_late << ' ' << point);
            streams_ = std::make_shared<MemoryStreams>();
            BackupBehindOldCommit("one");
            // The last backup that succeeded or a later one, and whole.
            const auto check = [&](const std::set<std::string>& texts) {
                const Error error = ThrownError([&] {
                    const std::string text = ReadBackup(*Open(MODE_READ));
                    ASSERT_TRUE(texts.contains(text)) << text;
                });
                ASSERT_FALSE(error) << Common::Utf8FromUtf16(Common::ErrorToText(error));
            };

            uint64_t calls = 0;
            if (step <= 5)
                streams_->OnCall = [&](const std::string&) {
                    if (calls++ == point) streams_->KillAfter(0);
                };
            else
                streams_->KillAfter(point);
            std::set<std::string> texts{"two"};
            // A backup that failed may still have taken effect if the writer died late, so both
            // texts are right then. One that succeeded must be found.
            if (Backup("two")) texts.insert("one");
            // Where the point was not reached, the calls of the check below would go on counting
            // and kill the wrong one.
            streams_->OnCall = nullptr;
            was_reached = streams_->Restart();
            if (!is_cut_late) streams_->CutPower(point);
            check(texts);

            // Another death, now while the next writer puts in order what he found.
            streams_->KillAfter(point / 2);
            // If this one succeeds it alone may be found. If not, whatever was allowed before is
            // still allowed, and "three" as well.
            if (!Backup("three")) texts.clear();
            texts.insert("three");
            streams_->Restart();
            streams_->CutPower(point);
            check(texts);

            // It is not enough that the archive can be read after two deaths; it must take a new
            // backup, too.
            ASSERT_FALSE(Backup("four"));
            check({"four"});
        }
    }
}

TEST_F(MappingPlace, IsAsItWasAfterABackupThatFailed) {
    ASSERT_FALSE(Backup("one"));
    ASSERT_FALSE(Backup("two"));  // leaves the old "new", which goes at the next opening
    // This opening removes the replaced file, so that later openings have nothing to tidy up and
    // the comparisons below are exact. Left are the main file, its copy, the generation stream,
    // one log and one "new".
    Open(MODE_APPEND)->Close();
    const Contents files = GetFiles();
    EXPECT_EQ(files.size(), 5u);

    Open(MODE_APPEND)->OpenForWrite(u"x", STREAM_OLD_FORMAT);  // and nothing more
    EXPECT_EQ(GetFiles(), files);
    bool was_reached = true;
    // The disk takes seven bytes more in each round until the backup fits. Up to then it has to
    // fail, and the log must be back at its old length with no new file left over.
    for (uint64_t size = 0; was_reached; size += 7) {
        streams_->FillAfter(size);
        const bool is_committed = !Backup("three");
        was_reached = streams_->Restart();
        EXPECT_EQ(is_committed, !was_reached);
        Contents left = GetFiles();
        // The generation stream may change even when a backup fails, so it is left out of the
        // comparison.
        if (was_reached) left[u"site_gen.qxf"] = files.at(u"site_gen.qxf");
        EXPECT_EQ(left == files, was_reached) << size;
    }
}

TEST_F(MappingPlace, FreesOldCommits) {
    // Skips the first 64 bytes and looks for 4000 zeros, less than the large old commit takes up.
    const auto is_freed = [&](const String& name) {
        return streams_->Load(name).substr(64).starts_with(std::string(4000, '\0'));
    };
    BackupBehindOldCommit("one");
    EXPECT_FALSE(is_freed(u"site.qxf"));
    const auto reader = Open(MODE_READ);
    ASSERT_FALSE(Backup("two"));
    EXPECT_TRUE(is_freed(u"site.qxf") && is_freed(u"site_dup.qxf"));
    // The space of the old commit is given back while this reader is open, and it still finds its
    // stream.
    EXPECT_EQ(ReadBackup(*reader), "one");

    // Where no holes can be made all goes on, and they are made later.
    streams_ = std::make_shared<MemoryStreams>();
    BackupBehindOldCommit("one");
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("Free")) throw Error(Messages::NotSupported);
    };
    ASSERT_FALSE(Backup("two"));
    streams_->OnCall = nullptr;
    EXPECT_FALSE(is_freed(u"site.qxf"));
    ASSERT_FALSE(Backup("three"));
    EXPECT_TRUE(is_freed(u"site.qxf") && is_freed(u"site_dup.qxf"));
}

TEST_F(MappingPlace, IsOpenedWhileOthersCommit) {
    bool was_reached = true;
    for (int point = 0; was_reached; ++point) {
        streams_ = std::make_shared<MemoryStreams>();
        const auto back_up = [&](const std::string& text) {
            // Says that there are readers, for one is just opening the archive, so this writer
            // doesn't get it alone.
            const auto place = Open(MODE_APPEND, u"site", true);
            place->SetStorageProperty(u"key", String(5000, u'x'));
            WriteBackup(*place, text);
        };
        back_up("one");
        int calls = 0;
        streams_->OnCall = [&](const std::string&) {
            // The two backups make calls themselves and come back here. The counter is past the
            // point by then, so they return at once instead of starting further backups.
            if (calls++ != point) return;
            back_up("two");
            back_up("three");
        };
        std::string text;
        const Error error = ThrownError([&] { text = ReadBackup(*Open(MODE_READ)); });
        EXPECT_FALSE(error) << point << ' ' << Common::Utf8FromUtf16(Common::ErrorToText(error));
        // Both backups run within a single call of the reader, so it can see the state before or
        // after them, but never "two".
        EXPECT_TRUE(text == "one" || text == "three") << point << ' ' << text;
        was_reached = calls > point;
    }
}

// Then one copy of the metadata may name files that the copied archive lacks.
TEST_F(MappingPlace, IsOpenedAfterItWasCopiedDuringACommit) {
    {
        const auto place = Open(MODE_APPEND);
        WriteStream(*place->OpenForWrite(u"old", STREAM_OLD_FORMAT), "old");
        CommitBackup(*place);
    }
    const Contents first = GetFiles();
    ASSERT_FALSE(Backup("one"));
    const Contents before = GetFiles();
    {
        const auto place = Open(MODE_APPEND);
        place->Delete(u"old");
        place->SetStorageProperty(u"is newer", u"");
        WriteBackup(*place, "two");
    }
    const Contents after = GetFiles();
    // Builds a disk as a copy program would leave it: the files of one moment, with those in late
    // taken from after the next commit, and without those whose name contains lost.
    const auto copy = [&](const Contents& files, const std::set<String>& late, const String& lost) {
        streams_ = std::make_shared<MemoryStreams>();
        for (const auto& [name, bytes] : files)
            if (name.find(lost) == name.npos)
                streams_->Store(name, late.contains(name) ? after.at(name) : bytes);
    };
    const auto is_newer = [&] { return Open(MODE_READ)->FindStorageProperty(u"is newer"); };

    const String log = std::ranges::find_if(before, [](const auto& file) {
                           return file.first.starts_with(u"site_log");
                       })->first;
    // Either the main file was copied late, or the second copy of the metadata and the log were.
    // In both cases the newer metadata names the "new" of backup "two", which the copied files
    // lack.
    for (const auto& late : std::vector<std::set<String>>{{u"site.qxf"}, {u"site_dup.qxf", log}}) {
        SCOPED_TRACE(late.size());
        copy(before, late, u"_old_");
        // The older commit is chosen although its "old" is gone as well. That stream is just
        // treated as deleted, since the newer metadata no longer has it.
        EXPECT_EQ(ReadBackup(*Open(MODE_READ)), "one");
        EXPECT_FALSE(Open(MODE_READ)->DoesExist(u"old"));
        Open(MODE_MODIFY)->Delete(u"log");  // and no commit follows
        EXPECT_EQ(ReadStream(*Open(MODE_READ), u"new"), "one");
        EXPECT_FALSE(Open(MODE_READ)->DoesExist(u"log"));

        copy(before, late, u"_old_");
        ASSERT_FALSE(Backup("three"));
        EXPECT_EQ(ReadBackup(*Open(MODE_READ)), "three");
        // The next backup makes both copies of the metadata equal again. Opening then has nothing
        // to decide and must not ask for the files of "new".
        EXPECT_EQ(streams_->Load(u"site.qxf"), streams_->Load(u"site_dup.qxf"));
        streams_->OnCall = [](const std::string& call) {
            EXPECT_FALSE(call.starts_with("DoesStreamExist site_new")) << "takes time";
        };
        Open(MODE_READ);

        // Where the older commit lacks something, too, or there is nothing at all.
        copy(before, late, u"_log_");
        // Without the log the older commit is incomplete, too, so there is no reason to go back to
        // it and the newer one wins.
        EXPECT_TRUE(is_newer());
        copy(first, late, u"-");
        EXPECT_TRUE(is_newer());
    }

    // Where the writer only died between the copies nothing is missing, whatever a bad share says.
    const auto file = std::ranges::find_if(after, [&](const auto& entry) {
        return entry.first.starts_with(u"site_new") && !before.contains(entry.first);
    });
    const std::string look_up = "DoesStreamExist " + Common::Utf8FromUtf16(file->first);
    copy(after, {}, u"?");
    streams_->Store(u"site_dup.qxf", before.at(u"site_dup.qxf"));
    streams_->OnCall = [&](const std::string& call) {
        EXPECT_FALSE(call.starts_with("DoesStreamExist site_log")) << "both name it";
    };
    EXPECT_TRUE(is_newer());
    streams_->OnCall = [&](const std::string& call) {
        // A failed question is not a "no". If it counted as one, a passing fault of the network
        // would throw away the newest commit.
        if (call == look_up) throw Error(Messages::CannotReadFile);
    };
    EXPECT_TRUE(is_newer());
    bool was_away = false;
    streams_->OnCall = [&](const std::string& call) {
        // The file is away for the first question and comes back with the next one about any
        // stream. One answer that it is missing must therefore not be enough to give up the newer
        // commit.
        if (call == look_up && !std::exchange(was_away, true))
            streams_->DeleteStream(file->first);
        else if (was_away && call.starts_with("DoesStreamExist"))
            streams_->Store(file->first, file->second);
    };
    EXPECT_TRUE(is_newer());
    EXPECT_TRUE(was_away);
}

// Such an archive comes from a tape.
TEST_F(MappingPlace, KeepsTheStreamsInTheMainFile) {
    const std::string text(10'000, 'x');
    WriteBackup(*CreateSingleStreamArchivePlace(
                    nullptr, OpenAppArchiveData(u"site", streams_, false),
                    std::make_unique<TestLock>(false), MODE_APPEND, u"", nullptr),
                text);
    for (int i = 0; i < 3; ++i) {
        const auto place = Open(MODE_APPEND);
        WriteStream(*place->OpenForWrite(u"x", STREAM_OLD_FORMAT), "");
        CommitBackup(*place);
    }
    // The main file holds both streams of the first backup here, one after the other. Four commits
    // in all are enough to free an old one, as in FreesOldCommits, and the payloads must not be
    // freed along with it.
    EXPECT_TRUE(streams_->Load(u"site.qxf").starts_with(text + text));
}

TEST_F(MappingPlace, CommitsNoBackupWhoseStreamsAreMissing) {
    const auto place = Open(MODE_APPEND);
    WriteStream(*place->OpenForWrite(u"new", STREAM_OLD_FORMAT), "one");
    // The file goes after it was written completely and before the commit, which therefore has to
    // look at the disk and can't rely on what the place remembers.
    streams_->DeleteStream(streams_->GetNames().at(0));
    EXPECT_EQ(ThrownError([&] { CommitBackup(*place); }).GetCode(), 0x1650019u);
}

TEST_F(MappingPlace, KnowsTheSizeOfABackupThatSavedSpace) {
    ASSERT_FALSE(Backup(std::string(10'000, 'x')));
    const Common::Guid id = NewGuid();
    const auto place = Open(MODE_APPEND);
    WriteStream(*place->OpenForWrite(u"new", STREAM_OLD_FORMAT), "");
    place->Commit(id, true);
    place->Close();
    // An empty stream replaces 10,000 bytes, so the archive needs less than before. Taken as an
    // unsigned difference, the size would wrap around to a huge number.
    EXPECT_LT(Open(MODE_READ)->GetBackupsAccessor()->GetBackupInfo(id).BackupSize, 10'000u);
}

TEST_F(MappingPlace, DeletesOnAFullDisk) {
    ASSERT_FALSE(Backup("one"));
    const auto place = Open(MODE_MODIFY);
    place->Delete(u"log");
    streams_->FillAfter(0);
    // The disk stays full to the end of the test. The first commit fails for lack of room and
    // counts as the one attempt, but the commit with false still goes through, and so does the
    // deletion.
    EXPECT_TRUE(ThrownError([&] { place->Commit({}, true); }).FindByCode(0x40004));
    EXPECT_EQ(ThrownError([&] { place->Commit({}, true); }).GetCode(), 0x15E0025u);
    place->Commit({}, false);
    place->Close();
    EXPECT_FALSE(Open(MODE_READ)->DoesExist(u"log"));
    EXPECT_EQ(ReadStream(*Open(MODE_READ), u"new"), "one");
}

TEST_F(MappingPlace, DeletesByWhatIsOnTheDisk) {
    ASSERT_FALSE(Backup("one"));
    streams_->OnCall = [&](const std::string& call) {
        // The writer dies when the main file is to be flushed. Its metadata is written by then and
        // outlives the process, but would not outlive a power cut.
        if (call == "Flush site.qxf") streams_->KillAfter(0);
    };
    const auto add = [&] {
        const auto place = Open(MODE_APPEND);
        WriteStream(*place->OpenForWrite(u"later", STREAM_OLD_FORMAT), "two");
        CommitBackup(*place);
    };
    EXPECT_TRUE(ThrownError(add));
    streams_->OnCall = nullptr;
    streams_->Restart();
    // For the sake of the later stream the older one goes.
    ASSERT_TRUE(Open(MODE_READ)->DoesExist(u"later"));
    // The metadata that names "later" has to be made durable before the file of "new" goes.
    // Otherwise the power cut would bring back the older metadata, whose stream is already
    // deleted.
    Open(MODE_MODIFY)->Delete(u"new");
    streams_->CutPower();
    EXPECT_EQ(ReadStream(*Open(MODE_READ), u"later"), "two");
}

TEST_F(MappingPlace, DeletesWhatNobodyReads) {
    ASSERT_FALSE(Backup("one"));
    const auto reader = Open(MODE_READ);
    ASSERT_FALSE(Backup("two"));
    const size_t count = GetFiles().size();
    // With readers about, the replaced file of "new" stays. The next opening gets the archive
    // alone and removes exactly that one.
    Open(MODE_APPEND, u"site", true);
    EXPECT_EQ(ReadStream(*reader, u"new"), "one");
    EXPECT_EQ(GetFiles().size(), count);
    Open(MODE_APPEND);
    EXPECT_EQ(GetFiles().size(), count - 1);

    // Deleted at once, though the metadata still has it: then the location is asked.
    Open(MODE_MODIFY)->Delete(u"log");
    EXPECT_FALSE(Open(MODE_READ)->DoesExist(u"log"));
    ASSERT_FALSE(Backup("three"));
    // The log starts anew: it is exactly "three", without the text and the end of the deleted one.
    EXPECT_EQ(ReadStream(*Open(MODE_READ), u"log"), "three");

    EXPECT_FALSE(Open(MODE_MODIFY)->DeleteAll());
    EXPECT_EQ(streams_->GetNames(), std::vector<String>{u"site.qxf"});

    ASSERT_FALSE(Backup("four"));
    const auto place = Open(MODE_APPEND);
    // The same place can be used for a backup after everything in it was deleted.
    place->DeleteAll();
    WriteBackup(*place, "five");
    EXPECT_EQ(ReadBackup(*Open(MODE_READ)), "five");
}

TEST_F(MappingPlace, DeletesAgainWhatIsStillListed) {
    ASSERT_FALSE(Backup("one"));
    ASSERT_FALSE(Backup("two"));
    const std::vector<String> names = streams_->GetNames();
    // The disk goes on listing these names after their files are deleted. Deleting "new" again as
    // part of everything must not fail because it is already gone.
    streams_->NamesStillListed = {names.begin(), names.end()};
    Open(MODE_MODIFY)->Delete(u"new");
    const auto place = Open(MODE_APPEND);
    place->DeleteAll();
    WriteBackup(*place, "three");
    EXPECT_EQ(ReadBackup(*Open(MODE_READ)), "three");
}

// The location may answer slowly: each time that a stream is looked up counts.
TEST_F(MappingPlace, LooksUpNoStreamMoreOftenThanNeeded) {
    ASSERT_FALSE(Backup("one"));
    const auto count = [&](const std::function<void()>& use) {
        size_t count = 0;
        streams_->OnCall = [&](const std::string& call) {
            // The space before the name keeps out other arguments, and "Stream" picks the calls
            // that look up or open a stream rather than work on an open one.
            count += call.find("Stream") != call.npos && call.find(" site_log_") != call.npos;
        };
        use();
        streams_->OnCall = nullptr;
        return count;
    };
    EXPECT_EQ(count([&] { ReadStream(*Open(MODE_READ), u"log"); }), 1u);
    EXPECT_EQ(count([&] { Open(MODE_READ)->GetSize(); }), 1u);
    EXPECT_EQ(count([&] { Backup("two"); }), 1u);
    // Deleting "new" is no reason to ask about the log at all.
    EXPECT_EQ(count([&] {
                  const auto place = Open(MODE_MODIFY);
                  place->Delete(u"new");
                  CommitBackup(*place);
              }),
              0u);
    EXPECT_EQ(count([&] { Open(MODE_MODIFY)->Delete(u"log"); }), 2u);
}

TEST_F(MappingPlace, DeletesNoStreamOfOthers) {
    ASSERT_FALSE(Backup("one"));
    ASSERT_FALSE(Backup("two"));
    // Somebody copies the main file. Its deleted stream, and all others, belong to the original.
    streams_->Store(u"copy.qxf", streams_->Load(u"site.qxf"));
    const Contents files = GetFiles();
    Open(MODE_MODIFY, u"copy")->DeleteAll();
    Contents left = GetFiles();
    // The copy names the files of "site", so its deletion must leave them alone, and it must not
    // gain a second copy of the metadata either.
    EXPECT_EQ(left.erase(u"copy_dup.qxf"), 0u);
    left[u"site_gen.qxf"] = files.at(u"site_gen.qxf");
    EXPECT_EQ(left, files);

    // Where an archive would have its generation stream there is another one, ours or not.
    WriteBackup(*Open(MODE_APPEND, u"web_gen"), "one");
    streams_->Store(u"shop_gen.qxf", std::string(5000, 'x'));
    WriteBackup(*CreateSingleStreamArchivePlace(
                    nullptr, OpenAppArchiveData(u"tape_gen", streams_, false),
                    std::make_unique<TestLock>(false), MODE_APPEND, u"", nullptr),
                streams_->Load(u"site_gen.qxf") + std::string(5000, 'x'));
    for (const String name : {u"web", u"shop", u"tape"})
        EXPECT_EQ(ThrownError([&] { Open(MODE_APPEND, name); }).GetCode(), 0x1650010u);
}

// Where case makes no difference "SITE" is "site". Elsewhere it may be a copy, which goes on to
// name the streams of the original, also where a share shows both and ignores the case of others.
TEST_F(MappingPlace, DeletesItsOwnStreamsHoweverItsNameIsSpelled) {
    const auto delete_as_site = [&] {
        const auto place = Open(MODE_MODIFY, u"SITE");
        place->Delete(u"new");
        CommitBackup(*place);
    };
    streams_->IgnoresCase = true;
    ASSERT_FALSE(Backup("one"));
    const size_t count = GetFiles().size();
    delete_as_site();
    // With one file system name for both spellings the streams are its own, and the file of "new"
    // goes.
    EXPECT_EQ(GetFiles().size(), count - 1);

    for (const bool is_seen_through_share : {false, true}) {
        streams_ = std::make_shared<MemoryStreams>();
        ASSERT_FALSE(Backup("one"));
        const Contents files = GetFiles();
        // Replaces the four letters of "site", which gives a full copy beside the first archive
        // whose metadata still names the files in small letters.
        for (const auto& [name, bytes] : files) streams_->Store(u"SITE" + name.substr(4), bytes);
        streams_->IgnoresCase = is_seen_through_share;
        delete_as_site();
        // Both spellings have to be told apart again, or the loads below could return the copy
        // instead of the files that must be unchanged.
        streams_->IgnoresCase = false;
        for (const auto& [name, bytes] : files) EXPECT_EQ(streams_->Load(name), bytes);
    }
}

// Some locations list deleted streams for a while.
TEST_F(MappingPlace, WaitsOnceForAFileThatIsOnlyListed) {
    ASSERT_FALSE(Backup("one"));
    int questions = 0;
    const auto place =
        CreateMappingArchivePlace(OpenAppArchiveData(u"site", streams_, false), u"site", streams_,
                                  std::make_unique<TestLock>(false), MODE_MODIFY,
                                  std::make_shared<WatchedCanceller>([&] { ++questions; }));
    for (const String& name : streams_->GetNames())
        if (name.starts_with(u"site_new_")) {
            streams_->DeleteStream(name);
            streams_->NamesStillListed.insert(name);
        }
    for (const bool is_first : {true, false}) {
        questions = 0;
        EXPECT_TRUE(ThrownError([&] { ReadStream(*place, u"new"); }));
        // The first read waits for the file to turn up. The second knows that this was in vain and
        // fails without waiting.
        EXPECT_EQ(questions != 0, is_first);
    }
}

TEST_F(MappingPlace, IsNotLedToFilesOfOthers) {
    const auto store_metadata = [&](const String& name) {
        ArchiveMeta meta(nullptr, [](const auto&) { return 0; });
        meta.GetStreamsMeta()->Create({u"x", name});
        // A stream marked as deleted is one that the next writer would remove from the disk, so a
        // name that leads elsewhere would cost somebody else a file.
        meta.GetStreamsMeta()->MarkDeleted(u"x");
        String real_name;
        const auto writer =
            CreateStreamWriter(streams_->CreateStream(u"site.qxf", 0, real_name),
                               DescribeStream(meta, u"site.qxf", KIND_ARCHIVE_DATA));
        meta.Save(*writer);
        Common::CheckedFlush(*writer);
    };
    for (const String name : {u"../x", u"..", u"a/x", u"/etc/x", u"arl:/../x"}) {
        store_metadata(name);
        // Reading is refused as well, and before any stream is touched, for the names are judged
        // at the opening.
        for (const uint32_t mode : {MODE_READ, MODE_APPEND, MODE_MODIFY})
            EXPECT_EQ(ThrownError([&] { Open(mode); }).GetCode(), 0x4000Du);
    }
    streams_->Store(u"site_x.zip", "photos");
    store_metadata(u"site_x.zip");
    // This name stays within the folder and begins like those of the archive, but lacks their
    // extension. The archive opens, and the file is left alone.
    Open(MODE_APPEND);
    EXPECT_TRUE(streams_->DoesStreamExist(u"site_x.zip"));
}

}  // namespace
}  // namespace VizOdiziv
