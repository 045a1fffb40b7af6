#include "archive/storages/ranked/sqlite_ranked_storage.h"

#include "archive/places/crypting_place.h"
#include "archive/storages/ranked/sqlite_ranked_storage_reader.h"
#include "archive/storages/ranked/sqlite_ranked_storage_writer.h"
#include "archive/storages/ranked/vfs_over_place.h"
#include "core/common/tracing.h"

namespace VizOdiziv {
namespace {

using Common::String;

std::optional<String> FindMainDatabaseName(ArchivePlace& place, uint8_t version) {
    if (version == 1) return place.FindStorageProperty(kSqliteRankedMetaProperty);
    const auto bunch = FindLastBunch(place, MODE_READ).Last;
    if (!bunch) return {};
    return GetRankMetaStreamName(*bunch, 0);
}

std::shared_ptr<ItemStorageReader> OpenReader(const std::shared_ptr<ArchivePlace>& place,
                                              const ArchiveOpenParameters& parameters,
                                              uint8_t version) {
    const auto name = FindMainDatabaseName(*place, version);
    if (!name || !place->DoesExist(*name)) return nullptr;
    auto vfs = CreateVfsOverPlace(place);
    const Data::Database main_database = Data::OpenReadOnlyDatabase(*name, vfs);

    // The main database is never encrypted, nor are the blobs: their bytes come as they are kept.
    if (place->FindStorageProperty(kSqliteRankedEncryptionProperty)) {
        const auto& options = parameters.ReadOptions;
        vfs = CreateVfsOverPlace(
            CreateDecryptingArchivePlace(place, options ? options->Password : String()));
    }
    return CreateSqliteRankedStorageReader(
        place, main_database, std::make_shared<BunchProvider>(place, vfs, main_database), version);
}

}  // namespace

ItemStorage OpenSqliteRankedStorage(const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                    const ArchiveOpenParameters& parameters) {
    ItemStorage storage;
    storage.Name = kSqliteRankedVersion.Storage;
    const uint8_t version = ReadSqliteRankedVersion(*place);
    if (version > kSqliteRankedVersion.Current) {
        Common::TraceErrorAtLevel3(kSqliteRankedVersion.MakeUnsupportedError(version));
        return storage;
    }
    if (!IsReadMode(mode)) return OpenSqliteRankedStorageForModifying(place, mode, parameters);
    storage.Reader = OpenReader(place, parameters, version);
    return storage;
}

}  // namespace VizOdiziv
