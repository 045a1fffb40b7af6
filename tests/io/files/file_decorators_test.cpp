#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <map>

#include "io/files/cached_ri_file.h"
#include "io/files/combined_rio_file.h"
#include "io/files/crc32_file.h"
#include "io/files/limited_ri_file.h"
#include "io/files/shared_file.h"
#include "io/streams/files_over_streams.h"
#include "io/streams/input_streams.h"
#include "io/streams/output_streams.h"
#include "support/file_driver.h"
#include "support/thrown_error.h"

// All that wraps a file, as a file or as a stream, must pass for the file itself, whatever lies
// below.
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

// A stream as a file.
class StreamedFile final : public ri_file {
public:
    StreamedFile(std::shared_ptr<RandomAccessInputStream> stream, uint64_t size)
        : stream_(stream), reader_(CreateIFileOverInputStream(stream)), size_(size) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (HasError()) return;
        reader_->Read(buffer, size, count);
        SetError(reader_->TakeError());
    }
    uint64_t GetSize() override {
        return Try([&] { return stream_->PRead(0, size_ + 1)->GetDataSize(); });
    }
    uint64_t Seek(int64_t position) override {
        return Try([&] { return stream_->SetPosition(position), position; });
    }
    uint64_t SeekRel(int64_t distance) override {
        const uint64_t position = Try([&] { return stream_->GetPosition(); });
        return Seek(position + distance);
    }
    uint64_t SeekEnd(int64_t distance) override { return Seek(size_ + distance); }

private:
    template <class Operation>
    uint64_t Try(Operation operation) {
        uint64_t result = 0;
        if (IsOk()) SetError(ThrownError([&] { result = operation(); }));
        return result;
    }

    const std::shared_ptr<RandomAccessInputStream> stream_;
    const std::unique_ptr<i_file> reader_;
    const uint64_t size_;
};

std::unique_ptr<ri_file> Stream(std::shared_ptr<ri_file> file) {
    const uint64_t size = file->GetSize();
    return std::make_unique<StreamedFile>(CreateInputStreamOverRiFile(std::move(file)), size);
}

std::unique_ptr<ri_file> SharedStream(std::shared_ptr<ri_file> file) {
    const uint64_t size = file->GetSize();
    auto stream = CreateInputStreamOverRIFileAdapter(
        std::make_unique<RIFileAdapter>(Wrap<ri_file, RIFileDelegate>(std::move(file))));
    return std::make_unique<StreamedFile>(
        CreateThreadSafeRandomAccessInputStream(std::move(stream), std::make_shared<Mutex>()),
        size);
}

std::unique_ptr<rio_file> WriteThroughStream(std::shared_ptr<rio_file> file) {
    auto stream =
        CreateThreadSafeOutputStream(CreateOutputStreamOverOFile(file), std::make_shared<Mutex>());
    return CreateCombinedRioFile(file, CreateOFileOverOutputStream(std::move(stream)));
}

const Decorator<ri_file> kReaders[] = {
    {"delegate", Wrap<ri_file, RIFileDelegate>},
    {"holder", Wrap<ri_file, ri_file_delegate_holder>},
    {"window", Window},
    {"cache", Cache},
    {"clone", [](auto file) { return Clone(std::move(file), CreateRiFileCloneGenerator); }},
    {"stream", Stream},
    {"shared stream", SharedStream},
};

const Decorator<rio_file> kWriters[] = {
    {"delegate", Wrap<rio_file, RioFileDelegate>},
    {"sum", Wrap<rio_file, Crc32File<rio_file, RioFileDelegate>>},
    {"reader and writer", [](auto file) { return CreateCombinedRioFile(file, file); }},
    {"clone", [](auto file) { return Clone(std::move(file), CreateRioFileCloneGenerator); }},
    {"stream", WriteThroughStream},
};

std::string SomeBytes() {
    std::string bytes(5000, '\0');
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * i / 7);
    return bytes;
}

// What may lie below a decorator; each has the same bytes.
std::map<std::string, std::shared_ptr<ri_file>> MakeFiles(const std::string& bytes) {
    const int64_t size = bytes.size();
    return {
        {"a plain file", MakePlainFile(bytes)},
        {"a window", CreateLimitedRiFile(MakePlainFile("before" + bytes + "behind"), 6, size)},
        {"a cache", Cache(MakePlainFile(bytes))},
        {"a buffer", std::make_shared<StreamedFile>(
                         CreateInputStreamOverBuffer(ToBuffer(bytes.data(), size)), size)},
    };
}

TEST(FileDecorators, ReadAsThePlainFileOverWhateverLiesBelow) {
    const std::string bytes = SomeBytes();
    for (const Decorator<ri_file>& decorator : kReaders) {
        const auto failing = std::make_shared<FailingFile>(MakePlainFile(bytes));
        auto files = MakeFiles(bytes);
        files["a failing file"] = failing;
        for (const auto& [name, file] : files) {
            SCOPED_TRACE(decorator.name + (" over " + name));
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
    using Seek = uint64_t (raccess_file::*)(int64_t);
    for (const Decorator<ri_file>& decorator : kReaders)
        for (const auto& [name, below] : MakeFiles("0123456789")) {
            const auto file = decorator.create(below);
            for (const int64_t position : {int64_t{-11}, int64_t{11}, int64_t{1} << 40, kFarthest,
                                           -kFarthest, -kFarthest - 1})
                for (const Seek seek :
                     {&raccess_file::Seek, &raccess_file::SeekRel, &raccess_file::SeekEnd}) {
                    SCOPED_TRACE(decorator.name + (" over " + name) + " at " +
                                 std::to_string(position));
                    char buffer[4];
                    size_t count = 4;
                    (*file.*seek)(position);
                    file->Read(buffer, 4, count);
                    EXPECT_EQ(count, 0u);

                    // A buffer has a place for every position, a window for its own alone.
                    const Error error = file->TakeError();
                    if (error || (position < 0 && name != "a buffer") ||
                        decorator.name == std::string("window")) {
                        EXPECT_TRUE(error.FindByCode(Messages::CannotSeekFile.code));
                    }
                    file->Seek(8);
                    file->Read(buffer, 4, count);
                    EXPECT_EQ(std::string(buffer, count), "89");
                    file->Rewind();
                }
        }
}

}  // namespace
}  // namespace VizOdiziv
