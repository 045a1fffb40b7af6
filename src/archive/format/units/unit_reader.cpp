#include "archive/format/units/unit_reader.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "archive/format/messages.h"
#include "archive/format/units/compress.h"
#include "archive/format/units/metadata_primitives.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "core/file/file_error.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// Units are far smaller, but for single large writes. What claims to be larger is not unpacked.
constexpr uint32_t kMostUnpackedSize = 64 << 20;
constexpr size_t kLengthSize = 4;  // of the length in front of the data
constexpr size_t kWordSize = 4;    // of the end word
constexpr uint64_t kPage = 4096;   // which the kernel reads whole

Common::pread_file* GetReader(Common::ri_file& file) {
    Common::PredIoctlRequest request;
    Common::CheckedIoctlIfSupported(file, request);
    return request.reader;
}

uint64_t GetDataStart(Common::ri_file& file) {
    GdspIoctlRequest request;
    Common::CheckedIoctlIfSupported(file, request);
    return request.data_start;
}

// A source whose unit is damaged may name anything.
bool IsSound(const UnitInfoSource& source) {
    const RawAccessRecord& records = source.records;
    return records.size > 0 && records.manager->VerifyUnit(records.position.unit_offset, CHECK_ALL);
}

// A crash takes more than one bit of it.
bool IsEndWord(const uint8_t* bytes, const UnitHeader& header, int most_wrong_bits) {
    uint32_t word;
    std::memcpy(&word, bytes, sizeof word);
    const uint32_t expected = PackSizeAndType(BLOCK_TYPE_END, GetCompressionTypeOfWord(word),
                                              header.GetUnitSize() - header.size);
    return std::popcount(word ^ expected) <= most_wrong_bits;
}

// Whether neither the word nor the length of a unit stands there, as where its space was freed.
bool IsGone(std::span<const uint8_t> bytes, uint32_t word, uint32_t length) {
    uint32_t beginning[2] = {};
    std::memcpy(beginning, bytes.data(), std::min(sizeof beginning, bytes.size()));
    return beginning[0] != word && beginning[1] != length;
}

class RawUnitInfoIterator final : public UnitsIterator {
public:
    explicit RawUnitInfoIterator(const std::map<uint64_t, UnitInfoSource>& sources)
        : next_source_(sources.begin()), last_source_(sources.end()) {
        FindRecord();
    }

    const CommonUnitInfo& GetCurrent() override {
        if (!IsValid()) throw Error(Messages::InvalidApiUsage);
        return records_[index_];
    }
    void Next() override {
        if (!IsValid()) throw Error(Messages::InvalidApiUsage);
        ++index_;
        FindRecord();
    }
    bool IsValid() override { return index_ < records_.size(); }

private:
    void FindRecord() {
        for (; !IsValid() && next_source_ != last_source_; ++next_source_) {
            if (!IsSound(next_source_->second)) continue;
            records_ = StoredArray<CommonUnitInfo>(next_source_->second.records).Load();
            index_ = 0;
        }
    }

    std::map<uint64_t, UnitInfoSource>::const_iterator next_source_, last_source_;
    std::vector<CommonUnitInfo> records_;
    size_t index_ = 0;
};

}  // namespace

// A unit, with its data once somebody has asked for it.
class InputCompressionUnit {
public:
    InputCompressionUnit(uint64_t unit_offset, const UnitHeader& unit_header)
        : offset(unit_offset), header(unit_header) {}

    uint32_t GetUnpackedSize() const {
        if (!unpacked_size) throw Error(Messages::StreamTooShort).With("UnitOffset", offset);
        return *unpacked_size;
    }

    const uint64_t offset;
    const UnitHeader header;
    bool is_listed = false;
    bool is_beginning_sound = true;
    std::optional<uint32_t> unpacked_size;  // none: the beginning is damaged

    std::atomic<bool> has_end = false;  // false also while nobody has looked

    // Set by Load, and the same from then on.
    std::atomic<bool> is_loaded = false;
    std::mutex load_mutex;
    bool is_whole = false;
    std::unique_ptr<uint8_t[]> buffer;
    std::span<const uint8_t> data;  // in the buffer, without its length

    size_t cached_size = 0;  // belongs to the cache
};

