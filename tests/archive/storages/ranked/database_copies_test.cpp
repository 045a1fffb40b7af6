/*
 * Checks the engine that keeps local copies of a place's streams: Load gives the path of a copy,
 * MarkForUpload says that it is finished and under which name to store it, and UploadAll stores
 * what is marked. A copy that was loaded but not marked makes UploadAll fail. The tests change the
 * copies directly as files, without a database.
 */
#include "archive/storages/ranked/database_copies.h"

#include <gtest/gtest.h>

#include <fstream>

#include "core/file/os_path.h"
#include "support/memory_place.h"
#include "support/place_backup.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

class MirroringEngine : public testing::Test {
protected:
    // Stands in for SQLite, which changes the local copy.
    static void Append(const String& path, const std::string& text) {
        std::ofstream(Common::Utf8FromUtf16(path), std::ios::app) << text;
    }

    const std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
    const std::shared_ptr<ArchivePlace> place_ = OpenMemoryPlace(streams_, MODE_APPEND);
    FileMirroringEngine engine_{place_};
};

TEST_F(MirroringEngine, StoresCopiesOnceTheyAreClosed) {
    WriteStream(*place_->OpenForWrite(u"old", STREAM_OLD_FORMAT), "one");
    const String path = engine_.Load(u"old");
    Append(path, " two");
    const String new_path = engine_.Load(u"new");
    // Nothing is stored under this name, so Load only gives a path and leaves it to the caller to
    // create the file.
    EXPECT_FALSE(Common::DirectoryExist(new_path));
    Append(new_path, "three");

    engine_.MarkForUpload(u"old", u"renamed");
    EXPECT_EQ(ThrownError([&] { engine_.UploadAll(); }).GetCode(), 0x15D001Fu);
    // The copy of "new" is not marked yet, and this holds back the marked one as well.
    EXPECT_FALSE(place_->DoesExist(u"renamed"));

    // Opened once more before it is stored.
    Append(engine_.Load(u"old"), " four");
    engine_.MarkForUpload(u"new", u"new");
    // Loading "old" again has taken its mark away, so marking "new" is not enough.
    EXPECT_EQ(ThrownError([&] { engine_.UploadAll(); }).GetCode(), 0x15D001Fu);
    engine_.MarkForUpload(u"old", u"renamed");
    engine_.UploadAll();
    // The second Load kept the local changes; a fresh copy of the stream would have lost " two".
    EXPECT_EQ(ReadStream(*place_, u"renamed"), "one two four");
    EXPECT_EQ(ReadStream(*place_, u"old"), "one");
    EXPECT_EQ(ReadStream(*place_, u"new"), "three");
    EXPECT_FALSE(Common::DirectoryExist(path));
}

TEST_F(MirroringEngine, GoesOnWhereAnUploadFailed) {
    for (const String name : {u"a", u"b"}) {
        Append(engine_.Load(name), "text");
        engine_.MarkForUpload(name, name);
    }
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("CreateStream site_b")) throw Error(Messages::CannotWriteFile);
    };
    EXPECT_TRUE(ThrownError([&] { engine_.UploadAll(); }));
    streams_->OnCall = nullptr;
    // The marks survive the failure, so the caller need not load or mark anything again.
    engine_.UploadAll();
    EXPECT_EQ(ReadStream(*place_, u"a"), "text");
    EXPECT_EQ(ReadStream(*place_, u"b"), "text");
}

TEST_F(MirroringEngine, LetsNoNameOutOfItsFolder) {
    // The length of 3 keeps the zero inside the name, which would otherwise end as a plain "a".
    // The last name has no separator and is refused all the same.
    for (const String& name :
         {String(), String(u".."), String(u"../x"), String(u"/etc/x"), String(u"a\\b"),
          String(u"a\0b", 3), String(u".remove-when-unlocked")})
        EXPECT_EQ(ThrownError([&] { engine_.Load(name); }).GetCode(), 0x4001Fu);
}

}  // namespace
}  // namespace VizOdiziv
