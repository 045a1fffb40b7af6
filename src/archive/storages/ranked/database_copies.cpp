/*
 * Keeps local copies of a place's streams and stores them back. The state of a name is in copies_:
 * an entry without a value is a copy in use, one with a value waits to be stored, and without an
 * entry the next load fetches the stream. Load, MarkForUpload and UploadAll take the same mutex,
 * so they run one at a time.
 */
#include "archive/storages/ranked/database_copies.h"

#include "archive/places/meta/trailing_record.h"
#include "core/common/exception.h"
#include "core/file/checked_operations.h"
#include "core/file/os_path.h"
#include "io/files/copy_file.h"
#include "io/files/file_open.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

// Names may come from the archive, and must not lead out of the folder, nor to the file that locks
// it.
void CheckName(const String& name) {
    // The length is given because the set ends in a zero character, at which the view would
    // otherwise stop: slash, backslash and zero are refused.
    constexpr std::u16string_view kRefused(u"/\\\0", 3);
    if (name.empty() || name.starts_with(u'.') || name.find_first_of(kRefused) != name.npos)
        throw Error(Messages::InvalidUsage);
}

void CopyWhole(Common::ri_file& source, Common::o_file& destination) {
    const uint64_t size = Common::GetFileSize(source);
    const CopyResult result = CopyStream(source, destination);
    Common::ThrowIfError(result.Error);
    // A copy that ends early without an error is caught here, by the size taken before it.
    if (result.BytesCopied != size) throw Error(Messages::EndOfFile);
}

}  // namespace

FileMirroringEngine::FileMirroringEngine(std::shared_ptr<ArchivePlace> place)
    : place_(std::move(place)),
      folder_(CreateTemporaryDirectory(*OpenTempDirectory(), u"", true)),
      directory_(Common::OpenDirectoryByPath(folder_->GetPath())) {}

String FileMirroringEngine::Load(const String& stream_name) {
    CheckName(stream_name);
    const std::lock_guard lock(mutex_);
    if (!copies_.contains(stream_name) && place_->DoesExist(stream_name)) {
        const auto stream = place_->OpenForRead(stream_name, STREAM_OLD_FORMAT);
        const auto copy = Common::EnsureOpenedFileObject(
            directory_->Create(stream_name, Common::kShared), *directory_);
        CopyWhole(*stream, *copy);
    }
    // Takes back an earlier mark, too: a copy that is loaded again must be marked again before
    // UploadAll. If the copying above throws, no entry is made, and the next call tries again.
    copies_[stream_name].reset();
    return Common::JoinPath(folder_->GetPath(), stream_name);
}

void FileMirroringEngine::MarkForUpload(const String& loaded_name, const String& stream_name) {
    const std::lock_guard lock(mutex_);
    copies_[loaded_name] = stream_name;
}

void FileMirroringEngine::UploadAll() {
    const std::lock_guard lock(mutex_);
    for (const auto& [loaded_name, stream_name] : copies_)
        if (!stream_name)
            throw Common::MakeExpressionTestError("isClosed").With("path", loaded_name);
    for (; !copies_.empty(); copies_.erase(copies_.begin()))
        Upload(copies_.begin()->first, *copies_.begin()->second);
}

void FileMirroringEngine::Upload(const String& loaded_name, const String& stream_name) {
    const auto copy = OpenFile(*directory_, loaded_name, Common::kShared);
    const auto stream = place_->OpenForWrite(stream_name, STREAM_OLD_FORMAT);
    SendHdchRequest(*stream, kFrames);
    CopyWhole(*copy, *stream);
    Common::CheckedFlush(*stream);
    // Comes after the flush: if storing throws, the copy and its entry remain, and another
    // UploadAll goes on with this one and the rest.
    directory_->Remove(loaded_name);
    Common::EnsureFileObjectValid(*directory_);
}

String GetDatabasesMirrorFolder() { return Common::GetFullPath(*OpenTempDirectory()); }

}  // namespace VizOdiziv