InputStreamManager::InputStreamManager(Common::ri_file& file, bool is_metadata,
                                       uint64_t cache_limit)
    : file_(file),
      reader_(GetReader(file)),
      is_metadata_(is_metadata),
      padding_(ArchiveApi::GetPaddingSize(file, is_metadata ? 128 : 0)),
      file_size_(Common::GetFileSize(file)),
      data_start_(GetDataStart(file)),
      cache_limit_(cache_limit) {}

InputStreamManager::~InputStreamManager() = default;

void InputStreamManager::ShowNewUnits() {
    const std::lock_guard lock(file_mutex_);
    file_size_ = Common::GetFileSize(file_);
}

size_t InputStreamManager::ReadFile(uint64_t offset, void* buffer, size_t size) {
    // Some files fail to answer behind their end.
    const uint64_t file_size = file_size_;
    size = std::min<uint64_t>(size, file_size - std::min(offset, file_size));
    size_t count = 0;
    if (size == 0) return count;
    const uint64_t end = offset + size;
    const auto read = [&](uint64_t from, uint64_t to) {
        return ReadFile(from, static_cast<uint8_t*>(buffer) + (from - offset), to - from);
    };

    if (const auto [bad_start, bad_end] = FindBadPage(offset); bad_start < end) {
        if (offset < bad_start) return read(offset, bad_start) + read(bad_start, end);
        if (bad_end < end) return read(offset, bad_end) + read(bad_end, end);
        std::memset(buffer, 0, size);
        return size;
    }
    const Error error = TryReadFile(offset, buffer, size, count);
    if (!error) return count;
    if (!is_metadata_ || !Common::MayBeBadSector(error)) throw error;

    count = 0;  // which may be a part
    const uint64_t page = offset / kPage;
    if (page != (end - 1) / kPage) {
        for (uint64_t start = offset, next; start < end; start = next) {
            next = std::min(end, RoundUp(start + 1, kPage));
            count += read(start, next);
        }
        return count;
    }
    // A network error can look like a bad sector, and pass.
    if (!GetBadSectorError() && !TryReadFile(offset, buffer, size, count)) return count;

    constexpr size_t kMostBadPages = 4;  // where there are more, all of the disk may be gone
    {
        std::lock_guard lock(file_mutex_);
        if (bad_pages_.size() == kMostBadPages && !bad_pages_.contains(page)) throw error;
        bad_pages_.insert(page);
        bad_page_error_ = error;
    }
    return ReadFile(offset, buffer, size);
}

// Each read of one may take seconds. The cipher block behind it can't be decrypted without its end.
std::pair<uint64_t, uint64_t> InputStreamManager::FindBadPage(uint64_t offset) {
    const uint64_t block_size = data_start_ == 0 ? 0 : kCipherBlock;
    std::lock_guard lock(file_mutex_);
    const auto page = bad_pages_.lower_bound((offset - std::min(offset, block_size)) / kPage);
    if (page == bad_pages_.end()) return {~uint64_t{0}, ~uint64_t{0}};
    return {*page * kPage, (*page + 1) * kPage + block_size};
}

Error InputStreamManager::TryReadFile(uint64_t offset, void* buffer, size_t size, size_t& count) {
    if (reader_) return reader_->Pread(offset, buffer, size, count);
    std::lock_guard lock(file_mutex_);
    file_.Seek(offset);
    for (size_t part = 1; part > 0 && count < size; count += part)
        file_.Read(static_cast<uint8_t*>(buffer) + count, size - count, part);
    return file_.TakeError();
}

Error InputStreamManager::GetBadSectorError() {
    std::lock_guard lock(file_mutex_);
    return bad_page_error_;
}

// ---- Units

bool InputStreamManager::CanBeUnit(const UnitHeader& header) const {
    const uint8_t type = GetBlockType(header.word);
    const uint8_t compression = GetCompressionTypeOfWord(header.word);
    const bool is_data = type == BLOCK_TYPE_FILLER || type == BLOCK_TYPE_FILLER_NEXT ||
                         type == BLOCK_TYPE_GATHERED ||
                         (type >= BLOCK_TYPE_SINGLE && type <= BLOCK_TYPE_LAST);
    return (is_metadata_ ? IsMetadataBlock(type) : is_data) &&
           (compression == COMPRESSION_STORED || compression == COMPRESSION_ZLIB) &&
           header.GetUnitSize() >= header.size + kWordSize;
}

