#pragma once

#include <memory>
#include <string>

#include "core/file/file.h"

// Whatever shows, wraps or feeds a file must behave as the file itself. The driver finds out: it
// makes random calls to such an object and the same ones to a plain file.
//
//     auto below = std::make_shared<FailingFile>(MakePlainFile(contents));
//     const Driven driven = DriveBesidePlainFile(*CreateDecorator(below), contents);
//     EXPECT_EQ(driven.failures, below->failures);

// A file of the file system that has no name and goes with its object. It starts at position 0.
std::unique_ptr<Common::rio_file> MakePlainFile(const std::string& contents);

// All bytes of a file, from its start.
std::string ContentsOf(Common::ri_file& file);

// Hands its calls on to another file, but fails every fifth with "canceled", without any effect.
class FailingFile final : public Common::rio_file {
public:
    explicit FailingFile(std::unique_ptr<Common::rio_file> file) : file_(std::move(file)) {}

    void Read(void* buffer, size_t size, size_t& count) override;
    void Write(const void* buffer, size_t size, size_t& count) override;
    void Flush() override;
    void Truncate(int64_t size) override;
    uint64_t GetSize() override;
    uint64_t Seek(int64_t position) override;
    uint64_t SeekRel(int64_t distance) override;
    uint64_t SeekEnd(int64_t distance) override;

    size_t failures = 0;

private:
    bool MayPass();

    const std::unique_ptr<Common::rio_file> file_;
    size_t calls_ = 0;
};

struct Driven {
    std::string contents;  // what the object must have made of the contents by its writes
    size_t failures;       // how many calls failed
};

// Reads, writes and seeks, as far as the object is an i_file, an o_file and a raccess_file, from
// position 0 and with every seek between the start and the end. It must give the same bytes and
// positions as a plain file with the same contents. Only a FailingFile below may make it fail: its
// error must be in that of the object, which then goes on behind the bytes that it counted.
Driven DriveBesidePlainFile(Common::file_object& object, const std::string& contents,
                            unsigned seed = 1);
