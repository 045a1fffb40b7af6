/*
 * Writes and reads the end that makes a stream out of written bytes, and finds such ends in files
 * that broke off or are still growing. The writer counts and sums the bytes that pass through it,
 * and puts the end behind them on flush. Reading goes backwards, for a whole file as for the
 * search: from the signature to the length before it, then to the description, which is checked
 * against itself. Whether this program can read the version is asked in a separate step, so that a
 * stream too new is told from a damaged one.
 */
#include "archive/places/meta/stream_format.h"

#include <algorithm>
#include <cstring>

#include "archive/places/messages.h"
#include "archive/places/meta/archive_meta.h"
#include "archive/places/meta/trailing_record.h"
#include "archive/places/meta/volumes_info.h"
#include "core/common/exception.h"
#include "core/common/explain.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "core/file/memory_file.h"
#include "io/files/crc32_file.h"
#include "io/files/limited_ri_file.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::ri_file;
using Common::rio_file;
using Serialization::FlatDeserializer;

constexpr std::string_view kSignature = "APP2";
constexpr std::string_view kFlatSignature = "\xA5\x76\xFE\xA8";
constexpr uint32_t kOldestVersion = 2;
// The length comes from the file unchecked, and ReadAt allocates that many bytes before it reads.
// This keeps a chance value from asking for gigabytes.
constexpr uint64_t kLongestDescription = 4096;
constexpr size_t kFrameSize = sizeof(uint64_t) + kSignature.size();  // of what follows it

// Writer and reader share this order of fields. HeaderCrc itself stays out, and ArchiveVersion
// goes in from version 4 on only, since version 3 doesn't store it.
uint32_t ComputeHeaderCrc(const StreamDescription& description) {
    uint32_t crc = 0;
    const auto add = [&](const void* data, size_t size) {
        crc = UpdateCrc32Large(crc, data, size);
    };
    const auto add_value = [&](const auto& value) { add(&value, sizeof value); };
    add_value(description.Version);
    add_value(description.Kind);
    if (!description.Name.empty())  // without a buffer libdeflate would start anew
        add(description.Name.data(), description.Name.size() * sizeof(char16_t));
    add_value(description.ArchiveId);
    add_value(description.DataSize);
    add_value(description.DataCrc);
    if (description.Version > 3) add_value(description.ArchiveVersion);
    return crc;
}

[[noreturn]] void ThrowCorrupted(Common::ErrorText reason, Common::Here here = {}) {
    throw Error(Common::RaisedText(Messages::FileCorrupted, here)).AddReason(Error(reason));
}

// Success for what this program can read.
Error CheckStreamVersion(const StreamDescription& description, Common::Here here = {}) {
    const auto fail = [&](Common::ErrorText text, auto... arguments) {
        return Error(Common::RaisedText(text, here), arguments...);
    };
    if (description.Version < kOldestVersion) return fail(Messages::ArchiveTooOld);
    if (description.Version > kStreamDescriptionVersion) return fail(Messages::ArchiveTooNew);
    if (description.Version > 3 && description.ArchiveVersion > kArchiveVersion)
        return fail(Messages::ArchiveVersionNotSupported, description.ArchiveVersion);
    return {};
}

std::string ReadAt(ri_file& file, uint64_t position, size_t size) {
    std::string bytes(size, '\0');
    Common::CheckedSeek(file, position);
    Common::CheckedRead(file, bytes.data(), size);
    return bytes;
}

// The description whose frame the bytes end with, or nothing where its length lies. `end` is where
// they end in the file. Nothing before it is read, for older volumes may be gone.
std::optional<std::string> ReadDescription(ri_file& file, std::string_view bytes, uint64_t end) {
    // Twelve bytes at hand also mean that `end` is at least 12, so the subtractions below can't
    // wrap. With `end` 1000 and a length of 100, the description is read from 888 to 988.
    if (bytes.size() < kFrameSize) return {};
    uint64_t length;
    std::memcpy(&length, bytes.data() + bytes.size() - kFrameSize, sizeof length);
    if (length > std::min(end - kFrameSize, kLongestDescription)) return {};
    return ReadAt(file, end - kFrameSize - length, length);
}

