/*
 * Checks the clones through which several users share one file, each with a position and an error
 * of its own. WatchedFile notes the seeks that reach the shared file, which shows that a seek is
 * made when the file stands elsewhere than the user. The last test uses clones from several
 * threads at once.
 */
#include "io/files/shared_file.h"

#include <gtest/gtest.h>

#include <thread>

#include "io/files/file_delegate.h"
#include "support/file_driver.h"

namespace VizOdiziv {
namespace {

using namespace Common;

std::string Read(i_file& file, size_t size) {
    std::string bytes(size, '\0');
    // The last argument receives the count read, so a failed read gives an empty string.
    file.Read(bytes.data(), size, size);
    return bytes.substr(0, size);
}

// Notes where it is sought, refuses to tell its size, and writes "--" for a request.
class WatchedFile final : public RioFileDelegate {
public:
    using RioFileDelegate::RioFileDelegate;
    uint64_t Seek(int64_t position) override {
        seeks += std::to_string(position) + " ";
        return RioFileDelegate::Seek(position);
    }
    uint64_t GetSize() override {
        // Moves the file before failing, so its position is no longer where a user left it.
        SeekEnd(0);
        SetError(Error(Messages::DriveNotReady));
        return 0;
    }
    // The name has to be qualified, as the member Write hides the free function.
    void IOCTL(IoctlRequest&) override { Common::Write(*this, "--", 2); }
    std::string seeks;
};

class PositionalFile : public testing::Test {
protected:
    template <class File>
    static std::unique_ptr<File> Generate(ValueGenerator<std::unique_ptr<File>>& generator) {
        std::unique_ptr<File> clone;
        generator.Generate(clone);
        return clone;
    }

    std::unique_ptr<WatchedFile> owned_ =
        std::make_unique<WatchedFile>(MakePlainFile("0123456789"));
    // Bound before owned_ is moved from below, which leaves that pointer null. The order of these
    // members therefore matters.
    WatchedFile& file_ = *owned_;
    const std::unique_ptr<ValueGenerator<std::unique_ptr<rio_file>>> generator_ =
        CreateRioFileCloneGenerator(std::move(owned_));
};

TEST_F(PositionalFile, GivesEachUserAPositionAndSeeksOnlyWhereTheyChange) {
    const auto a = Generate(*generator_), b = Generate(*generator_);
    EXPECT_EQ(Read(*a, 2), "01");
    EXPECT_EQ(Read(*a, 2), "23");
    EXPECT_EQ(file_.seeks, "0 ");
    EXPECT_EQ(Read(*b, 1), "0");
    Write(*b, "xyz", 3);
    EXPECT_EQ(Read(*b, 2), "45");
    // The second seek was for b's first read. Its write and next read went on at 1 and 4, where
    // the file already stood.
    EXPECT_EQ(file_.seeks, "0 0 ");
    EXPECT_EQ(Read(*a, 2), "45");
    EXPECT_EQ(a->Seek(1), 1u);
    // Has a position of its own but sees what b wrote.
    EXPECT_EQ(Read(*a, 4), "xyz4");
}

TEST_F(PositionalFile, KeepsAFailureToTheUserAndSeeksAfterIt) {
    const auto a = Generate(*generator_), b = Generate(*generator_);
    EXPECT_EQ(Read(*a, 2), "01");
    EXPECT_EQ(b->GetSize(), ~uint64_t{0});
    // The error of GetSize is still pending in b and stops its read, while a reads on from 2.
    EXPECT_EQ(Read(*b, 2), "");
    EXPECT_EQ(Read(*a, 2), "23") << "though the file stood at its end";
    EXPECT_EQ(b->TakeError().GetCode(), Messages::DriveNotReady.code);

    b->Seek(-1);
    EXPECT_EQ(Read(*b, 2), "");
    EXPECT_EQ(b->TakeError().GetCode(), Messages::CannotSeekFile.code);
    EXPECT_EQ(Read(*a, 2), "45");
}

TEST_F(PositionalFile, SendsRequestsFromThePositionOfTheirUser) {
    const auto a = Generate(*generator_), b = Generate(*generator_);
    a->Seek(5);
    EXPECT_EQ(Read(*b, 1), "0");
    IoctlRequest request("WPAD");
    a->IOCTL(request);
    Write(*a, "x", 1);
    // The request was sent from a's position 5, though b had left the file at 1. The "--" fills 5
    // and 6, and a's next write follows at 7.
    EXPECT_EQ(Read(*b, 9), "1234--x89");
}

TEST_F(PositionalFile, ServesSeveralThreads) {
    std::string contents;
    for (int i = 0; i < 1000; ++i) contents += std::to_string(i);
    const auto generator = CreateRiFileCloneGenerator(MakePlainFile(contents));
    // Declared after the contents and the generator, so the threads are joined before these are
    // destroyed.
    std::vector<std::jthread> threads;
    for (unsigned seed = 0; seed < 4; ++seed)
        threads.emplace_back([&, seed] {
            const Driven driven = DriveBesidePlainFile(*Generate(*generator), contents, seed);
            EXPECT_EQ(driven.failures, 0u);
        });
}

}  // namespace
}  // namespace VizOdiziv
