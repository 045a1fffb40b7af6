/*
 * Opens the storage for reading, or passes the place on to the code that modifies it. For reading,
 * the version decides where the name of the main database comes from; that database is opened
 * first, and the reader is built on it together with a provider for the databases of the bunches.
 * The place may change meanwhile, so a main database that vanishes before it is open is looked for
 * again.
 */
#include "archive/storages/ranked/sqlite_ranked_storage.h"

#include "archive/places/crypting_place.h"
#include "archive/storages/ranked/sqlite_ranked_storage_reader.h"
#include "archive/storages/ranked/sqlite_ranked_storage_writer.h"
#include "archive/storages/ranked/vfs_over_place.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using Common::String;
using Data::Database;

std::optional<String> FindMainDatabaseName(ArchivePlace& place, uint8_t version) {
    // In version 1 a property of the place names the one main database, and a name without its
    // file counts as no storage. In later versions it is the database of rank 0 in the last bunch.
    if (version == 1) {
        auto name = place.FindStorageProperty(kSqliteRankedMetaProperty);
        return name && place.DoesExist(*name) ? std::move(name) : std::nullopt;
    }
    const auto bunch = FindLastBunch(place, MODE_READ).Last;
    if (!bunch) return {};
    return GetRankMetaStreamName(*bunch, 0);
}

// Where the newest chain is deleted before its database is open, it is that of the next one.
std::optional<Database> OpenMainDatabase(const std::shared_ptr<ArchivePlace>& place,
                                         uint8_t version,
                                         const std::shared_ptr<Data::Sqlite::Vfs>& vfs) {
    for (std::optional<String> deleted;;) {
        const auto name = FindMainDatabaseName(*place, version);
        if (!name) return {};
        try {
            return Data::OpenReadOnlyDatabase(*name, vfs, MakeCancelCheck(place));
        } catch (const Common::Error& error) {
            // Say the database of bunch 12 is gone: its name is kept and the search repeated. If
            // that gives another name, that one is tried; if it gives the same again, the file is
            // really missing and the error goes out, which also keeps the loop from running on for
            // ever.
            if (name == deleted || !error.FindByCode(Messages::FileNotFound.code)) throw;
            deleted = name;
        }
    }
}

std::shared_ptr<ItemStorageReader> OpenReader(const std::shared_ptr<ArchivePlace>& place,
                                              const ArchiveOpenParameters& parameters,
                                              uint8_t version) {
    auto vfs = CreateVfsOverPlace(place);
    // Must be opened before vfs is replaced below, since it has to be read without decryption.
    const auto main_database = OpenMainDatabase(place, version, vfs);
    if (!main_database) return nullptr;

    // The main database is never encrypted, nor are the blobs: their bytes come as they are kept.
    if (place->FindStorageProperty(kSqliteRankedEncryptionProperty)) {
        const auto& options = parameters.ReadOptions;
        vfs = CreateVfsOverPlace(
            CreateDecryptingArchivePlace(place, options ? options->Password : String()));
    }
    return CreateSqliteRankedStorageReader(
        place, *main_database, std::make_shared<BunchProvider>(place, vfs, *main_database));
}

}  // namespace

ItemStorage OpenSqliteRankedStorage(const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                    const ArchiveOpenParameters& parameters) {
    ItemStorage storage;
    storage.Name = kSqliteRankedVersion.Storage;
    const uint8_t version = ReadSqliteRankedVersion(*place);
    // Checked before the mode, so that a storage of a newer version isn't modified either. The
    // caller gets the name alone, with neither reader nor writer.
    if (version > kSqliteRankedVersion.Current) {
        Common::TraceErrorAtLevel3(kSqliteRankedVersion.MakeUnsupportedError(version));
        return storage;
    }
    if (!IsReadMode(mode)) return OpenSqliteRankedStorageForModifying(place, mode, parameters);
    // Null when there is no main database.
    storage.Reader = OpenReader(place, parameters, version);
    return storage;
}

}  // namespace VizOdiziv
