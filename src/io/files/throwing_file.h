#pragma once

#include <memory>

#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {

// A file that throws its errors. After one it can be used again.
template <class File>
class FileAdapter {
public:
    explicit FileAdapter(std::unique_ptr<File> file) : file_(std::move(file)) {
        Common::EnsureFileObjectNotNull(file_.get());
        Common::EnsureFileValid(*file_);
    }

    // Gives the number of bytes read; 0 is the end of the file.
    uint64_t Read(void* buffer, uint64_t size) {
        return Common::CheckedReadSome(*file_, buffer, size);
    }

    // These need a file that can be read at any position.
    uint64_t Size() { return Common::GetFileSize(*file_); }
    void Seek(int64_t position) { Common::CheckedSeek(*file_, position); }
    uint64_t GetPosition() { return Common::CheckedSeekRel(*file_, 0); }

private:
    const std::unique_ptr<File> file_;
};

using IFileAdapter = FileAdapter<Common::i_file>;
using RIFileAdapter = FileAdapter<Common::ri_file>;

}  // namespace VizOdiziv
