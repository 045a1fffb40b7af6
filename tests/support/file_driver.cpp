/*
 * Makes the same random calls to a file object and to a nameless temporary file and compares
 * counts, bytes and positions. The plain file follows the object: after a failure it repeats just
 * the bytes that the object counted, so both go on from the same position. FailingFile, put below
 * the object, supplies the failures, and the driver takes each error off the object before the
 * next call.
 */
#include "support/file_driver.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <random>

#include "core/file/posix_file.h"

using namespace Common;

std::unique_ptr<rio_file> MakePlainFile(const std::string& contents) {
    char path[] = "/tmp/plain_file.XXXXXX";
    auto file = std::make_unique<posix_file>(mkstemp(path), kShared);
    // The open descriptor keeps the file alive without a name, so nothing is left behind even if
    // the test crashes.
    unlink(path);
    Write(*file, contents.data(), contents.size());
    file->Rewind();
    EXPECT_TRUE(file->IsOk());
    return file;
}

std::string ContentsOf(ri_file& file) {
    std::string contents(file.GetSize(), '\0');
    file.Rewind();
    Read(file, contents.data(), contents.size());
    EXPECT_TRUE(file.IsOk());
    return contents;
}

bool FailingFile::MayPass() {
    // An error that nobody has taken yet blocks further calls without counting them, so a failure
    // counts once however many calls run into it.
    if (HasError()) return false;
    if (++calls_ % 5 != 0) return true;
    ++failures;
    SetError(Error(Messages::Canceled));
    return false;
}

void FailingFile::Read(void* buffer, size_t size, size_t& count) {
    // Set even if the call may not pass, because the driver goes on behind the counted bytes.
    count = 0;
    if (MayPass()) file_->Read(buffer, size, count);
}

void FailingFile::Write(const void* buffer, size_t size, size_t& count) {
    count = 0;
    if (MayPass()) file_->Write(buffer, size, count);
}

void FailingFile::Flush() {
    if (MayPass()) file_->Flush();
}

void FailingFile::Truncate(int64_t size) {
    if (MayPass()) file_->Truncate(size);
}

uint64_t FailingFile::GetSize() { return MayPass() ? file_->GetSize() : 0; }
uint64_t FailingFile::Seek(int64_t position) { return MayPass() ? file_->Seek(position) : 0; }
uint64_t FailingFile::SeekRel(int64_t distance) { return MayPass() ? file_->SeekRel(distance) : 0; }
uint64_t FailingFile::SeekEnd(int64_t distance) { return MayPass() ? file_->SeekEnd(distance) : 0; }

Driven DriveBesidePlainFile(file_object& object, const std::string& contents, unsigned seed) {
    auto* const reader = dynamic_cast<i_file*>(&object);
    auto* const writer = dynamic_cast<o_file*>(&object);
    auto* const seeker = dynamic_cast<raccess_file*>(&object);
    const auto plain = MakePlainFile(contents);
    size_t failures = 0;

    std::mt19937 random(seed);
    const auto up_to = [&](int64_t most) {
        return std::uniform_int_distribution<int64_t>(0, most)(random);
    };
    const auto went_well = [&] {
        const Error error = object.TakeError();
        if (!error) return true;
        ++failures;
        EXPECT_TRUE(error.FindByCode(Messages::Canceled.code)) << std::hex << error.GetCode();
        return false;
    };
    const auto read = [&](size_t size) {
        std::string bytes(size, '\0');
        // No read can give this count, so a Read that leaves it unset is noticed.
        size_t count = ~size_t{0}, expected_count;
        reader->Read(bytes.data(), size, count);
        // After success the plain file is asked for the full size, so a count that is short before
        // the end of the file shows up.
        std::string expected(went_well() ? size : std::min(count, size), '\0');
        plain->Read(expected.data(), expected.size(), expected_count);
        EXPECT_EQ(count, expected_count);
        EXPECT_TRUE(bytes.compare(0, count, expected, 0, expected_count) == 0) << "other bytes";
    };
    const auto write = [&](size_t size) {
        std::string bytes(size, '\0');
        for (char& byte : bytes) byte = static_cast<char>(random());
        size_t count = ~size_t{0};
        writer->Write(bytes.data(), size, count);
        EXPECT_TRUE(!went_well() || count == size) << count << " of " << size;
        Write(*plain, bytes.data(), std::min(count, size));
    };
    const auto seek = [&](int64_t target, int64_t position, int64_t size) {
        const int way = up_to(4);
        const uint64_t reached = way == 0   ? seeker->Seek(target)
                                 : way == 1 ? seeker->SeekRel(target - position)
                                 : way == 2 ? seeker->SeekEnd(target - size)
                                 : way == 3 ? seeker->GetSize()
                                            : (seeker->Rewind(), 0);
        if (!went_well()) return;
        EXPECT_EQ(reached, way == 3 ? size : way == 4 ? 0 : target) << "way " << way;
        // GetSize must not move the position, so the plain file stays where it is. A failed seek
        // has returned above, as it must not move either.
        if (way != 3) plain->Seek(reached);
    };

    // Stops at the first difference, since later ones would only follow from it.
    for (int step = 0; step < 3000 && !testing::Test::HasFailure(); ++step) {
        const int64_t size = plain->GetSize(), position = plain->SeekRel(0);
        const int operation = up_to(2);
        SCOPED_TRACE("step " + std::to_string(step) + ": operation " + std::to_string(operation) +
                     " at " + std::to_string(position) + " of " + std::to_string(size));
        // Drawing the limit first makes small sizes more frequent, and 0 possible.
        if (operation == 0 && reader) read(up_to(up_to(1000)));
        if (operation == 1 && writer) write(up_to(up_to(100)));
        if (operation == 2 && seeker) seek(up_to(size), position, size);
    }
    return {ContentsOf(*plain), failures};
}
