/*
 * Examines one volume of an archive: first the header at its start, then the footer at its end,
 * which marks the last volume. GetArchiveVolumeInfo drives this and copies the checked header into
 * its result before it looks for a footer, so a footer error leaves those values filled. The
 * header must be read first, since its volume number gives the size of the footer's table, and a
 * long footer is compared with it. Failures come back as Error values.
 */
#include "backup/volume_header.h"

#include <zlib.h>

#include <algorithm>
#include <cstddef>

#include "backup/messages.h"

namespace backupmedia {
namespace {

using namespace Common;

constexpr uint32_t kShortMagic = 0x8F5C36C6;
constexpr uint32_t kOtherShortMagic = 0x44686EB4;
constexpr uint32_t kLongMagic = 0xA2B924CE;
constexpr uint32_t kFooterMagic = 0x179631B4;

constexpr size_t kShortSize = 12;
constexpr size_t kMinLongSize = 24;
constexpr size_t kMaxLongSize = 36;
// Where uint64_t is aligned to 8 bytes, the struct itself takes 40 bytes, so sizes of stored
// headers come from these constants and not from sizeof.
static_assert(offsetof(VolumeHeader, Reserved) + 4 == kMaxLongSize);

constexpr uint16_t kFlagged = 1;

char* BytesOf(VolumeHeader& header) { return reinterpret_cast<char*>(&header); }

Error ReadExactly(ri_file& file, void* buffer, size_t size) {
    Read(file, buffer, size);
    return file.TakeError();
}

Error CheckSize(const VolumeHeader& header) {
    const bool is_valid = header.Size >= kMinLongSize && header.Size <= kMaxLongSize;
    return is_valid ? Error() : Error(Messages::FileCorrupted);
}

Error CheckVolumeHeader(VolumeHeader header) {
    bool is_valid = header.VolumeNumber != 0 && header.ArchiveId != 0;
    if (header.Magic == kLongMagic && header.Size > kMinLongSize) {
        // The checksum covers the stored bytes with its own field set to 0. The header was passed
        // by value, so the caller keeps the stored checksum. A header of 24 bytes ends before that
        // field and is accepted without one.
        const uint32_t checksum = std::exchange(header.Checksum, 0);
        const auto* const bytes = reinterpret_cast<const Bytef*>(&header);
        is_valid = is_valid && adler32(1, bytes, header.Size) == checksum;
    }
    return is_valid ? Error() : Error(Messages::FileCorrupted);
}

Error ReadAndCheckHeader(ri_file& file, VolumeHeader& header) {
    header = {};
    file.Rewind();
    if (Error error = ReadExactly(file, &header.Magic, sizeof header.Magic)) return error;

    if (header.Magic == kShortMagic || header.Magic == kOtherShortMagic) {
        uint32_t id_and_number[2] = {};
        static_assert(sizeof header.Magic + sizeof id_and_number == kShortSize);
        if (Error error = ReadExactly(file, id_and_number, sizeof id_and_number)) return error;
        header.ArchiveId = id_and_number[0];
        header.VolumeNumber = id_and_number[1];
    } else if (header.Magic == kLongMagic) {
        if (Error error = ReadExactly(file, &header.Size, sizeof header.Size)) return error;
        // The size must be checked before it sets the length of the next read, which goes straight
        // into the struct: 36 means 30 more bytes after the 6 already read.
        if (Error error = CheckSize(header)) return error;
        constexpr size_t kRest = offsetof(VolumeHeader, Flags);
        if (Error error = ReadExactly(file, BytesOf(header) + kRest, header.Size - kRest))
            return error;
    } else {
        return Error(Messages::FileCorrupted);
    }
    return CheckVolumeHeader(header);
}

bool IsNotSupported(const Error& error) {
    return bool(error.FindByCode(Messages::NotSupported.code));
}

uint64_t GetModificationTime(ri_dir& location, const String& name) {
    String leaf = name;
    const auto folder = location.OpenDirOfFile(leaf);
    const auto entry = folder ? folder->GetIterator(leaf) : nullptr;
    // A time that can't be had is no failure of the examination: the error is dropped and the
    // result is 0.
    location.SetError({});
    return entry && entry->IsOk() ? entry->GetModificationTime() : 0;
}

}  // namespace

Error ReadVolumeHeader(ri_file& file, VolumeHeader& header) {
    Error error = ReadAndCheckHeader(file, header);
    if (!error.FindByCode(Messages::CannotLockFile.code)) return error;

    // Only a read that met a lock gets here. Once the shared lock on the header is granted, the
    // header is read afresh; where locks are not supported, it is read again without one.
    file.LockShared(0, kMaxLongSize, true);
    error = file.TakeError();
    if (error && !IsNotSupported(error)) return error;
    error = ReadAndCheckHeader(file, header);
    file.Unlock(0, kMaxLongSize);
    file.SetError({});
    return error;
}

Error CheckLastVolume(ri_file& file, const VolumeHeader& header) {
    const uint64_t file_size = file.GetSize();
    if (file.HasError()) return file.TakeError();

    // Backwards, the end of a volume reads as a long header or begins with the other magic.
    VolumeHeader copy;
    const size_t size = std::min<uint64_t>(file_size, kMaxLongSize);
    file.SeekEnd(-int64_t(size));
    if (Error error = ReadExactly(file, &copy, size)) return error;
    // The last stored byte becomes the first, so a long footer starts at offset 0 of the struct
    // whatever its size.
    std::reverse(BytesOf(copy), BytesOf(copy) + size);

    uint64_t footer_size = 0;
    // This magic is stored in the usual byte order, so the reversal has swapped it. Apart from the
    // magic, this form is judged only by the volume number and the size of the file.
    if (copy.Magic == __builtin_bswap32(kFooterMagic)) {
        if (header.VolumeNumber > 1'000'000) return Error(Messages::FileCorrupted);
        footer_size = uint64_t{8} * header.VolumeNumber + sizeof kFooterMagic;
    } else if (copy.Magic == kLongMagic) {
        if (Error error = CheckSize(copy)) return error;
        // Behind a footer shorter than 36 bytes the copy holds what precedes it in the file, which
        // must not pass for header fields.
        std::fill(BytesOf(copy) + copy.Size, BytesOf(copy) + kMaxLongSize, 0);
        if (Error error = CheckVolumeHeader(copy)) return error;
        if (copy.ArchiveId != header.ArchiveId || copy.ArchiveTag != header.ArchiveTag ||
            copy.VolumeNumber != header.VolumeNumber)
            return Error(Messages::FileCorrupted);
        // Volume 3 with a 36-byte footer needs 3 * 12 + 36 = 72 bytes; with the 12 of the smallest
        // header, the file must have at least 84.
        footer_size = uint64_t{12} * header.VolumeNumber + copy.Size;
    } else {
        return Error(Messages::NotLastVolume);
    }
    // Nobody needs the table itself. It is whole when there is room for it behind the header.
    return file_size < kShortSize + footer_size ? Error(Messages::FileCorrupted) : Error();
}

Error GetArchiveVolumeInfo(ri_dir& location, const String& name, ArchiveVolumeInfo& info) {
    const auto file = location.OpenI(name, kShared);
    if (!file) {
        Error error = location.TakeError();
        return error ? error : Error(Messages::FileNotFound);
    }
    if (file->HasError()) return file->TakeError();

    VolumeHeader header;
    if (Error error = ReadVolumeHeader(*file, header)) return error;

    info.Format = header.Magic == kShortMagic ? 1 : header.Magic == kOtherShortMagic ? 2 : 3;
    info.VolumeNumber = header.VolumeNumber;
    info.ArchiveId = header.ArchiveId;
    info.ArchiveTag = header.ArchiveTag;
    info.State = header.Flags & kFlagged ? VolumeState::Flagged : VolumeState::Middle;
    info.ModificationTime = GetModificationTime(location, name);
    if (info.State == VolumeState::Flagged) return {};

    constexpr uint64_t kLockedLength = 0x100000000;
    file->LockShared(0, kLockedLength, false);  // until the file is closed
    Error error = file->TakeError();
    if (error && !IsNotSupported(error)) return error;

    error = CheckLastVolume(*file, header);
    // A missing footer is the normal case for a volume in the middle, which State already says.
    if (error.GetCode() == Messages::NotLastVolume.code) return {};
    if (!error) info.State = VolumeState::Last;
    return error;
}

}  // namespace backupmedia
