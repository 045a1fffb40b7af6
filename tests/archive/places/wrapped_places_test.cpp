#include <gtest/gtest.h>

#include <atomic>
#include <functional>

#include "archive/places/cached_place.h"
#include "archive/places/crypting_place.h"
#include "archive/places/guarded_place.h"
#include "archive/places/multi_file_place.h"
#include "archive/places/stream_names.h"
#include "archive/places/thread_safe_streams.h"
#include "core/file/checked_operations.h"
#include "core/file/messages.h"
#include "support/blocked_call.h"
#include "support/memory_streams.h"
#include "support/thrown_error.h"
#include "support/watched_canceller.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::ri_file;
using Common::rio_file;
using Common::String;

// Keeps each stream as a plain file of its name. Other calls than these end the test.
class FilesPlace final : public ArchivePlaceDelegate {
public:
    explicit FilesPlace(std::shared_ptr<MemoryStreams> files)
        : ArchivePlaceDelegate(nullptr), files_(std::move(files)) {}

    String GetUri() override { return files_->GetUri(); }
    std::shared_ptr<ri_file> OpenForRead(const String& name, uint32_t flags) override {
        last_flags = flags;
        return files_->OpenStream(name, 0)->OpenForRead();
    }
    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t) override {
        String real_name;
        return files_->CreateStream(name, 0, real_name);
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t) override {
        return files_->OpenStream(name, 0)->OpenForWrite();
    }

    uint32_t last_flags = 0;

private:
    const std::shared_ptr<MemoryStreams> files_;
};

class WrappedPlaces : public testing::Test {
protected:
    static void Write(rio_file& file, const std::string& text) {
        Common::CheckedWrite(file, text.data(), text.size());
        Common::CheckedFlush(file);
    }
    static std::string Read(ri_file& file) {
        std::string text(file.GetSize(), '\0');
        file.Rewind();
        Common::CheckedRead(file, text.data(), text.size());
        return text;
    }

    const std::shared_ptr<MemoryStreams> files_ = std::make_shared<MemoryStreams>();
    const std::shared_ptr<FilesPlace> place_ = std::make_shared<FilesPlace>(files_);
};

TEST_F(WrappedPlaces, CacheWhatIsOpenedSo) {
    files_->Store(u"a", "12345");
    int reads = 0;
    files_->OnCall = [&](const std::string& call) { reads += call.starts_with("Read"); };
    const auto cached = CreateArchivePlaceWithCacheSupport(place_, CreateLruBlockCache(64, 2));
    for (const auto& [flags, expected_reads] :
         {std::pair{STREAM_OLD_FORMAT, 3}, std::pair{STREAM_CACHED, 1}}) {
        const auto file = cached->OpenForRead(u"a", flags | STREAM_NEW_FORMAT);
        EXPECT_EQ(place_->last_flags, flags | STREAM_NEW_FORMAT);
        reads = 0;
        for (int i = 0; i < 3; ++i) EXPECT_EQ(Read(*file), "12345");
        EXPECT_EQ(reads, expected_reads) << flags;
    }
}

TEST_F(WrappedPlaces, EncryptWithThePassword) {
    const auto encrypting = CreateEncryptingArchivePlace(place_, u"secret", 3);
    const auto file = encrypting->OpenForWrite(u"a", 0);
    Write(*file, "one");
    EXPECT_EQ(Read(*file), "");
    Write(*encrypting->OpenForReadWrite(u"a", 0), "two");
    EXPECT_EQ(Read(*encrypting->OpenForRead(u"a", 0)), "onetwo");

    EXPECT_EQ(Read(*CreateDecryptingArchivePlace(place_, u"secret")->OpenForRead(u"a", 0)),
              "onetwo");
    const auto guessing = CreateDecryptingArchivePlace(place_, u"guess");
    EXPECT_TRUE(ThrownError([&] { Read(*guessing->OpenForRead(u"a", 0)); }));
}

TEST_F(WrappedPlaces, ServeOneArchiveTogether) {
    const std::shared_ptr<BackupStreamAccessor> streams =
        CreateThreadSafeBackupStreamAccessor(files_);
    const auto open = [&](uint32_t mode) {
        std::shared_ptr<ArchivePlace> place =
            CreateMappingArchivePlace(OpenAppArchiveData(u"site", streams, false), u"site", streams,
                                      CreateArchiveNullLockFactory()->CreateLock(u"site"), mode);
        place = CreateArchivePlaceWithCacheSupport(place, CreateLruBlockCache(64, 2));
        place = CreateThreadSafeArchivePlace(place);
        place = CreateCancelCheckingArchivePlace(place, CreateStandardCanceller());
        return CreateEncryptingArchivePlace(place, u"secret", 1);
    };
    const auto writer = open(MODE_APPEND);
    Write(*writer->OpenForWrite(u"a", STREAM_OLD_FORMAT), "one");
    Write(*writer->OpenForWrite(u"empty", STREAM_OLD_FORMAT), "");
    Common::CheckedWrite(*writer->OpenForWrite(u"given up", STREAM_OLD_FORMAT), "two", 3);
    writer->GetDeletionCoordinator()->StartMetadataUpdate();
    writer->Commit(NewGuid(), true);
    writer->Close();

    const auto reader = open(MODE_READ);
    EXPECT_EQ(Read(*reader->OpenForRead(u"a", STREAM_CACHED)), "one");
    EXPECT_EQ(Read(*reader->OpenForRead(u"empty", STREAM_CACHED)), "");
    EXPECT_FALSE(reader->DoesExist(u"given up"));

    // Streams go on, also behind what a dead writer has left: a beginning, or all but some pages.
    for (const bool is_flushed : {false, true}) {
        {
            const auto dying = open(MODE_APPEND);
            const auto file = dying->OpenForReadWrite(u"a", 0);
            Common::CheckedWrite(*file, "lost", 4);
            if (is_flushed) Common::CheckedFlush(*file);
            files_->KillAfter(0);
        }
        files_->Restart();
        if (is_flushed)
            for (const String& name : files_->GetNames()) {
                std::string bytes = files_->Load(name);
                const size_t signature = bytes.rfind("\xC6\xEB\x42\xF7");
                if (!name.starts_with(u"site_a_") || signature == bytes.npos) continue;
                files_->Store(name, bytes.replace(signature, 4, 4, '\0'));
            }
        EXPECT_EQ(Read(*reader->OpenForRead(u"a", 0)), "one");
    }
    const auto next = open(MODE_APPEND);
    for (const String name : {u"a", u"empty", u"a"}) Write(*next->OpenForReadWrite(name, 0), "two");
    next->Commit(NewGuid(), true);
    next->Close();
    const auto last_reader = open(MODE_READ);
    EXPECT_EQ(Read(*last_reader->OpenForRead(u"a", 0)), "onetwotwo");
    EXPECT_EQ(Read(*last_reader->OpenForRead(u"empty", 0)), "two");
    EXPECT_FALSE(last_reader->CheckDataIntegrity(u"a"));
}

