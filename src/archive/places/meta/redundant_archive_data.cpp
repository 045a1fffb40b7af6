#include "archive/places/meta/redundant_archive_data.h"

#include <algorithm>

#include "archive/places/messages.h"
#include "archive/places/meta/trailing_record.h"
#include "archive/places/meta/volumes_info.h"
#include "archive/places/stream_names.h"
#include "backup/volume_names.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "core/file/posix_file.h"
#include "io/files/copy_file.h"
#include "io/files/file_delegate.h"
#include "io/files/file_stub.h"
#include "io/files/limited_ri_file.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::ri_file;
using Common::rio_file;
using Common::String;

constexpr char16_t kSecondCopy[] = u"dup";

// A commit is a single record, so behind the last whole end there is less.
constexpr uint64_t kSearchedSize = kLargestRecord + (1 << 20);

constexpr std::string_view kRecord = "\xA5\x76\xFE\xA8";  // so does the first commit begin

// When old commits are freed, so much stays of the first one. It shows that there were some. And a
// location may begin its files with a header, which is shorter, but pass the request on as it is:
// then neither the header nor a later commit is hit.
constexpr uint64_t kKeptSize = 64;
constexpr uint64_t kPageSize = 4096;

std::optional<uint64_t> GetStreamSize(BackupStreamAccessor& accessor, const String& name) {
    const auto stream =
        DoesArchiveStreamExist(accessor, name) ? FindStream(accessor, name) : nullptr;
    return stream ? std::optional(stream->GetSize()) : std::nullopt;
}

// The first bytes may be lost in a power cut.
bool BeginsLikeArchiveData(ri_file& file) {
    constexpr std::string_view kLost("\0\0\0\0", kRecord.size());
    char bytes[kRecord.size()];
    size_t count = std::min<uint64_t>(Common::GetFileSize(file), sizeof bytes);
    Common::CheckedSeek(file, 0);
    Common::CheckedRead(file, bytes, count);
    const std::string_view begin(bytes, count);
    return kRecord.starts_with(begin) || kLost.starts_with(begin);
}

// A power cut in the first commit takes whole sectors, and never leaves just these bytes.
bool HasFreedCommits(ri_file& file) {
    if (Common::GetFileSize(file) < kPageSize) return false;
    std::string begin(512, '\0');
    Common::CheckedSeek(file, 0);
    Common::CheckedRead(file, begin.data(), begin.size());
    return begin.starts_with(kRecord) && begin.find_first_not_of('\0', kKeptSize) == begin.npos;
}

// Whether what was written before the end is as it was. Throws when it can't be read: who took an
// older commit for the last one would wipe this one out.
bool IsWhole(const std::shared_ptr<ri_file>& file, const StreamEnd& end) {
    if (end.description.DataSize > kSearchedSize) return false;
    const Error error = CheckStreamIntegrity(CreateLimitedRiFile(file, 0, end.end));
    if (error && !error.FindByCode(Messages::FileCorrupted.code)) throw error;
    return !error;
}

void CutOnDisk(AppArchiveData& data, uint64_t size) {
    const std::shared_ptr<rio_file> file = data.OpenForWrite();
    file->Truncate(size);
    Common::ThrowIfFileFailed(*file);
    Common::CheckedFlush(*file);
}

std::shared_ptr<AppArchiveData> OpenSecondCopy(
    const std::shared_ptr<BackupStreamAccessor>& accessor, const String& name) {
    const auto open = [&](uint32_t mode) -> std::shared_ptr<AppArchiveData> {
        try {
            return CreateExistingArchiveDataOverStreamAccessor(accessor, name, mode);
        } catch (const Error& error) {
            if (!error.FindByCode(Messages::FileNotFound.code)) throw;
            return CreateNewArchiveDataOverStreamAccessor(accessor, name, false);
        }
    };
    try {
        return open(BackupStreamAccessor::FOLDER_ARCHIVE);
    } catch (const Error& error) {
        if (!error.FindByCode(Messages::StreamModeNotSupported.code)) throw;
        return open(0);  // the location has no folder archives
    }
}

// Makes holes of blocks of zeros as they are written, where it can.
class SparseWriter final : public RioFileDelegate {
public:
    using RioFileDelegate::RioFileDelegate;

