/*
 * Encrypts one segment into a target and closes it with a trailer. Data goes through the
 * encrypting layer, while the trailer goes to the target directly and stays unencrypted. The
 * segment's numbers gather on the way: start and head in the constructor, data size in Write, tail
 * in Flush.
 */
#include "backup/crypt/segment_writer.h"

#include "backup/crypt/crypt_wrapping.h"
#include "backup/error_codes.h"
#include "backup/file_requests.h"
#include "core/common/checked_cast.h"
#include "io/files/file_delegate.h"

namespace Backup::Streams::Crypto {
namespace {

using namespace Common;
using namespace VizOdiziv;

// Keeps the flush of the encrypting layer from the target, where the trailer is still to come.
class NoFlushingOFile final : public OFileDelegate {
public:
    using OFileDelegate::OFileDelegate;
    void Flush() override {}
};

}  // namespace

EncryptedStream::EncryptedStream(std::shared_ptr<o_file> target, std::u16string_view password,
                                 uint32_t algorithm, uint64_t offset, uint64_t logical_offset,
                                 uint64_t foreign_size)
    : target_(std::move(target)) {
    // The bytes before the offset count as head: offset 1000 with 200 foreign bytes starts the
    // segment at 800.
    segment_.start_offset = offset - foreign_size;
    segment_.logical_offset = logical_offset;
    uint32_t padding, alignment;
    ::Crypto::SecretBytes key;
    encrypting_ =
        WrapForEncrypting(std::make_shared<NoFlushingOFile>(target_), password, &algorithm, offset,
                          segment_.information, padding, alignment, key);
    segment_.head_size = CheckedCast<uint32_t>(foreign_size + padding);
}

void EncryptedStream::Write(const void* buffer, size_t size, size_t& count) {
    count = 0;
    if (!IsOpen()) return;
    encrypting_->Write(buffer, size, count);
    segment_.data_size += count;
    // Moves the layer's error to this stream, and IsOpen then turns away further calls.
    SetError(encrypting_->TakeError());
}

void EncryptedStream::Flush() {
    if (!IsOpen()) return;
    FlenIoctlRequest end;
    // Asked before the layer is dropped, as the trailer needs the size of the tail.
    SendIfSupported(*encrypting_, end);
    segment_.tail_size = end.filler_size;
    if (encrypting_->IsOk()) encrypting_->Flush();
    SetError(encrypting_->TakeError());
    if (HasError()) return;

    // Null marks the segment as complete, whether or not the trailer below succeeds.
    encrypting_.reset();
    segment_.WriteTrailer(*target_);
    SetError(target_->TakeError());
}

void EncryptedStream::IOCTL(IoctlRequest& request) {
    if (!IsOpen()) return;
    encrypting_->IOCTL(request);
    SetError(encrypting_->TakeError());
}

bool EncryptedStream::IsOpen() {
    if (IsOk() && !encrypting_) SetError(Error(kStreamIsFinished));
    return IsOk();
}

}  // namespace Backup::Streams::Crypto
