/*
 * Supplies the answers that file types inherit for operations they lack, and functions that read,
 * write and copy whole amounts through the single virtual calls. Results travel in the error that
 * each file keeps, so the caller checks the file after a call; SimpleCopyFile takes that error out
 * and returns it instead.
 */
#include "core/file/file.h"

#include <memory>

namespace Common {

void file_object::IOCTL(IoctlRequest&) { SetNotSupported(); }

void file_object::SetNotSupported(Here here) {
    if (IsOk()) SetError(Error(RaisedText(Messages::NotSupported, here)));
}

uint64_t raccess_file::GetSize() {
    const uint64_t position = SeekRel(0);
    // The size is the position that a seek to the end gives, so the old position has to be fetched
    // before and set again after.
    const uint64_t size = SeekEnd(0);
    Seek(static_cast<int64_t>(position));
    return size;
}

void raccess_file::Unlock(uint64_t, uint64_t) { SetNotSupported(); }
void ri_file::LockShared(uint64_t, uint64_t, bool) { SetNotSupported(); }
void ro_file::LockExclusive(uint64_t, uint64_t, bool) { SetNotSupported(); }

void Read(i_file& file, void* buffer, size_t size) {
    size_t done = 0, count;
    do {  // a file may give fewer bytes than asked before its end, too
        file.Read(static_cast<char*>(buffer) + done, size - done, count);
        done += count;
    } while (count != 0 && done < size && file.IsOk());
    // An error that the file already has is more exact and stays. A size of 0 ends after one round
    // with done == size and is no error.
    if (file.IsOk() && done != size) file.SetError(Error(Messages::EndOfFile));
}

void Write(o_file& file, const void* buffer, size_t size) {
    size_t count = 0;
    file.Write(buffer, size, count);
    if (file.IsOk() && count != size) file.SetError(Error(Messages::DiskFull));
}

Error SimpleCopyFile(i_file* source, o_file* destination, size_t block_size, uint64_t* copied) {
    if (copied) *copied = 0;
    if (!source) return Error(Messages::CannotReadFile);
    if (!destination) return Error(Messages::CannotWriteFile);

    const auto block = std::make_unique_for_overwrite<char[]>(block_size);
    while (true) {
        size_t count;
        source->Read(block.get(), block_size, count);
        if (source->HasError()) return source->TakeError();
        if (count == 0) return {};
        Write(*destination, block.get(), count);
        if (destination->HasError()) return destination->TakeError();
        if (copied) *copied += count;
    }
}

}  // namespace Common