    void Write(const void* buffer, size_t size, size_t& count) override {
        const uint64_t start = SeekRel(0);
        RioFileDelegate::Write(buffer, size, count);
        const auto* const bytes = static_cast<const char*>(buffer);
        const auto is_zero = [](char byte) { return byte == 0; };
        if (HasError() || count <= kKeptSize || !std::all_of(bytes, bytes + count, is_zero)) return;
        Common::SdatIoctlRequest hole(start + kKeptSize, count - kKeptSize);
        IOCTL(hole);
        SetError({});
    }
};

// Volumes whose backups were deleted are missing. They become zeros, so that the others keep their
// places. What volumes the new copy has there alone are deleted, too.
void CopyVolumes(const std::shared_ptr<ri_file>& from, uint64_t size, AppArchiveData& data) {
    const auto to = std::make_unique<SparseWriter>(data.OpenForWrite());
    std::vector<VolumeInfo> found;
    for (const VolumeInfo& volume : GetVolumesByRange(*from, 0, size)) {
        const uint64_t length = std::min(volume.Length, size - volume.Start);
        const auto window = CreateLimitedRiFile(from, volume.Start, length);
        const CopyResult result = CopyStream(*window, *to);
        const bool is_missing = IsVolumeGone(result.Error);
        if (result.Status != CS_COMPLETED && !is_missing) throw result.Error;
        if (result.BytesCopied != 0) found.push_back(volume);
        if (result.BytesCopied == length) continue;
        if (!is_missing) throw Error(Messages::EndOfFile);
        const uint64_t rest = length - result.BytesCopied;
        Common::ThrowIfError(CopyStream(*CreatePredefinedFile(0, rest), *to).Error);
    }
    Common::CheckedFlush(*to);
    data.DeleteVolumes([&](const VolumeInfo& volume) {
        return std::ranges::none_of(found, [&](const VolumeInfo& source) {
            return volume.Overlaps(source.Start, source.Length);
        });
    });
}

}  // namespace

// ---- Which copy serves

AppArchiveDataWithRedundancy::AppArchiveDataWithRedundancy(
    std::shared_ptr<BackupStreamAccessor> accessor, std::shared_ptr<AppArchiveData> main_data,
    const String& base_name, bool is_read_only)
    : accessor_(std::move(accessor)),
      copies_{
          Examine(std::move(main_data), false),
          Examine(OpenSecondCopy(accessor_, MakeStreamFileName(base_name, kSecondCopy)), true)} {
    const Copy &main = copies_[0], &second = copies_[1];
    for (const Copy& copy : copies_)
        if (copy.is_foreign && (&copy == &main || !is_read_only))
            throw Error(Messages::NoArchiveMetadata, copy.data->GetName());
    if (main.end == 0 && second.end == 0)
        for (const Copy& copy : copies_) {
            if (copy.error) throw copy.error;  // what can't be read may be an archive
            if (copy.size && HasFreedCommits(*copy.data->OpenForRead()))
                throw Error(Messages::StreamDamaged, copy.data->GetName());
        }

    // A second copy may be left from an older archive of that name.
    const bool is_same_archive =
        main.end == 0 || main.description.ArchiveId == second.description.ArchiveId;
    if (is_same_archive && second.end > main.end) serving_ = 1;

    const Copy &serving = copies_[serving_], &other = copies_[1 - serving_];
    if (serving.end != 0 && other.end < serving.end)
        Common::TraceError(
            serving.description.Version > 2 ? 3 : 1,
            Error(Messages::StreamDamaged, other.data->GetName()).AddReason(other.error));
}