const UnitInfoSource* InputStreamManager::FindSource(uint64_t offset) const {
    const auto next = sources_.upper_bound(offset);
    if (next == sources_.begin()) return nullptr;
    const UnitInfoSource& source = std::prev(next)->second;
    return offset <= source.last_offset ? &source : nullptr;
}

std::optional<CommonUnitInfo> InputStreamManager::FindUnitInfo(uint64_t offset) const {
    const UnitInfoSource* const source = FindSource(offset);
    if (!source || !IsSound(*source)) return {};
    const StoredArray<CommonUnitInfo> records(source->records);
    const uint32_t index = records.LowerBound(offset);
    if (index == records.GetCount()) return {};
    const CommonUnitInfo info = records.Read(index);
    if (info.unit_offset != offset || !CanBeUnit({info.word}) ||
        info.unpacked_size > kMostUnpackedSize)
        return {};
    return info;
}

std::shared_ptr<InputCompressionUnit> InputStreamManager::OpenUnit(uint64_t offset) {
    if (offset >= GetFileEnd()) return {};
    if (const auto info = FindUnitInfo(offset)) {
        const auto unit = std::make_shared<InputCompressionUnit>(offset, UnitHeader{info->word});
        unit->is_listed = true;
        unit->unpacked_size = info->unpacked_size;
        return unit;
    }

    uint8_t bytes[2048];
    const std::span read(bytes, ReadFile(offset, bytes, sizeof bytes));
    const auto header = ParseUnitHeader(read);
    if (!header || !CanBeUnit(*header)) return {};
    const auto unit = std::make_shared<InputCompressionUnit>(offset, *header);

    const auto packed =
        read.first(std::min<uint64_t>(read.size(), header->GetUnitSize() - kWordSize))
            .subspan(header->size);
    uint8_t beginning[kLengthSize + 1024];
    size_t size = std::min(packed.size(), sizeof beginning);
    if (GetCompressionTypeOfWord(header->word) == COMPRESSION_ZLIB) {
        const auto unpacked = UnpackBeginning(packed, beginning);
        size = unpacked.size;
        unit->is_beginning_sound = !unpacked.is_damaged;
    } else {
        std::memcpy(beginning, packed.data(), size);
        // A word alone makes no metadata of stored bytes.
        unit->is_beginning_sound = !is_metadata_ || header->IsExtended();
    }
    uint32_t unpacked_size;
    if (size >= kLengthSize) std::memcpy(&unpacked_size, beginning, kLengthSize);
    if (size >= kLengthSize && unpacked_size <= kMostUnpackedSize)
        unit->unpacked_size = unpacked_size;
    else
        unit->is_beginning_sound = false;
    return unit;
}

std::shared_ptr<InputCompressionUnit> InputStreamManager::GetUnit(uint64_t offset) {
    const auto find = [&]() -> std::shared_ptr<InputCompressionUnit> {
        const auto place = places_.find(offset);
        if (place == places_.end()) return {};
        units_.splice(units_.begin(), units_, place->second);
        return units_.front();
    };
    {
        std::lock_guard lock(cache_mutex_);
        if (auto unit = find()) return unit;
    }
    auto unit = OpenUnit(offset);
    if (!unit) return {};
    {
        std::lock_guard lock(cache_mutex_);
        if (auto other = find()) return other;  // another thread was faster
        places_.emplace(offset, units_.insert(units_.begin(), unit));
    }
    constexpr size_t kPlaceSize = 100;  // about what the tables take for a unit
    AddToCacheSize(*unit, sizeof *unit + kPlaceSize);
    return unit;
}

void InputStreamManager::AddToCacheSize(InputCompressionUnit& unit, size_t size) {
    Units dropped;  // destroyed without the lock
    std::lock_guard lock(cache_mutex_);
    const auto place = places_.find(unit.offset);
    if (place == places_.end() || place->second->get() != &unit) return;
    unit.cached_size += size;
    cache_size_ += size;
    while (cache_size_ > cache_limit_ && units_.size() > 1) {
        cache_size_ -= units_.back()->cached_size;
        places_.erase(units_.back()->offset);
        dropped.splice(dropped.end(), units_, std::prev(units_.end()));
    }
}

