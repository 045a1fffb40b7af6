#pragma once

#include <cstdint>

namespace ArchiveApi {

// What shapes an archive on the disk. All who work on an archive share one object. Those of an
// archive that exists are read in reading/session_loading.h, where versions are refused, too.
class ArchiveOptions {
public:
    virtual ~ArchiveOptions() = default;

    // The format of units; 0 until it is known.
    uint16_t GetArchiveVersion() const { return archive_version_; }
    void SetArchiveVersion(uint16_t version) { archive_version_ = version; }

    // What the storage above expects of the items.
    uint16_t GetSchemaVersion() const { return schema_version_; }
    void SetSchemaVersion(uint16_t version) { schema_version_ = version; }

    // Of the units in the data file.
    uint32_t GetDataPadding() const { return data_padding_; }
    void SetDataPadding(uint32_t padding) { data_padding_ = padding; }

    // Data is cut into blocks of this size, each with a digest; writers take at least 4 KiB and at
    // most 1 MiB. A last one below the threshold gets none.
    uint64_t GetHashBlockSize() const { return hash_block_size_; }
    void SetHashBlockSize(uint64_t size) { hash_block_size_ = size; }
    uint64_t GetHashTailThreshold() const { return hash_tail_threshold_; }
    void ClearHashTailThreshold() { hash_tail_threshold_ = 0; }

    // Equal blocks are stored once.
    bool IsDeduplication() const { return is_deduplication_; }
    void SetDeduplication(bool enabled) { is_deduplication_ = enabled; }

    // So many data units may be written before the records of their items follow.
    uint32_t GetFlushUnitCount() const { return flush_unit_count_; }
    void SetFlushUnitCount(uint32_t count) { flush_unit_count_ = count; }

    // The most bytes of data that all backups may have. From all ones minus 1 on there is no limit.
    uint64_t GetQuota() const { return quota_; }
    void SetQuota(uint64_t quota) { quota_ = quota; }
    // What counts against it; all ones while nobody knows.
    virtual uint64_t GetCurrentSize() { return ~uint64_t{0}; }

    // See kFreeUnusedData in writing/output_archive.h.
    uint32_t GetOperationValue() const { return operation_value_; }
    void SetOperationValue(uint32_t value) { operation_value_ = value; }

    // The data of the last backup is checked before the next one builds on it.
    bool IsLastSessionCheck() const { return is_last_session_check_; }
    virtual void EnableLastSessionCheck() { is_last_session_check_ = true; }

    // The first unit of a session is packed like the others.
    bool IsCompressedHeader() const { return is_compressed_header_; }
    void EnableCompressedHeader() { is_compressed_header_ = true; }

    // Kept with each session, for the storage above.
    bool GetSessionFlag() const { return session_flag_; }
    void SetSessionFlag(bool flag) { session_flag_ = flag; }

    // For callers alone: nothing here looks at these, and they are not stored.
    bool IsFlagA() const { return flag_a_; }
    void EnableFlagA() { flag_a_ = true; }
    bool GetFlagE() const { return flag_e_; }
    void SetFlagE(bool flag) { flag_e_ = flag; }

private:
    uint64_t hash_block_size_ = 0x10000;
    uint64_t hash_tail_threshold_ = 0x2000;
    uint64_t quota_ = ~uint64_t{0};
    uint32_t flush_unit_count_ = 4096;
    uint32_t data_padding_ = 4096;
    uint32_t operation_value_ = 0;
    uint16_t archive_version_ = 0;
    uint16_t schema_version_ = 0;
    bool is_deduplication_ = false;
    bool is_last_session_check_ = false;
    bool is_compressed_header_ = false;
    bool session_flag_ = true;
    bool flag_a_ = false;
    bool flag_e_ = false;
};

// What each session stores of them, 48 bytes. A size of 0 says nothing.
struct StoredArchiveOptions {
    enum Flags : uint64_t { kSessionFlag = 1, kUncompressedHeader = 2 };

    void ApplyTo(ArchiveOptions& options) const;

    uint64_t flags;
    uint32_t data_padding;
    uint32_t hash_block_size;  // always written as 0
    uint16_t schema_version;
    uint8_t reserved[30];
};
static_assert(sizeof(StoredArchiveOptions) == 48);

StoredArchiveOptions StoreArchiveOptions(const ArchiveOptions& options);

}  // namespace ArchiveApi
