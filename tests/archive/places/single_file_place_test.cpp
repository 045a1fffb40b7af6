#include "archive/places/single_file_place.h"

#include <gtest/gtest.h>

#include "archive/places/stream_names.h"
#include "core/common/error_text.h"
#include "core/file/checked_operations.h"
#include "support/memory_streams.h"
#include "support/place_backup.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

class SingleStreamPlace : public testing::Test {
protected:
    std::unique_ptr<ArchivePlace> Open(uint32_t mode) {
        return CreateSingleStreamArchivePlace(nullptr, OpenAppArchiveData(u"site", streams_, false),
                                              CreateArchiveNullLockFactory()->CreateLock(u"site"),
                                              mode, u"tape", nullptr);
    }

    Error Backup(const std::string& text, uint32_t mode = MODE_APPEND) {
        return ThrownError([&] { WriteBackup(*Open(mode), text); });
    }

    std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
};

TEST_F(SingleStreamPlace, AppendsOneStreamAfterTheOther) {
    EXPECT_EQ(ThrownError([&] { Open(MODE_READ); }).GetCode(), 0x1650011u);
    ASSERT_FALSE(Backup("one"));
    EXPECT_TRUE(streams_->Load(u"site.qxf").starts_with("oneone"));
    const auto reader = Open(MODE_READ);

    const auto place = Open(MODE_APPEND);
    place->SetStorageProperty(u"key", u"value");
    auto writer = place->OpenForWrite(u"new", 0);
    for (const String name : {u"new", u"log"}) {
        EXPECT_EQ(ThrownError([&] { place->OpenForWrite(name, 0); }).GetCode(), 0x1650013u);
        EXPECT_EQ(ThrownError([&] { place->OpenForReadWrite(u"log", 0); }).GetCode(), 0x1650013u);
    }
    EXPECT_TRUE(place->DoesExist(u"log"));
    Common::CheckedWrite(*writer, "lost", 4);
    writer.reset();  // never flushed, so there is no such stream
    EXPECT_FALSE(place->DoesExist(u"new"));
    WriteStream(*place->OpenForReadWrite(u"log", 0), "two");
    WriteStream(*place->OpenForWrite(u"x", 0), "three");
    writer = place->OpenForWrite(u"y", 0);
    place->Commit(NewGuid(), true);
    EXPECT_EQ(ThrownError([&] { place->OpenForWrite(u"z", 0); }).GetCode(), 0x15E0006u);
    EXPECT_EQ(ThrownError([&] { place->Commit({}, false); }).GetCode(), 0x15E0025u);
    EXPECT_EQ(ThrownError([&] { Common::CheckedWrite(*writer, "z", 1); }).GetReason().GetCode(),
              0x15D001Fu);
    place->Close();

    EXPECT_EQ(ReadStream(*reader, u"new"), "one");
    const auto later = Open(MODE_MODIFY);
    const std::string log = ReadStream(*later, u"log");
    EXPECT_TRUE(log.starts_with("one") && log.ends_with("two"));
    EXPECT_EQ(ReadStream(*later, u"x"), "three");
    EXPECT_EQ(later->FindStorageProperty(u"key"), u"value");
    EXPECT_EQ(ThrownError([&] { later->OpenForWrite(u"x", 0); }).GetCode(), 0x15E0006u);
    EXPECT_EQ(ThrownError([&] { later->Commit({}, true); }).GetCode(), 0x15E0006u);
}

TEST_F(SingleStreamPlace, LosesNoSessionWheneverTheWriterDies) {
    const auto die_at = [&](uint64_t point, unsigned power_cut) {
        SCOPED_TRACE(testing::Message() << point << ' ' << power_cut);
        streams_ = std::make_shared<MemoryStreams>();
        EXPECT_FALSE(Backup("one"));
        streams_->KillAfter(point);
        const std::string committed = Backup("two") ? "one" : "two";
        const bool was_reached = streams_->Restart();
        streams_->CutPower(power_cut);
        const auto check = [&](const std::set<std::string>& texts) {
            const Error error = ThrownError([&] {
                const std::string text = ReadBackup(*Open(MODE_READ));
                EXPECT_TRUE(texts.contains(text)) << text;
            });
            EXPECT_FALSE(error) << Common::Utf8FromUtf16(Common::ErrorToText(error));
        };
        check({committed, "two"});
        EXPECT_FALSE(Backup("three"));
        check({"three"});
        return was_reached;
    };
    uint64_t point = 0;
    while (die_at(point, point)) ++point;
    // Before the last flush all is written, and any of it may be lost.
    for (unsigned i = 0; i < 200; ++i) EXPECT_TRUE(die_at(point - 1, i));
}

