#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "io/combined_rio_file.h"
#include "io/crc32_file.h"
#include "io/limited_ri_file.h"
#include "io/positional_file.h"
#include "io/rifile_cache.h"
#include "support/file_driver.h"

// All that wraps a file must pass for the file itself, whatever lies below.
namespace VizOdiziv {
namespace {

using namespace Common;

constexpr int64_t kFarthest = std::numeric_limits<int64_t>::max();

template <class File>
struct Decorator {
    const char* name;
    std::function<std::unique_ptr<File>(std::shared_ptr<File>)> create;
};

template <class File, class Delegate>
std::unique_ptr<File> Wrap(std::shared_ptr<File> file) {
    return std::make_unique<Delegate>(std::move(file));
}

std::unique_ptr<ri_file> Cache(std::shared_ptr<ri_file> file) {
    return CreateCachedRIFile(std::move(file), CreateLruBlockCache(300, 4));
}

std::unique_ptr<ri_file> Window(std::shared_ptr<ri_file> file) {
    const int64_t size = file->GetSize();
    return CreateLimitedRiFile(std::move(file), 0, size);
}

template <class File, class Create>
std::unique_ptr<File> Clone(std::shared_ptr<File> file, Create create) {
    std::unique_ptr<File> clone;
    create(Wrap<File,
                std::conditional_t<std::is_same_v<File, ri_file>, RIFileDelegate, RioFileDelegate>>(
               std::move(file)))
        ->Generate(clone);
    return clone;
}

const Decorator<ri_file> kReaders[] = {
    {"delegate", Wrap<ri_file, RIFileDelegate>},
    {"holder", Wrap<ri_file, ri_file_delegate_holder>},
    {"window", Window},
    {"cache", Cache},
    {"clone", [](auto file) { return Clone(std::move(file), CreateRiFileCloneGenerator); }},
};

const Decorator<rio_file> kWriters[] = {
    {"delegate", Wrap<rio_file, RioFileDelegate>},
    {"sum", Wrap<rio_file, Crc32File<rio_file, RioFileDelegate>>},
    {"reader and writer", [](auto file) { return CreateCombinedRioFile(file, file); }},
    {"clone", [](auto file) { return Clone(std::move(file), CreateRioFileCloneGenerator); }},
};

std::string SomeBytes() {
    std::string bytes(5000, '\0');
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * i / 7);
    return bytes;
}

TEST(FileDecorators, ReadAsThePlainFileOverWhateverLiesBelow) {
    const std::string bytes = SomeBytes();
    for (const Decorator<ri_file>& decorator : kReaders) {
        const auto failing = std::make_shared<FailingFile>(MakePlainFile(bytes));
        const std::pair<const char*, std::shared_ptr<ri_file>> files[] = {
            {"a plain file", MakePlainFile(bytes)},
            {"a window", CreateLimitedRiFile(MakePlainFile("before" + bytes + "behind"), 6, 5000)},
            {"a cache", Cache(MakePlainFile(bytes))},
            {"a failing file", failing},
        };
        for (const auto& [name, file] : files) {
            SCOPED_TRACE(std::string(decorator.name) + " over " + name);
            const Driven driven = DriveBesidePlainFile(*decorator.create(file), bytes);
            EXPECT_EQ(driven.failures, file == failing ? failing->failures : 0);
        }
        EXPECT_GT(failing->failures, 50u);
    }
}

TEST(FileDecorators, WriteAsThePlainFile) {
    const std::string bytes = SomeBytes();
    for (const Decorator<rio_file>& decorator : kWriters) {
        SCOPED_TRACE(decorator.name);
        const std::shared_ptr<rio_file> plain = MakePlainFile(bytes);
        const Driven driven = DriveBesidePlainFile(*decorator.create(plain), bytes);
        EXPECT_EQ(driven.failures, 0u);
        EXPECT_TRUE(ContentsOf(*plain) == driven.contents);

        const auto failing = std::make_shared<FailingFile>(MakePlainFile(bytes));
        const size_t failures = DriveBesidePlainFile(*decorator.create(failing), bytes).failures;
        EXPECT_EQ(failures, failing->failures);
    }
}

// Before the start, past the end, and where sums no longer fit: an error or no bytes, never others.
TEST(FileDecorators, HaveNothingOutsideTheFile) {
    for (const Decorator<ri_file>& decorator : kReaders) {
        for (const int64_t position :
             {int64_t{-11}, int64_t{11}, int64_t{1} << 40, kFarthest, -kFarthest, -kFarthest - 1}) {
            const auto file = decorator.create(MakePlainFile("0123456789"));
            const std::function<void()> ways[] = {[&] { file->Seek(position); },
                                                  [&] { file->SeekRel(position); },
                                                  [&] { file->SeekEnd(position); }};
            for (const auto& seek : ways) {
                SCOPED_TRACE(std::string(decorator.name) + " at " + std::to_string(position));
                seek();
                char buffer[4];
                size_t count = 4;
                file->Read(buffer, 4, count);
                EXPECT_EQ(count, 0u);

                const Error error = file->TakeError();
                const bool must_fail = position < 0 || decorator.name == std::string("window");
                if (must_fail || error) {
                    EXPECT_TRUE(error.FindByCode(Messages::CannotSeekFile.code));
                }
                file->Seek(8);
                file->Read(buffer, 4, count);
                EXPECT_EQ(std::string(buffer, count), "89");
            }
        }
    }
}

}  // namespace
}  // namespace VizOdiziv
