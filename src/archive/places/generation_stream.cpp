#include "archive/places/generation_stream.h"

#include "archive/places/messages.h"
#include "archive/places/meta/stream_format.h"
#include "archive/places/meta/trailing_record.h"
#include "archive/places/stream_names.h"
#include "core/common/exception.h"
#include "core/file/checked_operations.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using Common::Guid;
using Common::MutexGuard;
using Common::String;

constexpr uint64_t kLongestVersion = 4096;

// A generation stream that a power cut takes away certifies nothing, so it needs no flush.
class UnflushedFile final : public RioFileDelegate {
public:
    using RioFileDelegate::RioFileDelegate;
    void Flush() override {}
};

}  // namespace

StreamBasedDeletionCoordinator::StreamBasedDeletionCoordinator(
    std::shared_ptr<BackupStreamAccessor> accessor, const String& stream_name,
    std::shared_ptr<ArchiveMeta> meta)
    : accessor_(std::move(accessor)),
      stream_name_(stream_name),
      meta_(std::move(meta)),
      version_(meta_->GetMetadataUpdateId()) {}

bool StreamBasedDeletionCoordinator::IsMetadataCertified() {
    try {
        StreamDescription description;
        const auto payload =
            OpenStreamReader(accessor_->OpenStream(stream_name_, 0)->OpenForRead(), description);
        const std::vector<uint8_t> text = ReadFooter(*payload, kLongestVersion);
        return IsStreamHeaderOfArchive(*meta_, KIND_DATA, description) &&
               Common::ParseGuidOrNull(std::string(text.begin(), text.end()).c_str()) == version_;
    } catch (const Common::Error& error) {
        if (error.GetCode() == Messages::ArchiveTooNew.code) throw;
        return false;  // deleted, being written, or cut
    }
}

void StreamBasedDeletionCoordinator::CheckStreamVersion() {
    const MutexGuard guard(&mutex_);
    is_update_required_ = !IsMetadataCertified();
}

bool StreamBasedDeletionCoordinator::IsMetadataUpdateRequired() {
    const MutexGuard guard(&mutex_);
    return is_update_required_;
}

void StreamBasedDeletionCoordinator::StartDeletion() {
    const MutexGuard guard(&mutex_);
    is_update_required_ = true;
    DeleteStreamIfThere(*accessor_, stream_name_);
}

void StreamBasedDeletionCoordinator::StartMetadataUpdate() {
    const MutexGuard guard(&mutex_);
    version_ = NewGuid();
    String real_name;
    const auto file =
        accessor_->CreateStream(stream_name_, BackupStreamAccessor::OLD_FORMAT, real_name);
    Common::CheckExpression(stream_name_ == real_name, "StreamName == realName");
    const auto writer = CreateStreamWriter(std::make_shared<UnflushedFile>(file),
                                           DescribeStream(*meta_, stream_name_, KIND_DATA));
    const std::string text = version_.ToString();
    WriteFooter(*writer, std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
    Common::CheckedFlush(*writer);
}

Guid StreamBasedDeletionCoordinator::GetStreamVersion() {
    const MutexGuard guard(&mutex_);
    return version_;
}

}  // namespace VizOdiziv