// Of one that this program is too old for, nothing is sure but the version.
StreamEnd ParseDescription(const std::string& bytes, uint64_t end) {
    const uint64_t payload_size = end - kFrameSize - bytes.size();
    StreamDescription description;
    Common::buf_ifile file(bytes.data(), bytes.size());
    const uint32_t content_version = Common::Explain(Messages::FileCorrupted, [&] {
        FlatDeserializer record(file, Serialization::Utf8Strings);
        Serialization::ReadFields(record, description);
        return record.GetContentVersion();
    });
    const uint32_t version = description.Version;
    // Before version 4 the field isn't stored and would keep its default, kArchiveVersion. So
    // version 3 gives 2, and version 2 gives 1.
    if (content_version <= 3) description.ArchiveVersion = version == 3 ? 2 : 1;

    // The oldest descriptions have a content version of their own, and no CRCs. A length that one
    // bit made longer may lead to the description before.
    const auto is_sound = [&] {
        return description.HeaderCrc == ComputeHeaderCrc(description) &&
               description.DataSize <= payload_size && file.SeekRel(0) == bytes.size();
    };
    // Version 2 goes with content version 1, later ones with their own number. A version above
    // kStreamDescriptionVersion passes without is_sound, for its fields may differ; callers refuse
    // it through CheckStreamVersion.
    if (version < kOldestVersion || content_version != (version == 2 ? 1 : version) ||
        (3 <= version && version <= kStreamDescriptionVersion && !is_sound()))
        ThrowCorrupted(Messages::StreamHeaderInvalid);
    return {description, payload_size, end};
}

// The end that the bytes end with, if they do. Data of users may be full of signatures, so few of
// them may come to an exception.
std::optional<StreamEnd> TryReadStreamEnd(ri_file& file, std::string_view bytes, uint64_t end) {
    // Stands outside the try: a failed read must reach the caller of FindLastStreamEnd, and not
    // look like a place without an end.
    const auto record = ReadDescription(file, bytes, end);
    if (!record || !record->starts_with(kFlatSignature)) return {};
    try {
        return ParseDescription(*record, end);
    } catch (const Error&) {
        return {};
    }
}

// Adds up what is written, and ends the stream when it is flushed.
class ArchiveStreamWriter final : public Crc32File<rio_file, RioFileDelegate> {
public:
    ArchiveStreamWriter(std::shared_ptr<rio_file> file, const StreamDescription& description)
        : Crc32File(std::move(file)), description_(description) {
        description_.DataSize = 0;
    }

    void Write(const void* buffer, size_t size, size_t& count) override {
        Crc32File::Write(buffer, size, count);
        description_.DataSize += count;
        // A short write counts as a failure even if it left no error.
        has_failed_ |= count != size;
    }

    void Flush() override {
        if (HasError()) return;
        if (has_failed_) return SetError(Error(Messages::CannotWriteFile));
        Common::KeepErrorOf(*this, [this] {
            SendHdchRequest(*this, kFrames);
            // The copy is taken before the end is written, because the end passes through Write,
            // too, and would otherwise be counted in DataSize. HeaderCrc is computed last, as it
            // covers DataSize and DataCrc.
            StreamDescription description = description_;
            description.DataCrc = GetCrc32();
            description.HeaderCrc = ComputeHeaderCrc(description);
            Serialization::FlatSerializer record(3, description.Version,
                                                 Serialization::Utf8Strings);
            Serialization::WriteFields(record, description);
            WriteFooter(*this, record.TakeResult());
            Common::CheckedWrite(*this, kSignature.data(), kSignature.size());
            // Named with its class: a plain Flush would call this function again.
            Crc32File::Flush();
        });
    }

private:
    StreamDescription description_;
    bool has_failed_ = false;  // whoever took the error must not end a stream with a hole
};

}  // namespace

StreamDescription DescribeStream(const ArchiveMeta& meta, Common::String name, StreamKind kind) {
    StreamDescription description;
    description.Version = kStreamDescriptionVersion;
    description.Kind = kind;
    description.Name = std::move(name);
    description.ArchiveId = meta.GetArchiveId();
    description.ArchiveVersion = meta.GetArchiveVersion();
    return description;
}

std::shared_ptr<rio_file> CreateStreamWriter(std::shared_ptr<rio_file> file,
                                             const StreamDescription& description) {
    return std::make_shared<ArchiveStreamWriter>(std::move(file), description);
}

std::shared_ptr<ri_file> OpenStreamReader(std::shared_ptr<ri_file> file,
                                          StreamDescription& description) {
    const uint64_t size = Common::GetFileSize(*file);
    // A file of fewer than 12 bytes gives a shorter frame. It fails at the signature or, with 4 to
    // 11 bytes, at the latest in ReadDescription.
    const size_t frame_size = std::min<uint64_t>(size, kFrameSize);
    const std::string frame = ReadAt(*file, size - frame_size, frame_size);
    if (!frame.ends_with(kSignature)) ThrowCorrupted(Messages::StreamSignatureInvalid);
    const auto record = ReadDescription(*file, frame, size);
    if (!record) ThrowCorrupted(Messages::StreamHeaderInvalid);
    const StreamEnd end = ParseDescription(*record, size);
    Common::ThrowIfError(CheckStreamVersion(end.description));
    description = end.description;
    return CreateLimitedRiFile(std::move(file), 0, end.payload_size);
}