TEST_F(SingleStreamPlace, IsCutBackAfterASessionThatFailed) {
    ASSERT_FALSE(Backup("one"));
    const std::string before = streams_->Load(u"site.qxf");
    bool was_reached = true;
    for (uint64_t size = 0; was_reached; size += 5) {
        streams_->FillAfter(size);
        const bool is_committed = !Backup("two");
        was_reached = streams_->Restart();
        EXPECT_NE(is_committed, was_reached) << size;
        EXPECT_EQ(streams_->Load(u"site.qxf") == before, was_reached) << size;
    }
}

TEST_F(SingleStreamPlace, EndsWhereItsOwnLastSessionDoes) {
    ASSERT_FALSE(Backup("other"));
    const std::string other = streams_->Load(u"site.qxf");
    streams_->DeleteStream(u"site.qxf");
    ASSERT_FALSE(Backup("one"));
    const std::string archive = streams_->Load(u"site.qxf");
    // A killed session has left a stream that is an archive of the same kind, or most of one.
    for (const std::string& rest : {other, archive + "rest"}) {
        streams_->Store(u"site.qxf", archive + "x" + rest);
        EXPECT_EQ(ReadStream(*Open(MODE_READ), u"new"), "one");
        ASSERT_FALSE(Backup("two"));
        EXPECT_EQ(ReadStream(*Open(MODE_READ), u"new"), "two");
    }

    // Without any session it is no archive, unless it may begin anew.
    streams_->Store(u"site.qxf", archive.substr(0, archive.size() - 1));
    EXPECT_EQ(ThrownError([&] { Open(MODE_READ); }).GetCode(), 0x1650007u);
    EXPECT_EQ(Backup("two").GetCode(), 0x1650007u);
    EXPECT_FALSE(Backup("three", MODE_APPEND_NEW));
    EXPECT_EQ(ReadStream(*Open(MODE_READ), u"new"), "three");
}

TEST_F(SingleStreamPlace, TakesNoOlderSessionWhenAReadFails) {
    ASSERT_FALSE(Backup("one"));
    ASSERT_FALSE(Backup("two"));
    streams_->KillAfter(3);
    EXPECT_TRUE(Backup("three"));
    EXPECT_TRUE(streams_->Restart());
    const std::string bytes = streams_->Load(u"site.qxf");
    for (const uint32_t mode : {MODE_READ, MODE_APPEND}) {
        int reads, failed = 0;
        do {
            streams_->Store(u"site.qxf", bytes);
            reads = 0;
            streams_->OnCall = [&](const std::string& call) {
                if (call.starts_with("Read") && reads++ == failed)
                    throw Error(Messages::CannotReadFile);
            };
            std::string text = "two";
            const Error error = ThrownError([&] { text = ReadBackup(*Open(mode)); });
            EXPECT_EQ(text, "two") << failed;
            EXPECT_EQ(bool(error), reads > failed) << failed;
            streams_->OnCall = nullptr;
            EXPECT_EQ(ReadBackup(*Open(MODE_READ)), "two") << failed;
        } while (reads > failed++);
    }
}

TEST_F(SingleStreamPlace, IsOnTheDiskWithItsNameAfterAKilledFirstSession) {
    for (const uint64_t written : {1, 3}) {
        streams_ = std::make_shared<MemoryStreams>();
        streams_->KillAfter(written);
        EXPECT_TRUE(Backup("one"));
        EXPECT_TRUE(streams_->Restart());
        ASSERT_FALSE(Backup("two", written == 1 ? MODE_APPEND : MODE_APPEND_NEW));
        streams_->CutPower();
        EXPECT_EQ(ReadStream(*Open(MODE_READ), u"new"), "two");
    }
}

}  // namespace
}  // namespace VizOdiziv