TEST_F(WrappedPlaces, AskForThePasswordBeforeAnythingIsOpened) {
    files_->Store(u"a", "old");
    files_->OnCall = [](const std::string& call) { ADD_FAILURE() << call; };
    const auto encrypting = CreateEncryptingArchivePlace(place_, u"", 3);
    for (const auto& open : std::vector<std::function<void()>>{
             [&] { encrypting->OpenForRead(u"a", 0); }, [&] { encrypting->OpenForWrite(u"a", 0); },
             [&] { encrypting->OpenForReadWrite(u"a", 0); }})
        EXPECT_EQ(ThrownError(open).GetCode(), 0x15E001Fu);
}

// The calls that work on the archive.
const std::function<void(ArchivePlace&)> kGuardedCalls[] = {
    [](ArchivePlace& place) { place.OpenForRead(u"a", 0); },
    [](ArchivePlace& place) { place.OpenForWrite(u"a", 0); },
    [](ArchivePlace& place) { place.OpenForReadWrite(u"a", 0); },
    [](ArchivePlace& place) { place.Rename(u"a", u"b"); },
    [](ArchivePlace& place) { place.CheckDataIntegrity(u"a"); },
    [](ArchivePlace& place) { place.DoesExist(u"a"); },
    [](ArchivePlace& place) { place.Delete(u"a"); },
    [](ArchivePlace& place) { place.DeleteAll(); },
    [](ArchivePlace& place) { place.GetSize(); },
    [](ArchivePlace& place) { place.GetSize(u"a"); },
    [](ArchivePlace& place) { place.GetBackupsAccessor(); },
    [](ArchivePlace& place) { place.GetDeletionCoordinator(); },
    [](ArchivePlace& place) { place.SetStorageProperty(u"a", u"b"); },
    [](ArchivePlace& place) { place.FindStorageProperty(u"a"); },
    [](ArchivePlace& place) { place.RemoveStorageProperty(u"a"); },
    [](ArchivePlace& place) { place.Commit({}, true); },
    [](ArchivePlace& place) { place.Close(); },
};

TEST_F(WrappedPlaces, GuardTheirCalls) {
    std::promise<void> answer;
    const std::shared_future<void> answered = answer.get_future().share();
    std::atomic<int> asked = 0;
    const std::shared_ptr<ArchivePlace> place = CreateThreadSafeArchivePlace(
        CreateCancelCheckingArchivePlace(place_, std::make_shared<WatchedCanceller>([&, answered] {
                                             ++asked;
                                             answered.wait();
                                             throw Error(Messages::Canceled);
                                         })));

    std::vector<std::future<uint32_t>> calls;
    for (const auto& call : kGuardedCalls) {
        calls.push_back(BlockedCall([&] { return ThrownError([&] { call(*place); }).GetCode(); }));
        EXPECT_LE(asked, 1) << "by call " << calls.size();
    }
    EXPECT_EQ(place->GetUri(), files_->GetUri());
    answer.set_value();
    for (auto& call : calls) EXPECT_EQ(call.get(), 0x4000Fu);
    EXPECT_EQ(asked, int(std::size(kGuardedCalls)));
}

TEST_F(WrappedPlaces, ReadNothingOnceTheyAreCancelled) {
    files_->Store(u"a", "12345");
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    const auto place = CreateCancelCheckingArchivePlace(place_, canceller);
    const std::shared_ptr<ri_file> files[] = {place->OpenForRead(u"a", 0),
                                              place->OpenForReadWrite(u"a", 0),
                                              place->OpenForWrite(u"b", 0)};
    EXPECT_EQ(Read(*files[0]), "12345");
    canceller->Cancel();
    Write(dynamic_cast<rio_file&>(*files[2]), "678");
    for (const auto& file : files) {
        file->Rewind();
        char byte;
        size_t count = 5;
        file->Read(&byte, 1, count);
        EXPECT_EQ(count, 0u);
        EXPECT_EQ(file->TakeError().GetCode(), 0x4000Fu);
    }
}

}  // namespace
}  // namespace VizOdiziv
