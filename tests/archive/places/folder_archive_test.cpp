#include <gtest/gtest.h>

#include <fstream>
#include <future>

#include "archive/places/locations/location_stream_accessor.h"
#include "archive/places/multi_file_place.h"
#include "archive/places/single_file_place.h"
#include "core/file/checked_operations.h"
#include "core/process/command.h"
#include "platform/agent/folder_location.h"
#include "support/disk_faults.h"
#include "support/document.h"
#include "support/folder_locks.h"
#include "support/place_backup.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

namespace fs = std::filesystem;
using Common::Error;

// Archives in a real folder, with a file for each stream or one for all.
class FolderArchive : public testing::TestWithParam<bool> {
protected:
    std::unique_ptr<ArchivePlace> Open(uint32_t mode) {
        const std::shared_ptr accessor =
            CreateLocationStreamAccessor(OpenFolderLocation(archive_), {});
        auto lock = FolderLocks(locks_.Path()).CreateLock(u"site");
        lock->Lock(mode == MODE_READ ? READ_LOCK : WRITE_LOCK);
        auto data = OpenAppArchiveData(u"site", accessor, false);
        if (GetParam())
            return CreateSingleStreamArchivePlace(nullptr, std::move(data), std::move(lock), mode,
                                                  u"", nullptr);
        return CreateMappingArchivePlace(std::move(data), u"site", accessor, std::move(lock), mode);
    }

    Error Backup(const std::string& text) {
        return ThrownError([&] { WriteBackup(*Open(MODE_APPEND), text); });
    }

    const TemporaryFolder folder_, locks_;
    const fs::path archive_ = folder_.Path() / "archive";
};

INSTANTIATE_TEST_SUITE_P(, FolderArchive, testing::Bool(),
                         [](const auto& info) { return info.param ? "InOneFile" : "InFiles"; });

#ifndef __SANITIZE_THREAD__  // it allows no threads in a child
TEST_P(FolderArchive, LosesNothingToADeathOrAFullDisk) {
    const fs::path before = folder_.Path() / "before";
    fs::create_directory(archive_);
    const auto add = [&](const std::string& text, const Common::String& property) {
        const auto place = Open(MODE_APPEND);
        place->SetStorageProperty(u"key", property);
        WriteBackup(*place, text);
    };
    add("one", Common::String(5000, u'x'));  // the third commit gives its space back
    add("two", u"");
    fs::copy(archive_, before);
    const auto write = [&] {
        const auto place = Open(MODE_APPEND);
        for (char16_t name = u'a'; name != (GetParam() ? u'\u0200' : u'z'); ++name)
            WriteStream(*place->OpenForWrite({name}, STREAM_OLD_FORMAT), "text");
        WriteBackup(*place, "three");
    };
    constexpr size_t kStep = 31;  // 1 takes minutes, and tries more than a thousand points
    for (const DiskFault fault : {DiskFault::KILL, DiskFault::FULL, DiskFault::POWER_CUT}) {
        bool was_reached = true;
        for (size_t point = size_t(fault); was_reached; point += kStep) {
            SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at " << point);
            fs::remove_all(archive_);
            fs::copy(before, archive_);
            const FaultyRun run = RunWithFault(fault, point, write);
            was_reached = run.was_reached;
            const std::string text = ReadBackup(*Open(MODE_READ));
            ASSERT_TRUE(text == "three" || (text == "two" && !run.is_successful)) << text;
            ASSERT_FALSE(Backup("four"));
            ASSERT_EQ(ReadBackup(*Open(MODE_READ)), "four");
        }
    }
}
#endif

TEST_P(FolderArchive, IsReadWhileOthersWrite) {
    fs::create_directory(archive_);
    const auto write = [&](const std::string& name) {
        for (int i = 0; i < 5; ++i) EXPECT_FALSE(Backup(name + std::to_string(i)));
    };
    auto a = std::async(std::launch::async, write, "a"),
         b = std::async(std::launch::async, write, "b");
    while (a.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
        const Error error = ThrownError([&] { ReadBackup(*Open(MODE_READ)); });
        // None has ended yet.
        EXPECT_TRUE(!error || error.GetCode() == 0x1650011 || error.GetCode() == 0x1650007);
    }
    b.wait();
    const std::string log = ReadStream(*Open(MODE_READ), u"log");
    for (const char* text : {"a0", "a4", "b0", "b4"}) EXPECT_NE(log.find(text), log.npos);
}

// What is too long to be searched whole may hold an archive.
TEST_P(FolderArchive, DoesNotBeginInALongFileWithoutAnEnd) {
    fs::create_directory(archive_);
    constexpr uint64_t kSize = 300 << 20;
    const fs::path file = archive_ / "site.qxf";
    std::ofstream(file).flush();
    fs::resize_file(file, kSize);
    EXPECT_TRUE(Backup("one"));
    EXPECT_EQ(fs::file_size(file), kSize);
}

#ifndef __SANITIZE_THREAD__
TEST_P(FolderArchive, IsReadAsTheDocumentSays) {
    const auto programs =
        FindBlocks(ReadProjectFile("docs/archive_places.md", false), "```python\n");
    ASSERT_EQ(programs.size(), 1u);
    const fs::path program = folder_.Path() / "program", streams = folder_.Path() / "streams";
    std::ofstream(program) << programs[0];
    fs::create_directory(archive_);
    fs::create_directory(streams);
    const auto run_program = [&] {
        std::string output;
        const std::string call = "python3 " + program.string() + " " +
                                 (archive_ / "site.qxf").string() + " " + streams.string() +
                                 " 2>&1";
        EXPECT_EQ(Common::RunCommandCaptureOutput(output, call), 0) << output;
        return output;
    };
    const auto check = [&] {
        const std::string output = run_program();
        const auto place = Open(MODE_READ);
        for (const Common::String name : {u"new", u"log"}) {
            const auto stream = place->OpenForRead(name, STREAM_COMMITTED);
            std::string text(stream->GetSize(), '\0');
            Common::CheckedRead(*stream, text.data(), text.size());
            const std::string file = Common::Utf8FromUtf16(name);
            std::ostringstream found;
            found << std::ifstream(streams / file).rdbuf();
            EXPECT_EQ(found.str(), text);
            EXPECT_NE(output.find(file + " " + std::to_string(text.size())), output.npos) << output;
        }
    };
    ASSERT_FALSE(Backup("one"));
    FaultyRun run{true, true};
    for (size_t point = 1; run.was_reached; point += 40) {
        SCOPED_TRACE(point);
        run = RunWithFault(DiskFault::KILL, point, [&] { Backup("two"); });
        check();
    }
    std::ofstream(archive_ / "site.qxf", std::ios::app) << "a commit that broke off";
    check();

    if (GetParam()) return;
    for (const auto& file : fs::directory_iterator(archive_))
        if (file.path().string().find("_log_") != std::string::npos) fs::resize_file(file, 1);
    EXPECT_NE(run_program().find("has lost its end"), std::string::npos);
}
#endif

}  // namespace
}  // namespace VizOdiziv
