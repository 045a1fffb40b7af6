#include "archive/places/raw_stream_place.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "archive/places/guarded_place.h"
#include "archive/places/locations/location_stream_accessor.h"
#include "archive/places/raw_stream_cache.h"
#include "core/text/string_utils.h"
#include "platform/agent/folder_location.h"
#include "support/disk_faults.h"
#include "support/file_driver.h"
#include "support/memory_streams.h"
#include "support/place_backup.h"
#include "support/temp_directory.h"
#include "support/thrown_error.h"

// What is flushed in this program goes through here.
static std::atomic<int> g_flushed_folders = 0;
extern "C" int fsync(int file) {
    struct stat status {};
    if (fstat(file, &status) == 0 && S_ISDIR(status.st_mode)) ++g_flushed_folders;
    return syscall(SYS_fsync, file);
}

namespace VizOdiziv {
namespace {

using Common::String;
using testing::_;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

constexpr uint32_t kCached = STREAM_OLD_FORMAT | STREAM_CACHED;

class CachedRawStreams : public testing::Test {
protected:
    std::unique_ptr<ArchivePlace> Open(uint32_t mode, const String& name = u"site") {
        return CreateRawStreamArchivePlace(
            OpenAppArchiveData(name, streams_, false), streams_, nullptr,
            CreateArchiveNullLockFactory()->CreateLock(name), mode, true, {});
    }
    void Write(const String& name, const std::string& text) {
        WriteStream(*Open(MODE_APPEND)->OpenForWrite(name, kCached), text);
    }
    std::string Read(const String& name) {
        const auto stream = Open(MODE_READ)->OpenForRead(name, kCached);
        std::string text(stream->GetSize(), '\0');
        Common::Read(*stream, text.data(), text.size());
        return text;
    }

    std::map<std::string, std::string> GetCopies() const {
        std::map<std::string, std::string> copies;
        for (const auto& entry : std::filesystem::directory_iterator(cache_)) {
            std::ifstream file(entry.path());
            copies[entry.path().filename()] = {std::istreambuf_iterator(file), {}};
        }
        return copies;
    }

