// Reading a file of 1 GB through the block cache, as archives are read, and through a stream, as
// blobs are, against plain pread and std::ifstream. The system has the whole file in memory, so
// what is measured is the way to there.

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <random>
#include <vector>

#include "core/file/posix_file.h"
#include "io/files/cached_ri_file.h"
#include "io/streams/input_streams.h"
#include "side_by_side.h"

namespace {

using namespace Common;
using namespace VizOdiziv;

constexpr int64_t kMiB = 1 << 20, kFileSize = 1024 * kMiB;
constexpr size_t kBlockSize = 256 << 10, kBlocks = 32;

// The ways to read: each has Seek and Read.
class Pread {
public:
    explicit Pread(int file) : file_(file) {}
    void Seek(int64_t position) { position_ = position; }
    void Read(char* buffer, size_t size) { position_ += pread(file_, buffer, size, position_); }

private:
    const int file_;
    int64_t position_ = 0;
};

class Ifstream {
public:
    explicit Ifstream(int file) : file_("/proc/self/fd/" + std::to_string(file)) {}
    void Seek(int64_t position) { file_.seekg(position); }
    void Read(char* buffer, size_t size) { file_.read(buffer, size); }

private:
    std::ifstream file_;
};

class Cached {
public:
    explicit Cached(int file)
        : file_(CreateCachedRIFile(std::make_shared<posix_file>(dup(file), kShared),
                                   CreateLruBlockCache(kBlockSize, kBlocks))) {}
    void Seek(int64_t position) { file_->Seek(position); }
    void Read(char* buffer, size_t size) {
        size_t count;
        file_->Read(buffer, size, count);
    }

private:
    const std::unique_ptr<ri_file> file_;
};

// Gives a buffer of its own for every read.
class Streamed {
public:
    explicit Streamed(int file)
        : stream_(CreateInputStreamOverRiFile(std::make_shared<posix_file>(dup(file), kShared))) {
        stream_->SetPosition(0);
    }
    void Read(char*, size_t size) { Bench::Use(stream_->Read(size)->GetData()[0]); }

private:
    const std::unique_ptr<RandomAccessInputStream> stream_;
};

template <class Way>
Bench::Seconds ReadInSequence(int file) {
    Way way(file);
    alignas(64) char buffer[64 << 10];  // where it begins makes a tenth of the time
    return Bench::Time([&] {
        for (int64_t left = kFileSize; left > 0; left -= sizeof buffer) {
            way.Read(buffer, sizeof buffer);
            Bench::Use(buffer[0]);
        }
    });
}

// Reads anywhere in the first `range` bytes, the second time round.
template <class Way>
Bench::Seconds ReadAtRandom(int file, int64_t range, int reads) {
    Way way(file);
    std::vector<char> buffer(4 << 10);
    for (int64_t position = 0; position < range; position += buffer.size())
        way.Read(buffer.data(), buffer.size());
    std::minstd_rand random;
    return Bench::Time([&] {
        for (int i = 0; i < reads; ++i) {
            way.Seek(random() % (range - buffer.size()));
            way.Read(buffer.data(), buffer.size());
            Bench::Use(buffer[0]);
        }
    });
}

template <class Ours, class Theirs>
void CompareReading(int file, const char* rival) {
    Bench::PrintHead("a file of 1 GB, block cache of 8 MiB", rival);
    Bench::Compare(
        "all of it, 64 KiB at a time", [=] { return ReadInSequence<Ours>(file); },
        [=] { return ReadInSequence<Theirs>(file); });
    Bench::Compare(
        "100,000 times 4 KiB out of 8 MiB",
        [=] { return ReadAtRandom<Ours>(file, 8 * kMiB, 100'000); },
        [=] { return ReadAtRandom<Theirs>(file, 8 * kMiB, 100'000); });
    Bench::Compare(
        "1,000 times 4 KiB out of 1 GB", [=] { return ReadAtRandom<Ours>(file, kFileSize, 1000); },
        [=] { return ReadAtRandom<Theirs>(file, kFileSize, 1000); }, 3);
}

template <class Theirs>
void CompareStream(int file, const char* rival) {
    Bench::PrintHead("a file of 1 GB, stream", rival);
    Bench::Compare(
        "all of it, 64 KiB at a time", [=] { return ReadInSequence<Streamed>(file); },
        [=] { return ReadInSequence<Theirs>(file); });
}

int CreateFile() {
    char path[] = "/tmp/io_bench.XXXXXX";
    const int file = mkstemp(path);
    unlink(path);  // it goes with this process
    const std::vector<char> content(kMiB, 'x');
    for (int64_t left = kFileSize; left > 0; left -= content.size())
        if (write(file, content.data(), content.size()) != kMiB) {
            std::perror("/tmp");
            std::exit(1);
        }
    return file;
}

}  // namespace

int main() {
    const int file = CreateFile();
    CompareReading<Cached, Pread>(file, "pread");
    CompareReading<Cached, Ifstream>(file, "std::ifstream");
    CompareStream<Pread>(file, "pread");
    CompareStream<Ifstream>(file, "std::ifstream");
}
