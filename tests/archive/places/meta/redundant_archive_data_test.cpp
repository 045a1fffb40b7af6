/*
 * The archive under test lies in two copies, site.qxf and site_dup.qxf, on in-memory streams that
 * can be killed, filled up or made to fail. Commit opens the archive anew, writes one record and
 * returns the error, if any; Read opens it read-only and returns the text of the last record.
 * Between those calls the tests damage one copy or both through streams_, then check what is
 * found, whether a further commit is accepted and whether the copies are alike again. Loops that
 * need a clean start put new streams into streams_.
 */
#include "archive/places/meta/redundant_archive_data.h"

#include <gtest/gtest.h>

#include "core/file/checked_operations.h"
#include "support/memory_streams.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;

const std::string kRecord = "\xA5\x76\xFE\xA8";  // so do the records of archives begin

class RedundantArchiveData : public testing::Test {
protected:
    using Data = AppArchiveDataWithRedundancy;

    Data Open(bool is_read_only = false, const Common::String& name = u"site") {
        return Data(streams_, OpenAppArchiveData(name, streams_, false), name, is_read_only);
    }

    // The archive identifier decides whether two copies belong together, so a test passes another
    // number to make a stranger's archive.
    void Write(Data& data, const std::string& text, uint8_t archive = 1) {
        const StreamDescription description{.Version = 4,
                                            .Kind = KIND_ARCHIVE_DATA,
                                            .Name = data.GetName(),
                                            .ArchiveId = {archive}};
        const auto writer = CreateStreamWriter(data.OpenForWrite(), description);
        Common::CheckedWrite(*writer, (kRecord + text).data(), kRecord.size() + text.size());
        Common::CheckedFlush(*writer);
    }

    // An error that converts to false means success. Opening is inside the lambda, so its failures
    // are returned too, and the data object is gone before the caller looks at the streams.
    Error Commit(const std::string& text) {
        return ThrownError([&] {
            Data data = Open();
            Write(data, text);
        });
    }

