#include "archive/places/meta/redundant_archive_data.h"

#include <gtest/gtest.h>

#include "core/file/checked_operations.h"
#include "support/backup_streams.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;

const std::string kRecord = "\xA5\x76\xFE\xA8";  // so do the records of archives begin

class RedundantArchiveData : public testing::Test {
protected:
    using Data = AppArchiveDataWithRedundancy;

    Data Open(bool is_read_only = false) {
        return Data(streams_, OpenAppArchiveData(u"site", streams_, false), u"site", is_read_only);
    }

    void Write(Data& data, const std::string& text, uint8_t archive = 1) {
        const StreamDescription description{
            .Version = 4, .Kind = KIND_ARCHIVE_DATA, .Name = u"site.qxf", .ArchiveId = {archive}};
        const auto writer = CreateStreamWriter(data.OpenForWrite(), description);
        Common::CheckedWrite(*writer, (kRecord + text).data(), kRecord.size() + text.size());
        Common::CheckedFlush(*writer);
    }

    Error Commit(const std::string& text) {
        return ThrownError([&] {
            Data data = Open();
            Write(data, text);
        });
    }

    // The last commit, or nothing without an archive.
    std::string Read() {
        Data data = Open(true);
        if (!data.Exists()) return "";
        StreamDescription description;
        const auto payload = OpenStreamReader(data.OpenForRead(), description);
        std::string text(description.DataSize, '\0');
        payload->SeekEnd(-int64_t(text.size()));
        Common::CheckedRead(*payload, text.data(), text.size());
        return text.substr(kRecord.size());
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
                if (!is_cut_late) streams_->CutPower(point);
                const std::string found = Read();
                ASSERT_TRUE(found == "two" || (found == before && !is_committed)) << found;

                // Another death, now while the copies are made alike.
                streams_->KillAfter(point / 2);
                Commit("three");
                streams_->Restart();
                streams_->CutPower(point);
                if (found != "") {
                    ASSERT_TRUE(Read() == found || Read() == "three") << Read();
                }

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
    std::vector<std::optional<std::string>> damages{std::nullopt, "", whole.substr(0, 100),
                                                    whole.substr(0, whole.size() - 1), whole + "x"};
    for (const size_t i : {whole.find("two"), whole.size() - 20, whole.size() - 1}) {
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
            EXPECT_FALSE(Commit("three"));
            EXPECT_EQ(Read(), "three");
            ExpectCopiesAlike();
        }
}

TEST_F(RedundantArchiveData, LeavesTheFilesOfOthersAlone) {
    ASSERT_FALSE(Commit("one"));
    const std::string whole = streams_->Load(u"site.qxf");
    constexpr uint32_t kForeign = 0x1650010;

    // A backup of the agent itself.
    streams_->Store(u"site_dup.qxf", "HOST");
    EXPECT_EQ(Read(), "one");
    EXPECT_EQ(Commit("two").GetCode(), kForeign);
    streams_->Store(u"site.qxf", "HOST");
    streams_->Store(u"site_dup.qxf", whole);
    EXPECT_EQ(ThrownError([&] { Read(); }).GetCode(), kForeign);
    EXPECT_EQ(Commit("two").GetCode(), kForeign);
    EXPECT_EQ(streams_->Load(u"site.qxf"), "HOST");

    // The second copy is no archive that could be opened.
    const auto open = [&] {
        Data(streams_, OpenAppArchiveData(u"site_dup", streams_, false), u"site_dup", true);
    };
    EXPECT_EQ(ThrownError(open).GetCode(), kForeign);

    // A second copy that is left from another archive is longer, but does not serve.
    streams_ = std::make_shared<MemoryStreams>();
    {
        Data data = Open();
        Write(data, "a long one", 2);
    }
    streams_->Store(u"site.qxf", whole);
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
        EXPECT_EQ(Read(), "two");
        data.RollBack();
        EXPECT_EQ(Read(), before);
        streams_->Restart();
        EXPECT_FALSE(Commit("three"));
    }
}

TEST_F(RedundantArchiveData, RefusesToWriteOverTheCommitOfAnother) {
    for (int i = 0; i < 2; ++i) {
        Data data = Open();
        ASSERT_FALSE(Commit("one"));
        EXPECT_EQ(ThrownError([&] { Write(data, "two"); }).GetCode(), 0x1650008u);
        EXPECT_EQ(Read(), "one");
    }
}

}  // namespace
}  // namespace VizOdiziv
