#pragma once

#include "archive/storages/ranked/blob_files.h"
#include "archive/storages/ranked/items_buffer.h"
#include "archive/storages/ranked/ranked_database_provider.h"
#include "io/generic_cache.h"

namespace VizOdiziv {

struct BunchAccess {
    std::shared_ptr<RankedDatabaseProvider> Databases;
    std::shared_ptr<PositionalReader> BlobReader;
};

struct WritableBunchAccess : BunchAccess {
    std::shared_ptr<VizOdiziv::ItemsBuffer> ItemsBuffer;
    std::shared_ptr<PositionalWriter> BlobWriter;
};

// Gives what belongs to a bunch. The three that were used last stay open, and those that are being
// written. Any thread may ask.
class BunchProvider {
public:
    // Databases that are written go through the engine; without one nothing is.
    BunchProvider(std::shared_ptr<ArchivePlace> place, std::shared_ptr<Data::Sqlite::Vfs> read_vfs,
                  Data::Database main_database,
                  std::shared_ptr<FileMirroringEngine> engine = nullptr);

    BunchAccess GetBunch(uint64_t bunch);  // of one that is being written the same databases

    WritableBunchAccess GetWritableBunch(uint64_t bunch);

    // Flushes the blobs of the bunch and closes its databases, whoever still uses them. The next
    // who asks opens all anew.
    void ReleaseWritableBunch(uint64_t bunch);
    void ReleaseAllWritableBunches();

private:
    const std::shared_ptr<ArchivePlace> place_;
    const std::shared_ptr<Data::Sqlite::Vfs> read_vfs_;
    const Data::Database main_database_;
    const std::shared_ptr<FileMirroringEngine> engine_;
    std::mutex mutex_;
    GenericCache<uint64_t, BunchAccess> bunches_{3};
    std::map<uint64_t, WritableBunchAccess> writable_bunches_;
};

}  // namespace VizOdiziv