    const TempDirectory temporary_;
    const std::filesystem::path cache_ = temporary_.Path() / "archives/streams";
    const std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
};

TEST_F(CachedRawStreams, AreWrittenTwiceAndReadHere) {
    Write(u"meta", "one");
    WriteStream(*Open(MODE_MODIFY)->OpenForReadWrite(u"meta", kCached), " two");
    EXPECT_EQ(streams_->Load(u"meta"), "one two");
    EXPECT_THAT(GetCopies(), ElementsAre(Pair("meta", "one two")));
    EXPECT_EQ(status(cache_ / "meta").permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(Read(u"meta"), "one two");
}

TEST_F(CachedRawStreams, MayBeReadBySeveralFromTheBeginning) {
    const std::string text(300'000, 'x');
    for (int i = 0; i < 50; ++i) {
        const String name = Common::ToUtf16String(i);
        streams_->Store(name, text);
        std::vector<std::thread> readers;
        for (int reader = 0; reader < 4; ++reader)
            readers.emplace_back([&] { EXPECT_TRUE(Read(name) == text); });
        for (std::thread& reader : readers) reader.join();
    }
}

TEST_F(CachedRawStreams, AreOutOfReachOnceThePlaceIsClosed) {
    const auto place = Open(MODE_MODIFY);
    place->Close();
    for (const auto& call : std::vector<std::function<void()>>{
             [&] { place->GetUri(); }, [&] { place->GetSize(); }, [&] { place->DeleteAll(); },
             [&] { place->DoesExist(u"a"); }, [&] { place->OpenForWrite(u"a", kCached); }})
        EXPECT_EQ(ThrownError(call).GetCode(), 0x15D001Fu);
}

TEST_F(CachedRawStreams, BeginEmptyWhenTheyAreNew) {
    Write(u"meta", "what was there before");
    const auto reader = Open(MODE_READ)->OpenForRead(u"meta", kCached);
    Write(u"meta", "new");
    EXPECT_EQ(streams_->Load(u"meta"), "new");
    EXPECT_EQ(Read(u"meta"), "new");
    EXPECT_EQ(reader->GetSize(), 21);
    char byte = 0;
    Common::Read(*reader, &byte, 1);
    EXPECT_EQ(byte, 'w') << "who reads the old one goes on";
}

TEST_F(CachedRawStreams, LoseTheirCopyWhereTheyGo) {
    EXPECT_FALSE(Open(MODE_READ)->DoesExist(u"a"));
    EXPECT_FALSE(exists(cache_));
    for (const char16_t* name : {u"a", u"b", u"c", u"d"}) Write(name, "text");
    const auto place = Open(MODE_MODIFY);
    place->Rename(u"a", u"b");
    place->Delete(u"c");
    streams_->DeleteStream(u"d");
    EXPECT_FALSE(place->DoesExist(u"d"));
    EXPECT_THAT(GetCopies(), ElementsAre(Pair("b", "text")));
    place->Rename(u"b", u"x/y");
    EXPECT_THAT(GetCopies(), IsEmpty());
}

TEST_F(CachedRawStreams, HaveACopyForEachLocation) {
    const String uris[] = {
        u"avfs:/online?account=A",
        u"avfs:/online?account=A&storage=S",
        u"avfs:/online?account=A&storage=T",
        u"avfs:/online?account=A&provider=S",
        u"avfs:/online?account=A&storage=..%252F..%252Fx",
        u"/backups",
        u"//nas1/backups",
        u"//nas2/backups",
        u"smb://nas/backups",
        u"smb://nas:445/backups",
        u"smb://anna:secret@nas/backups",
    };
    for (const String& uri : uris)
        WriteStream(*RawStreamCache(uri).Open(u"meta"), Common::Utf8FromUtf16(uri));
    for (const String& uri : uris)
        EXPECT_EQ(ContentsOf(*RawStreamCache(uri).Open(u"meta")), Common::Utf8FromUtf16(uri));
}

TEST_F(CachedRawStreams, HaveNoCopyOutsideTheirFolder) {
    std::ofstream(temporary_.Path() / "outside") << "mine";
    for (const char16_t* name : {u"../../outside", u"..\\x", u".."}) {
        Write(name, "text");
        EXPECT_EQ(Read(name), "text");
        Open(MODE_MODIFY)->Delete(name);
    }
    EXPECT_TRUE(exists(temporary_.Path() / "outside"));
    EXPECT_FALSE(exists(cache_));
}

#ifndef __SANITIZE_THREAD__  // it allows no threads in a child
TEST_F(CachedRawStreams, AreReadWithoutACopyWhereTheDiskHereIsFull) {
    const std::string text(1'500'000, 'x');
    streams_->Store(u"meta", text);
    create_directories(cache_);
    bool was_reached = true;
    for (size_t point = 0; was_reached; ++point) {
        const FaultyRun run =
            RunWithFault(DiskFault::FULL, point, [&] { EXPECT_TRUE(Read(u"meta") == text); });
        EXPECT_TRUE(run.is_successful) << point;
        was_reached = run.was_reached;
        for (const auto& [name, copy] : GetCopies())
            EXPECT_TRUE(copy.empty() || copy == text) << point << ' ' << copy.size();
        std::filesystem::remove(cache_ / "meta");
    }
}
#endif

TEST_F(CachedRawStreams, AreDumpedWhereThatIsAskedFor) {
    Write(u"meta", "one");
    DumpCachedRawStream(*Open(MODE_READ), u"meta", u"after");
    EXPECT_EQ(GetCopies().size(), 1u);

    std::ofstream(cache_ / "archive_cache.config") << "<settings><enable-dump/></settings>";
    std::ofstream(cache_ / "meta_counter.dat") << "\x07";  // was cut
    const std::shared_ptr wrapped = CreateThreadSafeArchivePlace(
        CreateCancelCheckingArchivePlace(Open(MODE_READ), CreateStandardCanceller()));
    DumpCachedRawStream(*wrapped, u"meta", u"after_");
    Write(u"meta", "two");
    DumpCachedRawStream(*wrapped, u"meta", u"after_");
    EXPECT_THAT(GetCopies(),
                ElementsAre(Pair("007_after__meta", "one"), Pair("008_after__meta", "two"),
                            Pair("archive_cache.config", _), Pair("meta", "two"),
                            Pair("meta_counter.dat", std::string("\x09\0\0\0", 4))));
    EXPECT_TRUE(FindRawStreamLock(*wrapped));
}

// Who was killed may have renamed a stream, without the new name being on the disk.
TEST(RawStreamPlace, FlushesTheNamesOfStreamsBeforeItAddsToThem) {
    const TemporaryFolder folder;
    const std::shared_ptr streams =
        CreateLocationStreamAccessor(OpenFolderLocation(folder.Path()), {});
    const auto count_flushes = [&](uint32_t mode) {
        const int before = g_flushed_folders;
        CreateRawStreamArchivePlace(OpenAppArchiveData(u"site", streams, false), streams, nullptr,
                                    CreateArchiveNullLockFactory()->CreateLock(u"site"), mode,
                                    false, {});
        return g_flushed_folders - before;
    };
    EXPECT_EQ(count_flushes(MODE_READ), 0);
    EXPECT_EQ(count_flushes(MODE_APPEND), 1);
}

}  // namespace
}  // namespace VizOdiziv
