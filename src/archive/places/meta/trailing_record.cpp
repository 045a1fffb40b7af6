/*
 * Handles records that are followed by their length in 8 bytes. Reading starts at the end of the
 * file: the seek checks the length and leaves the position at the record, from where the read goes
 * on. Writing puts both parts where the file stands, so nothing may follow if the record is to be
 * found again.
 */
#include "archive/places/meta/trailing_record.h"

#include <cstring>

#include "backup/ioctl_requests.h"
#include "core/common/exception.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {

uint64_t SeekFooter(Common::ri_file& file) {
    const uint64_t size = Common::GetFileSize(file);
    uint64_t length = 0;
    if (size < sizeof length) throw Common::Error(Messages::CannotSeekFile);
    const uint64_t end = size - sizeof length;
    Common::CheckedSeek(file, end);
    Common::CheckedRead(file, &length, sizeof length);
    // In a file of 100 bytes `end` is 92: a length of 20 leads to position 72, while 93 is
    // refused, as the subtraction below would wrap around.
    if (length > end) throw Common::Error(Messages::CannotSeekFile);
    Common::CheckedSeek(file, end - length);
    return length;
}

std::vector<uint8_t> ReadFooter(Common::ri_file& file, uint64_t limit) {
    const uint64_t length = SeekFooter(file);
    // Checked before the buffer is allocated, since the length comes from the file.
    if (length > limit) throw Common::Error(Messages::FileCorrupted);
    std::vector<uint8_t> record(length);
    Common::CheckedRead(file, record.data(), record.size());
    return record;
}

void WriteFooter(Common::o_file& file, std::span<const uint8_t> record) {
    Common::CheckExpression(record.size() <= kLargestRecord, "record.size() <= kLargestRecord");
    const uint64_t length = record.size();
    std::vector<uint8_t> footer(record.begin(), record.end());
    footer.resize(footer.size() + sizeof length);
    std::memcpy(&footer[record.size()], &length, sizeof length);
    Common::CheckedWrite(file, footer.data(), footer.size());
}

void SendHdchRequest(Common::file_object& file, uint32_t parameter, Common::Here here) {
    HdchIoctlRequest request(parameter);
    Common::CheckedIoctlIfSupported(file, request, here);
}

}  // namespace VizOdiziv
