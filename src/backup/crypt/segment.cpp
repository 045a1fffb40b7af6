/*
 * Reads and writes the trailer of an encrypted segment, and passes the data through the encrypting
 * or decrypting layer. A trailer is read backwards from its end, because the signature stands last
 * and tells the form of what lies before it; the sizes found there lead back to the start. When
 * writing, the constructor notes start and head, Write counts the data, and Flush learns the tail
 * and appends the trailer. DecryptionData carries these numbers in both directions.
 */
#include "backup/crypt/segment.h"

#include "backup/crypt/crypt_with_password.h"
#include "backup/error_codes.h"
#include "backup/ioctl_requests.h"
#include "core/common/checked_cast.h"
#include "io/files/file_delegate.h"
#include "io/files/limited_ri_file.h"

namespace Backup::Streams::Crypto {
namespace {

using namespace Common;
using namespace VizOdiziv;

// ---- The end of a segment. All numbers are little-endian.
//
//     key information      when the storage kind is 2
//     its size        4    the same
//     Sizes          16
//     logical offset  8    not in the older form
//     storage kind    4
//     version         4    not in the older form
//     signature       4    of the one form or the other

struct Sizes {
    // Goes to and from the file as raw memory. Two fields of 4 bytes and one of 8 leave no gaps,
    // which makes the 16 bytes of the layout above; a changed order or type changes the format.
    uint32_t tail;
    uint32_t head;
    uint64_t data;
};

constexpr uint32_t kInformationOutside = 1;
constexpr uint32_t kInformationInside = 2;

// Reads what lies before a position, and moves that to its start.
void ReadBefore(ri_file& source, uint64_t& position, void* buffer, size_t size) {
    // From position 100, a field of 4 bytes is read at 96, and the next call ends there. So the
    // calls must follow the layout from its last field to its first.
    position -= size;
    source.Seek(position);
    if (source.IsOk()) Read(source, buffer, size);
    if (source.HasError()) throw Error(kCannotStartStream).AddReason(source.TakeError());
}

template <class Field>
Field ReadBefore(ri_file& source, uint64_t& position) {
    Field field;
    ReadBefore(source, position, &field, sizeof field);
    return field;
}

template <class Field>
void Append(std::vector<uint8_t>& bytes, const Field& field) {
    const auto* const first = reinterpret_cast<const uint8_t*>(&field);
    bytes.insert(bytes.end(), first, first + sizeof field);
}

// Keeps the flush of the encrypting layer from the target, where the trailer is still to come.
class NoFlushingOFile final : public OFileDelegate {
public:
    using OFileDelegate::OFileDelegate;
    void Flush() override {}
};

}  // namespace

DecryptionData::DecryptionData(ri_file& source, uint64_t end, bool is_information_outside)
    : end_offset(end) {
    uint64_t position = end;
    // No part is larger than what lies before it, so none takes more memory than the file has.
    const auto check_fits = [&](uint64_t size) {
        if (size > position) throw Error(kInvalidStreamData);
    };

    const auto signature = ReadBefore<uint32_t>(source, position);
    // The older form has no version and no logical offset, so both members keep their initial 0.
    const bool is_older = signature == GetCryptTrailerSignature(0);
    if (!is_older) {
        // All versions but 0 share one signature. A newer trailer therefore passes here and is
        // refused by its number below, with an error that says so.
        if (signature != GetCryptTrailerSignature(GetCryptTrailerVersion()))
            throw Error(kInvalidStreamData);
        version = ReadBefore<uint32_t>(source, position);
        if (version > GetCryptTrailerVersion()) throw Error(kNewerStreamVersion);
    }
    const auto storage_kind = ReadBefore<uint32_t>(source, position);
    // Without information from outside, the trailer must hold it. Otherwise the bytes before the
    // sizes would be taken for its length.
    if (!is_information_outside && storage_kind == kInformationOutside)
        throw Error(kInvalidStreamData);
    if (!is_older) logical_offset = ReadBefore<uint64_t>(source, position);

    const auto sizes = ReadBefore<Sizes>(source, position);
    tail_size = sizes.tail;
    head_size = sizes.head;
    data_size = sizes.data;
    if (!is_information_outside) {
        const auto size = ReadBefore<uint32_t>(source, position);
        check_fits(size);
        information.resize(size);
        ReadBefore(source, position, information.data(), size);
    }
    // Steps back over tail, data and head: from 1000, with 16, 900 and 32, the start is 52. Each
    // size is checked against what is left, as a sum of all three could overflow.
    for (const uint64_t size : {uint64_t{tail_size}, data_size, uint64_t{head_size}}) {
        check_fits(size);
        position -= size;
    }
    start_offset = position;
}

void DecryptionData::WriteTrailer(o_file& target) {
    version = GetCryptTrailerVersion();
    // Built from front to back in the order that the constructor reads in reverse. The fixed
    // fields take 40 bytes, so 100 bytes of information make a trailer of 140.
    std::vector<uint8_t> bytes = information;
    Append(bytes, static_cast<uint32_t>(information.size()));
    Append(bytes, Sizes{tail_size, head_size, data_size});
    Append(bytes, logical_offset);
    Append(bytes, kInformationInside);
    Append(bytes, version);
    Append(bytes, GetCryptTrailerSignature(version));
    end_offset = GetDataEnd() + tail_size + bytes.size();

    // The two requests enclose the trailer bytes and must stay on either side of the write. After
    // an error, the write, the second request and the flush are all skipped, and the target keeps
    // that error.
    HdchIoctlRequest framing(3), data(0);
    SendIfSupported(target, framing);
    if (target.IsOk()) Write(target, bytes.data(), bytes.size());
    SendIfSupported(target, data);
    if (target.IsOk()) target.Flush();
}

// The data start is a position in the source, so the limit goes around the decrypting layer and
// hides head, tail and trailer. The information is a separate argument because the segment has
// none when it is kept outside the file.
std::unique_ptr<ri_file> CreateDecryptedStream(std::shared_ptr<ri_file> source,
                                               std::u16string_view password,
                                               const DecryptionData& segment,
                                               const std::vector<uint8_t>& information) {
    return CreateLimitedRiFile(WrapForDecrypting(std::move(source), password, information),
                               segment.GetDataStart(), segment.data_size);
}

// TakeError removes the error from the file, so all but NotSupported is put back. A file that
// already has an error is left alone, or that error could be taken for the answer to this request.
void SendIfSupported(file_object& file, IoctlRequest& request) {
    if (file.HasError()) return;
    file.IOCTL(request);
    Error error = file.TakeError();
    if (error.GetCode() != Messages::NotSupported.code) file.SetError(std::move(error));
}

EncryptedStream::EncryptedStream(std::shared_ptr<o_file> target, std::u16string_view password,
                                 uint32_t algorithm, uint64_t offset, uint64_t logical_offset,
                                 uint64_t foreign_size)
    : target_(std::move(target)) {
    // With offset 4096, 512 foreign bytes and a padding of 32, the segment starts at 3584, its
    // head is 544 and its data starts at 4128. The foreign size must not exceed the offset.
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
    // Counts what the layer accepted, even when it also reports an error.
    segment_.data_size += count;
    SetError(encrypting_->TakeError());
}

// The tail size must be known before the trailer is written, and the layer must have flushed its
// last bytes, since the trailer goes straight to the target behind them. An error on the way
// leaves the segment without a trailer.
void EncryptedStream::Flush() {
    if (!IsOpen()) return;
    FlenIoctlRequest end;
    SendIfSupported(*encrypting_, end);
    segment_.tail_size = end.filler_size;
    if (encrypting_->IsOk()) encrypting_->Flush();
    SetError(encrypting_->TakeError());
    if (HasError()) return;

    // From here on IsOpen refuses, so a second Flush can't append another trailer, even if writing
    // this one fails.
    encrypting_.reset();
    segment_.WriteTrailer(*target_);
    SetError(target_->TakeError());
}

void EncryptedStream::IOCTL(IoctlRequest& request) {
    if (!IsOpen()) return;
    encrypting_->IOCTL(request);
    SetError(encrypting_->TakeError());
}

// An earlier error stays as it is; kStreamIsFinished is set only where there was none.
bool EncryptedStream::IsOpen() {
    if (IsOk() && !encrypting_) SetError(Error(kStreamIsFinished));
    return IsOk();
}

}  // namespace Backup::Streams::Crypto