Error CheckStreamIntegrity(std::shared_ptr<ri_file> file) {
    try {
        StreamDescription description;
        const auto payload = OpenStreamReader(std::move(file), description);
        // Only what the last writer wrote is checked, not the older parts of an extended stream.
        // Version 2 stores neither DataSize nor DataCrc: both stay 0, the loop doesn't run, and
        // the stream passes on its description alone.
        Common::CheckedSeek(*payload, payload->GetSize() - description.DataSize);
        uint32_t crc = 0;
        std::vector<uint8_t> block(std::min<uint64_t>(description.DataSize, 1 << 20));
        for (uint64_t left = description.DataSize; left != 0; left -= block.size()) {
            // 2.5 MiB are read as 1, 1 and 0.5 MiB. The block shrinks before the read, so `left`
            // comes down to exactly 0.
            block.resize(std::min<uint64_t>(left, block.size()));
            Common::CheckedRead(*payload, block.data(), block.size());
            crc = UpdateCrc32Large(crc, block.data(), block.size());
        }
        return crc == description.DataCrc ? Error() : Error(Messages::FileCorrupted);
    } catch (const Error& error) {
        return error;
    }
}

void CheckStreamHeader(const ArchiveMeta& meta, StreamKind kind,
                       const StreamDescription& description, Common::Here here) {
    // Comes first, so that a stream too new gets its own error instead of StreamHeaderInvalid.
    Common::ThrowIfError(CheckStreamVersion(description, here));
    if (description.Kind != kind || description.ArchiveId != meta.GetArchiveId() ||
        description.ArchiveVersion != meta.GetArchiveVersion())
        throw Error(Common::RaisedText(Messages::StreamHeaderInvalid, here));
}

bool IsStreamHeaderOfArchive(const ArchiveMeta& meta, StreamKind kind,
                             const StreamDescription& description) {
    // An ArchiveVersion other than the archive's is accepted, but not one above kArchiveVersion.
    return description.Kind == kind && description.ArchiveId == meta.GetArchiveId() &&
           !CheckStreamVersion(description);
}

std::optional<StreamEnd> FindLastStreamEnd(ri_file& file, uint64_t from, uint64_t to,
                                           const std::function<bool(const StreamEnd&)>& accept) {
    uint64_t block_size = 1, largest_size = 1 << 20;  // most often it stands right at the end
    while (from < to) {
        // Each round takes the ends that stop behind `first` and no later than `to`. Up to 11
        // bytes before `first` are read as well, even before `from`, so that the frame is whole.
        // With `to` 1000 the first round reads 988 to 1000, the next 986 to 999.
        const uint64_t first = std::max(from, to - std::min(to, block_size));
        const uint64_t start = first - std::min<uint64_t>(first, kFrameSize - 1);
        std::string block;
        try {
            block = ReadAt(file, start, to - start);
        } catch (const Error& error) {
            // What still counts stands behind the volumes that are gone.
            if (block_size == 1 || !IsVolumeGone(error)) throw;
            // `to` stays, so the same place is tried again with half the size, and later blocks
            // don't outgrow it. At one byte the error goes to the caller.
            largest_size = block_size /= 2;
            continue;
        }

        // The ends between `first` and `to`; what comes before belongs to them.
        for (std::string_view rest = block;;) {
            // Without a signature rfind gives npos, and adding 4 wraps round to 3: what remains is
            // too short to match, and the loop ends.
            rest = rest.substr(0, rest.rfind(kSignature) + kSignature.size());
            if (!rest.ends_with(kSignature) || start + rest.size() <= first) break;
            const auto end = TryReadStreamEnd(file, rest, start + rest.size());
            // `accept` is asked before the version is checked, so a refused end of a newer version
            // is passed over. An accepted one throws, rather than let an older end serve in its
            // place.
            if (end && accept(*end)) {
                Common::ThrowIfError(CheckStreamVersion(end->description));
                return end;
            }
            // Cuts into the signature just tried, so that rfind goes on to the one before.
            rest.remove_suffix(1);
        }
        // Not `start`: an end that stops exactly at `first` was left for the next round.
        to = first;
        block_size = std::min(2 * block_size, largest_size);
    }
    return {};
}

}  // namespace VizOdiziv