void InputStreamManager::Load(InputCompressionUnit& unit) {
    if (unit.is_loaded) return;
    std::lock_guard lock(unit.load_mutex);
    if (unit.is_loaded) return;

    const size_t unit_size = unit.header.GetUnitSize();
    auto bytes = std::make_unique_for_overwrite<uint8_t[]>(unit_size);
    size_t read = ReadFile(unit.offset, bytes.get(), unit_size);
    const bool is_cut = read < unit_size;
    unit.has_end = !is_cut && IsEndWord(&bytes[unit_size - kWordSize], unit.header, is_metadata_);
    // A cut data file is continued behind its last listed unit, so a hole may have taken the end of
    // this one, and may be cut in turn. Other damage leaves some of the end word.
    if (!is_metadata_ && version_ >= kExtendedHeaderVersion) {
        size_t left = read;
        while (left > 0 && bytes[left - 1] == 0) --left;
        if (read - left >= kWordSize) read = left;
    }
    const size_t packed_end = std::clamp<size_t>(read, unit.header.size, unit_size - kWordSize);
    auto packed = std::span(bytes.get(), packed_end).subspan(unit.header.size);

    const size_t size = kLengthSize + unit.GetUnpackedSize();
    std::span<uint8_t> data;
    if (GetCompressionTypeOfWord(unit.header.word) == COMPRESSION_STORED) {
        // A hole must not pass for data; in an encrypted file it reads as noise. Nobody has looked
        // at the beginning of a listed unit before.
        const bool has_lost_end =
            version_ >= kExtendedHeaderVersion && read == unit_size && !unit.has_end;
        const bool is_gone =
            has_lost_end || (unit.is_listed &&
                             IsGone({bytes.get(), read}, unit.header.word, unit.GetUnpackedSize()));
        data = packed.first(is_gone ? 0 : std::min(size, packed.size()));
        unit.is_whole = data.size() == size;
        unit.buffer = std::move(bytes);
    } else {
        unit.buffer = std::make_unique_for_overwrite<uint8_t[]>(size);
        data = {unit.buffer.get(), size};
        unit.is_whole = UnpackWhole(packed, data);
        if (!unit.is_whole) {
            // In damaged data nobody can tell which bytes are right, so only a cut leaves the
            // beginning. A disk that has lost the end may have lost more, and zeros often unpack,
            // too. So the first sector of them ends what counts, even if they are right.
            constexpr int kSector = 512;
            if (!is_cut)
                packed = {packed.begin(), std::search_n(packed.begin(), packed.end(), kSector, 0)};
            const UnpackedBeginning beginning = UnpackBeginning(packed, data);
            data = data.first(read == unit_size || beginning.is_damaged ? 0 : beginning.size);
        }
    }
    // The next writer voids it, even if only the end word is gone.
    if (is_metadata_ && is_cut) unit.is_whole = false;
    unit.data = data.subspan(std::min(kLengthSize, data.size()));
    unit.is_loaded = true;
    AddToCacheSize(unit, std::max(size, unit_size));
}

size_t InputStreamManager::ReadAt(UnitPosition position, void* buffer, size_t size) {
    const auto unit = GetUnit(position.unit_offset);
    if (!unit) return 0;
    const uint32_t unpacked_size = unit->GetUnpackedSize();
    if (position.offset_in_unit >= unpacked_size) return 0;
    size = std::min<size_t>(size, unpacked_size - position.offset_in_unit);
    Load(*unit);
    if (position.offset_in_unit + size > unit->data.size())
        throw Error(Messages::DecompressionError)
            .With("UnitOffset", unit->offset)
            .With("SizeAndType", unit->header.word);
    std::memcpy(buffer, unit->data.data() + position.offset_in_unit, size);
    return size;
}

// ---- Checks

bool InputStreamManager::HasEnd(InputCompressionUnit& unit) {
    if (unit.is_loaded || unit.has_end) return unit.has_end;
    uint8_t word[kWordSize];
    const uint64_t offset = unit.offset + unit.header.GetUnitSize() - kWordSize;
    if (ReadFile(offset, word, kWordSize) == kWordSize &&
        IsEndWord(word, unit.header, is_metadata_))
        unit.has_end = true;
    return unit.has_end;
}

bool InputStreamManager::Passes(InputCompressionUnit& unit, UnitCheck check) {
    if (check == CHECK_BEGINNING) return unit.is_beginning_sound;
    if (check == CHECK_END) return HasEnd(unit);
    if (!unit.is_beginning_sound) return false;
    Load(unit);
    return unit.is_whole && unit.has_end;
}

