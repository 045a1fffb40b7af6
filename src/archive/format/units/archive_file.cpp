/*
 * Opens an archive file and hands out a reader and a writer of plain data, whether or not the file
 * is encrypted. The constructor looks for key information at the start; without it, the raw files
 * are passed on as they are. With it, both stay null until SetRecoveredKey has put decrypting and
 * encrypting files in front of the raw ones. CreateEncryption writes key information into an empty
 * file, which then needs its key in the same way. The raw writer stays in use for the size, for
 * cutting and for positions.
 */
#include "archive/format/units/archive_file.h"

#include <algorithm>

#include "archive/format/messages.h"
#include "archive/format/units/unit.h"
#include "core/common/exception.h"
#include "core/file/file_checks.h"
#include "core/file/messages.h"
#include "io/files/shared_file.h"

namespace ArchiveApi {

using Common::Error;

namespace {

constexpr uint32_t kWordSize = 4;

void ReadBytes(Common::ri_file& file, void* buffer, size_t size) {
    Common::Read(file, buffer, size);
    if (file.HasError()) throw Error(Messages::ArchiveReadError).AddReason(file.TakeError());
}

}  // namespace

Stream::Stream(std::shared_ptr<Common::ri_file> reader, std::shared_ptr<Common::rio_file> writer)
    : raw_reader_(std::move(reader)), raw_writer_(std::move(writer)) {
    ReadEncryptionInformation();
    if (IsEncrypted()) return;
    reader_ = raw_reader_;
    writer_ = raw_writer_;
}

void Stream::ReadEncryptionInformation() {
    const uint64_t size = Common::GetFileSize(*raw_reader_);
    // An empty file counts as plain, until CreateEncryption writes information into it.
    if (size == 0) return;
    if (size < kWordSize) throw Error(Messages::StreamTooShort);

    uint32_t word;
    raw_reader_->Seek(0);
    try {
        ReadBytes(*raw_reader_, &word, sizeof word);
    } catch (const Error& error) {
        // Without a key, readers find the rest of a file that begins with a bad sector.
        if (raw_writer_ || !error.FindByCode(Messages::CannotReadFile.code)) throw;
        // The information stays empty, so the constructor passes the raw reader on as for a plain
        // file.
        return;
    }
    // Another type is that of a plain file's first unit.
    if (GetBlockType(word) != BLOCK_TYPE_ENCRYPTION_INFO) return;
    const uint32_t length = GetPackedSize(word);
    // A length of 0 has to fail, because empty information stands for a plain file. In a file of
    // 100 bytes, the length may be 96 at most; the subtraction can't wrap, since shorter files
    // than a word were refused above.
    if (GetCompressionTypeOfWord(word) != 0 || length == 0 || length > size - kWordSize)
        throw Error(Messages::StreamTooShort);
    information_.resize(length);
    ReadBytes(*raw_reader_, information_.data(), length);
}

Error Stream::GetKeyInformation(Crypto::KeyInformation& information) {
    if (!IsEncrypted()) return Error(Messages::InvalidApiUsage);
    information = information_;
    return {};
}

Error Stream::SetRecoveredKey(const Crypto::KeyBlob& key) {
    // A reader that is set means that the key was taken already, or that the file is plain.
    if (!IsEncrypted() || reader_ || key.empty()) return Error(Messages::InvalidApiUsage);
    if (Error error = Crypto::ValidateRecoveredKey(information_, key)) return error;

    const uint64_t data_start = kWordSize + information_.size();
    // The wrapping is done on copies. When either call fails, the members are still null and the
    // stream goes on waiting for a key.
    std::shared_ptr<Common::ri_file> reader = raw_reader_;
    std::shared_ptr<Common::o_file> writer = raw_writer_;
    if (Error error = WrapForDecryption(reader, key, data_start)) return error;
    if (writer)
        if (Error error = WrapForEncryption(writer, key, data_start)) return error;
    reader_ = std::move(reader);
    writer_ = std::move(writer);
    return {};
}

Error Stream::CreateEncryption(const Crypto::EncryptionParameters& parameters) {
    if (parameters.protectors.empty()) return {};
    if (std::ranges::all_of(parameters.protectors,
                            [](const auto& protector) { return protector.password.empty(); }))
        return Error(Messages::CannotWriteFile);
    Crypto::KeyBlob key;
    Crypto::KeyInformation information;
    if (Error error = Crypto::GenerateKey(parameters, key, information)) return error;
    // This leaves the stream with information and without a reader, which is the state that
    // SetRecoveredKey asks for.
    if (Error error = CreateEncryption(std::move(information))) return error;
    return SetRecoveredKey(key);
}

Error Stream::CreateEncryption(Crypto::KeyInformation information) {
    uint64_t size = 0;
    // Null here means a stream that is only read, or one that has no key yet.
    if (!GetOFile(size) || size != 0) return Error(Messages::InvalidApiUsage);
    // Whatever fails from here on, nothing is written in plain.
    reader_.reset();
    writer_.reset();
    const uint32_t word = PackSizeAndType(BLOCK_TYPE_ENCRYPTION_INFO, 0, information.size());
    Common::Write(*raw_writer_, &word, sizeof word);
    Common::Write(*raw_writer_, information.data(), information.size());
    raw_writer_->Flush();  // units without it would pass for those of a plain file
    if (raw_writer_->HasError())
        return Error(Messages::LibraryInternalError).AddReason(raw_writer_->TakeError());
    // Set only after the flush has succeeded. After a failure the stream has neither files nor
    // information, so it takes no key either.
    information_ = std::move(information);
    return {};
}

Common::ri_file& Stream::RequireIFile() {
    if (!reader_) throw Error(Messages::InvalidApiUsage);
    return *reader_;
}

bool Stream::IsEndOfFile() { return !reader_ || Common::IsEndOfFileError(*reader_); }

Common::o_file* Stream::GetOFile(uint64_t& size) {
    // The position of the raw writer is the size, as it appends. Without a writer, the caller's
    // variable is left as it was.
    if (writer_) size = raw_writer_->SeekRel(0);
    return writer_.get();
}

Error Stream::ContinueAt(uint64_t offset) {
    // Only for a stream with a writer. An error from an earlier write is dropped first, so that
    // the one returned comes from the steps below. With 1000 bytes in the file, an offset of 600
    // cuts 400 of them, and one of 1500 leaves a hole of 500 once something is written.
    raw_writer_->SetError({});
    if (offset < raw_writer_->GetSize()) {
        raw_writer_->Truncate(offset);
        raw_writer_->Flush();
    }
    raw_writer_->Seek(offset);
    return raw_writer_->TakeError();
}

std::shared_ptr<Stream> OpenReadStream(std::unique_ptr<Common::ri_file> file) {
    if (!file) throw Error(Messages::InvalidApiUsage);
    return std::make_shared<Stream>(std::move(file), nullptr);
}

std::shared_ptr<Stream> OpenReadWriteStream(std::unique_ptr<Common::rio_file> file) {
    if (!file) throw Error(Messages::InvalidApiUsage);
    // Two files from one, so that reading does not move the position at which the writer appends.
    const auto generator = VizOdiziv::CreateRioFileCloneGenerator(std::move(file));
    std::unique_ptr<Common::rio_file> reader, writer;
    generator->Generate(reader);
    generator->Generate(writer);
    writer->SeekEnd(0);
    Common::ThrowIfError(writer->TakeError());
    return std::make_shared<Stream>(std::move(reader), std::move(writer));
}

}  // namespace ArchiveApi
