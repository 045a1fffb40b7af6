#include "backup/crypt/encrypted_file.h"

#include "backup/crypt/encrypted_file_impl.h"
#include "backup/error_codes.h"

namespace VizOdiziv {

using namespace Common;
using Backup::Streams::Crypto::RIOStream;

static uint64_t GetSizeOf(ri_file& file) {
    const uint64_t size = file.GetSize();
    if (file.HasError()) throw Error(kCannotStartStream).AddReason(file.TakeError());
    return size;
}

std::shared_ptr<ri_file> CreateDecryptingRIFile(std::shared_ptr<ri_file> source,
                                                std::u16string_view password,
                                                const std::vector<uint8_t>* information,
                                                int64_t size, uint32_t* version) {
    if (size < 0) size = GetSizeOf(*source);
    const auto stream = std::make_shared<RIOStream>(
        std::move(source), password, information ? *information : std::vector<uint8_t>(), size);
    if (version) *version = stream->GetFormatVersion();
    return stream;
}

std::shared_ptr<rio_file> CreateCryptingRIOFile(std::shared_ptr<rio_file> file,
                                                std::u16string_view password, uint32_t algorithm,
                                                int64_t size) {
    const uint64_t file_size = GetSizeOf(*file);
    if (size < 0) size = file_size;
    return std::make_shared<RIOStream>(std::move(file), password, algorithm, size,
                                       file_size - size);
}

std::shared_ptr<o_file> CreateEncryptingOFile(std::shared_ptr<o_file> target,
                                              std::u16string_view password, uint32_t algorithm) {
    return std::make_shared<RIOStream>(std::move(target), password, algorithm);
}

}  // namespace VizOdiziv