bool InputStreamManager::VerifyUnit(uint64_t offset, UnitCheck check) {
    const auto unit = GetUnit(offset);
    return unit && Passes(*unit, check);
}

UnitState InputStreamManager::GetUnitState(uint64_t offset, UnitCheck check, uint64_t* unit_size) {
    if (unit_size) *unit_size = 0;
    if (offset >= GetFileEnd()) return UNIT_CUT;
    const auto unit = GetUnit(offset);
    if (!unit) return UNIT_NONE;
    const uint64_t size = unit->header.GetUnitSize();
    if (unit_size) *unit_size = size;
    if (unit->is_listed && check != CHECK_ALL) return UNIT_LISTED;

    const bool is_extended = unit->header.IsExtended();
    if (!is_extended &&
        ((is_metadata_ && version_ >= kOnlyExtendedHeaderVersion) || !unit->is_beginning_sound))
        return UNIT_NONE;
    if (offset + size > GetFileEnd()) return UNIT_CUT;
    // Older archives have no end words to rely on.
    const bool has_end_words = is_extended || version_ >= kExtendedHeaderVersion;
    return !has_end_words || Passes(*unit, check) ? UNIT_VALID : UNIT_DAMAGED;
}

uint64_t InputStreamManager::GetUnitSize(uint64_t offset) {
    const auto unit = GetUnit(offset);
    return unit ? unit->header.GetUnitSize() : 0;
}

uint32_t InputStreamManager::GetUnpackedSize(uint64_t offset) {
    const auto unit = GetUnit(offset);
    return unit ? unit->GetUnpackedSize() : 0;
}

uint8_t InputStreamManager::GetBlockTypeAt(uint64_t offset) {
    const auto unit = GetUnit(offset);
    return unit ? GetBlockType(unit->header.word) : 0;
}

uint64_t InputStreamManager::FindUnitByEnd(uint64_t end) {
    uint32_t word = 0;
    if (end < kWordSize || ReadFile(end - kWordSize, &word, kWordSize) != kWordSize ||
        GetBlockType(word) != BLOCK_TYPE_END)
        return end;
    const uint64_t offset = end - GetPackedSize(word) - kHeaderRoom;
    return RoundUp(offset, padding_) == offset ? offset : end;
}

bool InputStreamManager::HasLostPage(uint64_t start, uint64_t end) {
    constexpr uint64_t kLeastSize = 64;
    std::vector<uint8_t> bytes(kPage);
    for (uint64_t next; start < end; start = next) {
        next = std::min(end, RoundUp(start + 1, kPage));
        const size_t size = ReadFile(start, bytes.data(), next - start);
        // Zeros, or what a key makes of them: the same block again and again, behind the first. A
        // unit may begin so near to the end of a page that nothing tells.
        if (size < kLeastSize ? next < end
                              : std::equal(bytes.begin() + 2 * kCipherBlock, bytes.begin() + size,
                                           bytes.begin() + kCipherBlock))
            return true;
    }
    return false;
}

// ---- The table of units

void InputStreamManager::AddUnitInfoSource(const UnitInfoSource& source) {
    sources_.insert_or_assign(source.first_offset, source);
}

std::unique_ptr<UnitsIterator> InputStreamManager::GetUnitInfoIterator() const {
    return std::make_unique<RawUnitInfoIterator>(sources_);
}

uint64_t InputStreamManager::GetListedEnd() const {
    if (sources_.empty()) return 0;
    const auto last = FindUnitInfo(sources_.rbegin()->second.last_offset);
    return last ? last->unit_offset + UnitHeader{last->word}.GetUnitSize() : 0;
}

uint64_t InputStreamManager::FindLastUnit(uint64_t end) const {
    for (auto source = sources_.lower_bound(end); source != sources_.begin();) {
        --source;
        if (!IsSound(source->second)) continue;
        const StoredArray<CommonUnitInfo> records(source->second.records);
        if (const uint32_t count = records.LowerBound(end))
            return records.Read(count - 1).unit_offset;
    }
    return 0;
}

bool InputStreamManager::HasUnits(uint64_t start, uint64_t end) {
    if (version_ < kExtendedHeaderVersion) return true;  // their end words mean nothing
    if (start == end) return true;
    return VerifyUnit(std::max(start, FindLastUnit(end)), CHECK_END);
}

}  // namespace ArchiveApi