AppArchiveDataWithRedundancy::Copy AppArchiveDataWithRedundancy::Examine(
    std::shared_ptr<AppArchiveData> data, bool is_second) {
    Copy copy{std::move(data)};
    if (!copy.data->Exists()) return copy;
    try {
        const std::shared_ptr<ri_file> file = copy.data->OpenForRead();
        const uint64_t size = Common::GetFileSize(*file);
        copy.size = size;

        // In its middle, a file of somebody else may hold whole archives of ours.
        auto end = FindLastStreamEnd(*file, size - std::min<uint64_t>(size, 1), size);
        copy.is_foreign =
            end ? end->description.Kind != KIND_ARCHIVE_DATA : !BeginsLikeArchiveData(*file);
        if (copy.is_foreign) return copy;
        const uint64_t from = size - std::min(size, kSearchedSize);
        if (!end) end = FindLastStreamEnd(*file, from, size);
        while (end && !IsWhole(file, *end))
            end = FindLastStreamEnd(*file, from, end->payload_size - end->description.DataSize);
        if (!end) {
            if (from != 0) throw Error(Messages::StreamDamaged, copy.data->GetName());
            return copy;
        }

        // A second copy bears the name of the main one. The archive "site_dup" has its own.
        const String name = copy.data->GetName();
        const String first_name = Backup::Utils::VolumeNameGenerator(name).GetVolumeName(0);
        const bool has_own_name =
            end->description.Name == name || end->description.Name == first_name;
        copy.is_foreign =
            is_second != (IsGeneratedStreamName(first_name, kSecondCopy) && !has_own_name);
        if (copy.is_foreign) return copy;
        copy.end = end->end;
        copy.description = end->description;
    } catch (const Error& error) {
        if (error.GetCode() == Messages::ArchiveTooNew.code ||
            error.GetCode() == Messages::ArchiveVersionNotSupported.code)
            throw;
        copy.error = error;
    }
    return copy;
}

bool AppArchiveDataWithRedundancy::HasOlderCommit() const {
    const Copy &main = copies_[0], &second = copies_[1];
    return main.size == main.end && second.size == second.end && main.end != second.end &&
           main.description.ArchiveId == second.description.ArchiveId;
}

std::shared_ptr<ri_file> AppArchiveDataWithRedundancy::OpenForRead() {
    if (!Exists()) throw Error(Messages::ArchiveMetadataNotFound);
    const Copy& copy = copies_[serving_];
    return CreateLimitedRiFile(copy.data->OpenForRead(), 0, copy.end);
}

uint64_t AppArchiveDataWithRedundancy::GetSize() {
    uint64_t size = 0;
    for (const Copy& copy : copies_)
        if (copy.data->Exists()) size += copy.data->GetSize();
    return size;
}

// ---- Changes

// Brings what is written to the main copy to the second one, too, when it is flushed.
class AppArchiveDataWithRedundancy::File final : public RioFileDelegate {
public:
    File(AppArchiveDataWithRedundancy& owner, std::shared_ptr<rio_file> main)
        : RioFileDelegate(std::move(main)), owner_(owner) {}

    void Flush() override {
        RioFileDelegate::Flush();
        if (IsOk()) Common::KeepErrorOf(*this, [this] { owner_.FinishCommit(); });
    }

private:
    AppArchiveDataWithRedundancy& owner_;
};

std::shared_ptr<rio_file> AppArchiveDataWithRedundancy::OpenForWrite() {
    CheckUnchanged();
    is_changing_ = true;
    MakeCopiesAlike();
    return std::make_shared<File>(*this, copies_[0].data->OpenForWrite());
}

// Machines may not see each other's locks, and a share may be mounted over the folder. And a copy
// that couldn't be read may have the last commit. This one would wipe out the backups of others.
void AppArchiveDataWithRedundancy::CheckUnchanged() {
    const Copy& serving = copies_[serving_];
    for (Copy& copy : copies_) {
        if (!copy.error) {
            if (GetStreamSize(*accessor_, copy.data->GetName()) != copy.size)
                throw Error(Messages::ArchiveLocked);
            continue;
        }
        const Copy now = Examine(copy.data, &copy == &copies_[1]);
        copy.size = copy.data->GetSize();  // without one it would be taken back as new
        if (now.error ? copy.size > serving.end : !now.IsLike(serving)) throw copy.error;
    }
}

void AppArchiveDataWithRedundancy::MakeCopiesAlike() {
    Copy &serving = copies_[serving_], &other = copies_[1 - serving_];
    if (serving.end == 0) {
        Delete(serving);
        Delete(other);
        return;
    }
    // What looks alike may have been lost by a flush that failed, and only be read from the cache.
    const bool is_cut = serving.size != serving.end;
    if (is_cut || other.size != other.end || !other.IsLike(serving)) Rebuild(other, serving);
    if (is_cut) Rebuild(serving, other);
    serving_ = 0;
}