    // Four commits, the first of which is 10,000 bytes long and given back if that can be.
    void FreeFirstCommit() {
        for (const std::string& text :
             {std::string(10'000, 'a'), std::string("two"), std::string("three")})
            ASSERT_FALSE(Commit(text));
        // Not made with Commit, because FreeOldCommits is called on the object that wrote the last
        // commit.
        Data data = Open();
        Write(data, "four");
        data.FreeOldCommits();
    }

    // The last commit, or nothing without an archive.
    std::string Read() {
        Data data = Open(true);
        if (!data.Exists()) return "";
        StreamDescription description;
        const auto payload = OpenStreamReader(data.OpenForRead(), description);
        std::string text(description.DataSize, '\0');
        // The reader may give earlier commits too, while DataSize is the length of the last one,
        // so that one is read from the end backwards.
        payload->SeekEnd(-int64_t(text.size()));
        Common::CheckedRead(*payload, text.data(), text.size());
        return text.substr(kRecord.size());
    }

    // Those of 100 bytes before 300.
    void DeleteOldVolumes(const Common::String& name) {
        streams_->OpenStream(name, 0)->DeleteVolumes(
            [](const VolumeInfo& volume) { return volume.GetEnd() <= 300; });
    }

    void ExpectCopiesAlike() {
        EXPECT_EQ(streams_->Load(u"site.qxf"), streams_->Load(u"site_dup.qxf"));
    }

    std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
};

TEST_F(RedundantArchiveData, LosesNoCommitWheneverTheWriterDies) {
    for (const bool is_first : {true, false})
        for (const bool is_cut_late : {false, true}) {
            bool was_reached = true;
            // Moves the moment of death on by one until a commit gets through without reaching it.
            // Restart tells whether the writer was killed.
            for (uint64_t point = 0; was_reached; ++point) {
                SCOPED_TRACE(testing::Message() << is_first << is_cut_late << ' ' << point);
                streams_ = std::make_shared<MemoryStreams>();
                const std::string before = is_first ? "" : "one";
                if (!is_first) {
                    ASSERT_FALSE(Commit(before));
                }

                streams_->KillAfter(point);
                const bool is_committed = !Commit("two");
                was_reached = streams_->Restart();
                // The power is cut either now, before the first read, or after the second death
                // below.
                if (!is_cut_late) streams_->CutPower(point);
                const std::string found = Read();
                // A commit that reported success must be found. One that failed may be there or
                // not, but nothing else may be.
                ASSERT_TRUE(found == "two" || (found == before && !is_committed)) << found;

                // Another death, now while the copies are made alike.
                streams_->KillAfter(point / 2);
                Commit("three");
                streams_->Restart();
                streams_->CutPower(point);
                // With nothing found before, there is no commit that the second death could lose.
                if (found != "") {
                    ASSERT_TRUE(Read() == found || Read() == "three") << Read();
                }

                // Whatever the two deaths left behind, the archive must take a commit and have
                // equal copies afterwards.
                ASSERT_FALSE(Commit("four"));
                ASSERT_EQ(Read(), "four");
                ExpectCopiesAlike();
            }
        }
}

TEST_F(RedundantArchiveData, IsServedByTheCopyThatIsWhole) {
    ASSERT_FALSE(Commit("one"));
    ASSERT_FALSE(Commit("two"));
    const std::string whole = streams_->Load(u"site.qxf");
    // A copy that is gone, empty, cut early, one byte short or one byte too long; the loop below
    // adds copies of full length with one wrong bit.
    std::vector<std::optional<std::string>> damages{std::nullopt, "", whole.substr(0, 100),
                                                    whole.substr(0, whole.size() - 1), whole + "x"};
    const size_t archive_version = whole.size() - 16;
    for (const size_t i : {whole.find("two"), archive_version, whole.size() - 1}) {
        // Flips the lowest bit of one byte, so that "two" becomes "uwo". The length stays right,
        // and the damage shows in the contents alone.
        damages.emplace_back(whole)->at(i) ^= 1;
    }
    for (const Common::String name : {u"site.qxf", u"site_dup.qxf"})
        for (const auto& damage : damages) {
            streams_ = std::make_shared<MemoryStreams>();
            streams_->Store(u"site.qxf", whole);
            streams_->Store(u"site_dup.qxf", whole);
            if (damage)
                streams_->Store(name, *damage);
            else
                streams_->DeleteStream(name);
            EXPECT_EQ(Read(), "two");
            // The commit must also repair the damaged copy, which the comparison below checks.
            EXPECT_FALSE(Commit("three"));
            EXPECT_EQ(Read(), "three");
            ExpectCopiesAlike();
        }
}

// The last commit may be in either copy alone.
TEST_F(RedundantArchiveData, IsNotRebuiltFromAnOlderCopyAfterAFailedRead) {
    ASSERT_FALSE(Commit("one"));
    const std::string older = streams_->Load(u"site.qxf");
    ASSERT_FALSE(Commit("two"));
    const std::string whole = streams_->Load(u"site.qxf");
    for (const std::string& second : {whole, older}) {
        bool has_failed = true;
        for (int i = 0; has_failed; ++i) {
            streams_->Store(u"site.qxf", whole);
            streams_->Store(u"site_dup.qxf", second);
            std::map<std::string, int> reads;
            has_failed = false;
            streams_->OnCall = [&](const std::string& call) {
                // The first ten characters are "Read site." or "Read site_", so reads are counted
                // for each copy by itself, and read number i of either one fails.
                if (!call.starts_with("Read ") || reads[call.substr(0, 10)]++ != i) return;
                has_failed = true;
                throw Error(Messages::CannotReadFile);
            };
            ThrownError([&] {
                Data data = Open();
                // Failures are wanted during opening alone. The write that follows works again and
                // must not build on a wrong idea of which copy is newer.
                streams_->OnCall = nullptr;
                Write(data, "three");
            });
            streams_->OnCall = nullptr;
            // The new commit may have been added or refused, but the bytes of the last one must
            // still be there.
            EXPECT_TRUE(streams_->Load(u"site.qxf").starts_with(whole)) << i;
        }
    }

    // What can never be read again is replaced, unless the other copy has less.
    for (const std::string call_that_fails : {"Read site.qxf", "OpenForRead site.qxf"})
        for (const std::string& second : {whole, older}) {
            streams_->Store(u"site.qxf", whole);
            streams_->Store(u"site_dup.qxf", second);
            bool is_broken = true;
            streams_->OnCall = [&](const std::string& call) {
                // Once the broken file is deleted, its successor can be read, so a commit can
                // succeed by replacing it.
                if (call == "DeleteStream site.qxf") is_broken = false;
                if (is_broken && call.starts_with(call_that_fails))
                    throw Error(Messages::CannotReadFile);
            };
            // With an equal second copy the broken one is replaced and the commit succeeds. With
            // an older one the commit must fail, as replacing would lose "two".
            EXPECT_EQ(!Commit("three"), second == whole);
            streams_->OnCall = nullptr;
            EXPECT_TRUE(streams_->Load(u"site.qxf").starts_with(whole));
        }
}

// It may be the last one that is whole.
TEST_F(RedundantArchiveData, KeepsACopyThatCouldNotBeOpenedAtFirst) {
    const std::string names[] = {"site.qxf", "site_dup.qxf"};
    for (const int i : {0, 1}) {
        streams_ = std::make_shared<MemoryStreams>();
        ASSERT_FALSE(Commit("one"));
        const auto fail = [&](const std::string& failing_call) {
            // Captures by value: the string passed in is a temporary that is gone by the time the
            // streams call this.
            streams_->OnCall = [=](const std::string& call) {
                if (call.starts_with(failing_call)) throw Error(Messages::CannotReadFile);
            };
        };
        fail("OpenForRead " + names[i]);
        Data data = Open();
        // Replaces the first failure. Now the copy that was opened can't be read, and the other,
        // which couldn't be opened before, would work.
        fail("Read " + names[1 - i] + ' ');
        EXPECT_TRUE(ThrownError([&] { Write(data, "two"); }));
        data.RollBack();
        // Neither the failed write nor the rollback may delete the copy that failed at first.
        EXPECT_TRUE(streams_->DoesStreamExist(Common::Utf16FromUtf8(names[i])));
    }
}

// Both copies go on behind the commit, so both are rebuilt. What can't be read looks like a volume
// that is gone.
TEST_F(RedundantArchiveData, SurvivesAFailureWhileBothCopiesAreRebuilt) {
    for (const std::string failing_call : {"Read site.qxf", "Write site_dup.qxf"}) {
        bool has_failed = true;
        for (int i = 0; has_failed; ++i) {
            streams_ = std::make_shared<MemoryStreams>();
            ASSERT_FALSE(Commit("one"));
            for (const Common::String name : {u"site.qxf", u"site_dup.qxf"})
                Common::CheckedWrite(*streams_->OpenStream(name, 0)->OpenForWrite(), "cut", 3);
            Data data = Open();
            int calls = 0;
            streams_->OnCall = [&](const std::string& call) {
                // Counts matching calls and fails number i alone, so that the rebuilding meets one
                // failure and then goes on.
                if (call.starts_with(failing_call) && calls++ == i)
                    throw Error(Messages::FileNotFound);
            };
            // Opening for writing is enough to start the rebuilding. Nothing is committed, so
            // "one" must be found afterwards.
            ThrownError([&] { data.OpenForWrite(); });
            streams_->OnCall = nullptr;
            // True if call number i took place. The loop ends with the first i beyond the calls
            // that were made.
            has_failed = calls > i;
            data.RollBack();
            EXPECT_EQ(Read(), "one") << failing_call << ' ' << i;
            EXPECT_FALSE(Commit("two"));
        }
    }
}

// Where backups were deleted, volumes are gone.
TEST_F(RedundantArchiveData, IsRebuiltWithoutVolumesThatAreGone) {
    const struct {
        uint64_t volume_size;  // by now
        std::set<uint32_t> gone;
    } cases[] = {{100, {1, 2}}, {40, {3, 4, 5, 6}}, {130, {1}}, {250, {}}};
    for (const Common::String name : {u"site.qxf", u"site_dup.qxf"})
        for (const auto& c : cases) {
            const Common::String other = name == u"site.qxf" ? u"site_dup.qxf" : u"site.qxf";
            streams_ = std::make_shared<MemoryStreams>();
            streams_->VolumeSize = 100;
            ASSERT_FALSE(Commit(std::string(300, 'a')));
            ASSERT_FALSE(Commit("two"));
            DeleteOldVolumes(other);
            // Leaves the copy with the gaps as the sole source for the new one.
            streams_->DeleteStream(name);
            streams_->VolumeSize = c.volume_size;
            ASSERT_FALSE(Commit("three"));
            EXPECT_EQ(streams_->GetDeletedVolumes(name), c.gone);
            ASSERT_FALSE(Commit("four"));
            // Shows that the rebuilt copy serves without the one it was made from.
            streams_->DeleteStream(other);
            EXPECT_EQ(Read(), "four");
        }
}

TEST_F(RedundantArchiveData, EndsBehindVolumesThatAreGone) {
    streams_->VolumeSize = 100;
    ASSERT_FALSE(Commit(std::string(300, 'a')));
    ASSERT_FALSE(Commit("two"));
    for (const Common::String name : {u"site.qxf", u"site_dup.qxf"}) {
        DeleteOldVolumes(name);
        // More than ten volumes without a commit in them, so the last commit has to be found far
        // before the end of the file.
        const std::string cut(1100, 'x');
        Common::CheckedWrite(*streams_->OpenStream(name, 0)->OpenForWrite(), cut.data(),
                             cut.size());
    }
    EXPECT_EQ(Read(), "two");
    EXPECT_FALSE(Commit("three"));
    EXPECT_EQ(Read(), "three");
}

TEST_F(RedundantArchiveData, KeepsTheSpaceOfTheLastThreeCommitsAlone) {
    constexpr uint64_t kSize = 3 << 20;
    ASSERT_FALSE(Commit(std::string(kSize, 'a')));
    ASSERT_FALSE(Commit("two"));
    ASSERT_FALSE(Commit("three"));
    std::string expected = streams_->Load(u"site.qxf");
    {
        Data data = Open();
        Write(data, "four");
        data.FreeOldCommits();
    }
    // The first 64 bytes stay, and so does what lies from kSize on, where the later commits are.
    // The fourth commit follows behind these expected bytes.
    std::fill(expected.begin() + 64, expected.begin() + kSize, '\0');
    EXPECT_TRUE(streams_->Load(u"site.qxf").starts_with(expected));
    ExpectCopiesAlike();

    // Holes stay holes in a new copy, but for the first block that is copied.
    streams_->DeleteStream(u"site_dup.qxf");
    uint64_t freed = 0;
    streams_->OnCall = [&](const std::string& call) {
        const std::string hole = "Free site_dup.qxf ";
        if (call.starts_with(hole)) freed += std::stoull(call.substr(hole.size()));
    };
    ASSERT_FALSE(Commit("five"));
    streams_->OnCall = nullptr;
    // 3,145,728 - 1,048,576 - 128 = 2,097,024 bytes are freed in the new copy.
    EXPECT_EQ(freed, kSize - (1 << 20) - 2 * 64);
    EXPECT_EQ(Read(), "five");
    ExpectCopiesAlike();

    // A location may take the request for one to its last volume.
    streams_ = std::make_shared<MemoryStreams>();
    streams_->VolumeSize = 10'000;
    FreeFirstCommit();
    // This byte is in the first volume, which is not the last, so the request to free it had no
    // effect.
    EXPECT_EQ(streams_->Load(u"site.qxf").at(5000), 'a');
}

// A copy that was cut in its first commit has no end either.
TEST_F(RedundantArchiveData, IsNotBegunAnewWhenItsLastCommitsAreLost) {
    FreeFirstCommit();
    std::string damaged = streams_->Load(u"site.qxf").substr(0, 9000);
    for (const size_t lost : {0, 500}) {
        // The second pass puts 500 zeros behind the 9000 bytes, so the copies end in empty space
        // instead of at the cut.
        damaged.append(lost, '\0');
        for (const Common::String name : {u"site.qxf", u"site_dup.qxf"})
            streams_->Store(name, damaged);
        EXPECT_EQ(ThrownError([&] { Read(); }).GetCode(), 0x1650019u);
        // Both copies are damaged alike, and starting a new archive would destroy what may still
        // be recovered. The commit fails with the same error as the read and leaves the file as it
        // was.
        EXPECT_EQ(Commit("four").GetCode(), 0x1650019u);
        EXPECT_TRUE(streams_->Load(u"site.qxf") == damaged);
    }
}

TEST_F(RedundantArchiveData, LeavesTheFilesOfOthersAlone) {
    ASSERT_FALSE(Commit("one"));
    const std::string whole = streams_->Load(u"site.qxf");
    constexpr uint32_t kForeign = 0x1650010;

    // A backup of the agent itself; somebody may have backed up archives of ours.
    const std::string foreign = "HOST" + whole + "HOST";
    streams_->Store(u"site_dup.qxf", foreign);
    EXPECT_EQ(Read(), "one");
    // Reading can do without the second copy, but a commit would have to write over the foreign
    // file.
    EXPECT_EQ(Commit("two").GetCode(), kForeign);
    streams_->Store(u"site.qxf", foreign);
    streams_->Store(u"site_dup.qxf", whole);
    // A foreign file under the main name stops reading too, even though the second copy is whole.
    EXPECT_EQ(ThrownError([&] { Read(); }).GetCode(), kForeign);
    EXPECT_EQ(Commit("two").GetCode(), kForeign);
    EXPECT_EQ(streams_->Load(u"site.qxf"), foreign);

    // The second copy is no archive that could be opened. But one may have such a name.
    EXPECT_EQ(ThrownError([&] { Open(true, u"site_dup"); }).GetCode(), kForeign);
    for (const std::string text : {"one", "two"}) {
        // The name merely begins like that of a second copy. Two commits show that it can be
        // created and opened again.
        Data data = Open(false, u"site_dup2");
        Write(data, text);
    }

    // A second copy that is left from another archive is longer, but does not serve.
    streams_ = std::make_shared<MemoryStreams>();
    {
        Data data = Open();
        Write(data, "a long one", 2);
    }
    streams_->Store(u"site.qxf", whole);
    // The identifiers differ, so the greater length of the second copy must not make it look
    // newer.
    EXPECT_EQ(Read(), "one");
    EXPECT_FALSE(Commit("two"));
    ExpectCopiesAlike();
}

TEST_F(RedundantArchiveData, TakesBackWhatWasNotCommitted) {
    for (const std::string before : {"", "one"}) {
        streams_ = std::make_shared<MemoryStreams>();
        if (before != "") {
            ASSERT_FALSE(Commit(before));
        }
        Data data = Open();
        streams_->FillAfter(130);  // the main copy is whole then
        EXPECT_TRUE(ThrownError([&] { Write(data, "two"); }).FindByCode(0x40004));
        // The write reported an error, yet its commit is already whole in the main copy. That is
        // why RollBack has work to do.
        EXPECT_EQ(Read(), "two");
        data.RollBack();
        // Without an earlier commit, nothing may be left that counts as an archive.
        EXPECT_EQ(Read(), before);
        streams_->Restart();
        EXPECT_FALSE(Commit("three"));
    }
}

TEST_F(RedundantArchiveData, RefusesToWriteOverTheCommitOfAnother) {
    // The first pass opens before any archive exists, the second when one is already there.
    for (int i = 0; i < 2; ++i) {
        Data data = Open();
        // Another object commits after this one was opened, so what this one knows of the archive
        // is out of date.
        ASSERT_FALSE(Commit("one"));
        EXPECT_EQ(ThrownError([&] { Write(data, "two"); }).GetCode(), 0x1650008u);
        // Taking back the refused write must not take away the other's commit.
        data.RollBack();
        EXPECT_EQ(Read(), "one");
    }
}

}  // namespace
}  // namespace VizOdiziv
