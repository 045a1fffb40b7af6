#pragma once

#include <atomic>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>

#include "archive/format/units/unit.h"
#include "core/file/pread_file.h"

namespace ArchiveApi {

class InputCompressionUnit;
class InputStreamManager;

// What lies at an offset of a file.
enum UnitState : uint32_t {
    UNIT_NONE = 0,     // nothing that could be a unit
    UNIT_DAMAGED = 1,  // but its size is known
    UNIT_VALID = 2,
    UNIT_LISTED = 3,  // the table of units names it; nobody has looked at it
    UNIT_CUT = 4,     // it runs past the end of the file, or the offset lies there
};

// How closely to look at a unit.
enum UnitCheck : uint32_t {
    CHECK_BEGINNING = 0,  // its first bytes can be unpacked
    CHECK_END = 1,        // its end word stands where it must
    CHECK_ALL = 2,        // that, and all of it can be unpacked; its checksum holds
};

// Bytes in the unpacked data of a unit, to be read when they are needed.
struct RawAccessRecord {
    InputStreamManager* manager = nullptr;
    UnitPosition position;
    uint32_t size = 0;
};

// A part of the table of data units, which lies in the metadata: a CommonUnitInfo for each unit
// from the first of these offsets to the last, sorted.
struct UnitInfoSource {
    uint64_t first_offset, last_offset;
    RawAccessRecord records;
};

// Of unpacked units, that an open archive keeps in memory.
constexpr uint64_t kMetadataCacheLimit = 16 << 20, kDataCacheLimit = 32 << 20;

// Reads the units of one file of an archive. It keeps those used last in memory, unpacked, and
// shows the file as it was when this object was made, however it grows. Errors of the file are
// thrown, but a few pages of the metadata on bad sectors read as zeros. Once SetVersion and
// AddUnitInfoSource have been called, several threads may read at once.
class InputStreamManager {
public:
    // The file outlives this object. A unit that is larger than the limit still stays until the
    // next one comes.
    InputStreamManager(Common::ri_file& file, bool is_metadata, uint64_t cache_limit);
    ~InputStreamManager();
    InputStreamManager(const InputStreamManager&) = delete;

    // That of the archive, which decides what a valid unit must have. 0 until it is set.
    void SetVersion(uint16_t version) { version_ = version; }
    uint16_t GetVersion() const { return version_; }

    // The first unit stands there, or at the next multiple of the padding.
    uint64_t GetDataStartPosition() const { return data_start_; }
    uint64_t GetFileEnd() const { return RoundUp(file_size_, padding_); }
    void ShowNewUnits();                                  // also shows what the file has by now
    uint32_t GetPaddingSize() const { return padding_; }  // 0: none
    Common::Error GetBadSectorError();                    // the last one, if there are any

    // Copies unpacked data, and gives how much: less than asked for only where the data ends, 0
    // where there is no unit. Throws DecompressionError for a packed unit that is damaged, and
    // behind the end of one that is cut. Changed bytes of a unit that is stored as it is are not
    // noticed here.
    size_t ReadAt(UnitPosition position, void* buffer, size_t size);

    // What lies at this offset, and the size of that unit in the file, 0 where it is not known.
    // With CHECK_ALL a listed unit is looked at as well.
    UnitState GetUnitState(uint64_t offset, UnitCheck check, uint64_t* unit_size = nullptr);
    // Whether there is a unit that passes this check, whatever the archive's version lets pass.
    bool VerifyUnit(uint64_t offset, UnitCheck check);

    // Of the unit at this offset; 0 when there is none.
    uint64_t GetUnitSize(uint64_t offset);      // in the file
    uint32_t GetUnpackedSize(uint64_t offset);  // of its data
    uint8_t GetBlockTypeAt(uint64_t offset);

    // Where the metadata unit begins whose end word stands before this offset, if there is one:
    // its header may be lost. Else no offset before this one.
    uint64_t FindUnitByEnd(uint64_t end);
    // Whether a page is missing there, or all that these bytes have of one. A power cut leaves some
    // out of what was not flushed.
    bool HasLostPage(uint64_t start, uint64_t end);

    // Units that a source names are believed, and not looked at before they are read. A later
    // source replaces one that begins with the same unit.
    void AddUnitInfoSource(const UnitInfoSource& source);
    // Over the records of all sources, by offset.
    std::unique_ptr<UnitsIterator> GetUnitInfoIterator() const;
    // Of the last unit that a source names, which may lie behind the end of a file that was cut.
    uint64_t GetListedEnd() const;
    // Whether the last unit between these offsets has its end, which a cut takes first.
    bool HasUnits(uint64_t start, uint64_t end);

private:
    using Units = std::list<std::shared_ptr<InputCompressionUnit>>;

    size_t ReadFile(uint64_t offset, void* buffer, size_t size);
    Common::Error TryReadFile(uint64_t offset, void* buffer, size_t size, size_t& count);
    std::pair<uint64_t, uint64_t> FindBadPage(uint64_t offset);  // the next one's start and end
    bool CanBeUnit(const UnitHeader& header) const;
    const UnitInfoSource* FindSource(uint64_t offset) const;
    std::optional<CommonUnitInfo> FindUnitInfo(uint64_t offset) const;
    uint64_t FindLastUnit(uint64_t end) const;  // that a source names before this offset, or 0

    // Null when there is no unit. A new one has only its header.
    std::shared_ptr<InputCompressionUnit> GetUnit(uint64_t offset);
    std::shared_ptr<InputCompressionUnit> OpenUnit(uint64_t offset);
    void Load(InputCompressionUnit& unit);
    bool HasEnd(InputCompressionUnit& unit);
    bool Passes(InputCompressionUnit& unit, UnitCheck check);
    void AddToCacheSize(InputCompressionUnit& unit, size_t size);

    Common::ri_file& file_;
    std::mutex file_mutex_;  // held while the file is read, unless it has a reader
    Common::pread_file* reader_;
    std::set<uint64_t> bad_pages_;  // of the metadata
    Common::Error bad_page_error_;
    const bool is_metadata_;
    const uint32_t padding_;
    std::atomic<uint64_t> file_size_;
    const uint64_t data_start_;
    uint16_t version_ = 0;
    std::map<uint64_t, UnitInfoSource> sources_;  // by their first offset

    const uint64_t cache_limit_;
    std::mutex cache_mutex_;
    uint64_t cache_size_ = 0;
    Units units_;  // those used last come first
    std::unordered_map<uint64_t, Units::iterator> places_;
};

}  // namespace ArchiveApi