// One copy is whole on the disk at any time. A source that was just rebuilt itself may be none: it
// has zeros where the other one couldn't be read.
void AppArchiveDataWithRedundancy::Rebuild(Copy& copy, Copy& source) {
    const Copy now = Examine(source.data, &source == &copies_[1]);
    if (!now.IsLike(source))
        throw Error(Messages::StreamDamaged, source.data->GetName()).AddReason(now.error);
    Common::CheckedFlush(*source.data->OpenForWrite());
    const std::shared_ptr<ri_file> from = source.data->OpenForRead();
    Delete(copy);
    CopyVolumes(from, source.end, *copy.data);
    copy.size = copy.end = source.end;
    copy.description = source.description;
    Common::TraceText(2, Common::Format(Messages::StreamRecovered, copy.data->GetName()));
}

void AppArchiveDataWithRedundancy::Delete(Copy& copy) {
    if (!copy.data->Exists()) return;
    const String name = copy.data->GetName();
    DeleteStreamIfThere(*accessor_, name);
    copy = {CreateNewArchiveDataOverStreamAccessor(accessor_, name, false)};
}

void AppArchiveDataWithRedundancy::FinishCommit() {
    Copy &main = copies_[0], &second = copies_[1];
    const std::shared_ptr<ri_file> from = main.data->OpenForRead();
    const uint64_t size = Common::GetFileSize(*from), old_size = second.size.value_or(0);
    std::vector<char> commit(size - old_size);
    Common::CheckedSeek(*from, old_size);
    Common::CheckedRead(*from, commit.data(), commit.size());
    const std::shared_ptr<rio_file> to = second.data->OpenForWrite();
    Common::CheckedWrite(*to, commit.data(), commit.size());
    Common::CheckedFlush(*to);
    for (Copy& copy : copies_) copy.size = copy.end = size;
    is_changing_ = false;
}

void AppArchiveDataWithRedundancy::DeleteVolumes(const VolumeFilter& is_unused) {
    for (Copy* copy : {&copies_[1], &copies_[0]})
        if (copy->size) copy->data->DeleteVolumes(is_unused);
}

void AppArchiveDataWithRedundancy::FreeOldCommits() {
    uint64_t start = copies_[0].end;
    const std::shared_ptr<ri_file> commits = copies_[0].data->OpenForRead();
    for (int i = 0; i != 3; ++i) {
        const auto end = FindLastStreamEnd(*commits, start - std::min<uint64_t>(start, 1), start);
        if (!end || end->description.DataSize == 0) return;  // the oldest ends don't tell it
        start = end->payload_size - end->description.DataSize;
    }
    start -= start % kPageSize;
    if (start == 0) return;
    for (const Copy& copy : copies_) {
        if (GetVolumesCount(*copy.data->OpenForRead()) != 1) continue;
        Common::SdatIoctlRequest hole(kKeptSize, start - kKeptSize);
        Common::CheckedIoctl(*copy.data->OpenForWrite(), hole);
    }
}

void AppArchiveDataWithRedundancy::FlushToDisk() {
    for (const Copy& copy : copies_)
        if (copy.end != 0) Common::CheckedFlush(*copy.data->OpenForWrite());
}

void AppArchiveDataWithRedundancy::DropNewerCommit() {
    const Copy& serving = copies_[serving_];
    Copy& other = copies_[1 - serving_];
    if (!HasOlderCommit() || other.end < serving.end) return;
    CheckUnchanged();
    CutOnDisk(*other.data, serving.end);
    other = Examine(other.data, &other == &copies_[1]);
}

void AppArchiveDataWithRedundancy::RollBack() {
    if (!is_changing_) return;  // what is new there is the commit of somebody else
    for (const Copy& copy : copies_) {
        const String name = copy.data->GetName();
        const std::optional<uint64_t> size = GetStreamSize(*accessor_, name);
        if (size == copy.size) continue;
        if (!copy.size) {
            accessor_->DeleteStream(name);
            continue;
        }
        CutOnDisk(*copy.data, *copy.size);
    }
}

}  // namespace VizOdiziv
