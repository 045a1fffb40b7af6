/*
 * Attaches the databases of a bunch to one connection when they are first asked for, and remembers
 * them by rank. The connection itself is opened on an empty database in memory, which merely gives
 * the others something to be attached to. Its lock guards the map and the closed flag, so
 * GetDatabase and Close exclude each other. With a mirroring engine the databases are local files
 * that Close hands over for upload; without one they are read through the given file system.
 */
#include "archive/storages/ranked/ranked_database_provider.h"

#include <algorithm>

#include "archive/places/messages.h"
#include "archive/places/stream_names.h"
#include "archive/storages/ranked/db/sqlite_error.h"
#include "archive/storages/ranked/local_disk_full.h"
#include "backup/error_codes.h"
#include "core/common/error_record.h"
#include "core/file/messages.h"
#include "core/text/format.h"
#include "tasks/messages.h"

namespace VizOdiziv {

using Common::Error;
using Common::String;

bool IsDatabaseDamage(const Error& error) {
    constexpr int kSqliteCorrupt = 11, kSqliteNotADatabase = 26;
    const int result = Data::Sqlite::GetSqliteResultCode(Data::Sqlite::FindSqliteError(error));
    // The low byte is the primary result code, and the rest tells details: the extended code 267
    // is 256 + 11 and so counts as corrupt.
    if ((result & 0xFF) == kSqliteCorrupt || (result & 0xFF) == kSqliteNotADatabase) return true;
    // A share that is away fails a search for the end, too.
    const Error search = error.FindByCode(Messages::CannotSeekFile.code);
    if (search.FindByCode(Common::kPosixErrorCode)) return false;
    constexpr uint32_t codes[] = {
        Messages::FileNotFound.code,
        Messages::StreamNotFound.code,
        Messages::FileCorrupted.code,
        Messages::StreamSignatureInvalid.code,
        Messages::StreamHeaderInvalid.code,
        Messages::CannotSeekFile.code,
        kInvalidStreamData,
    };
    return std::ranges::any_of(codes, [&](uint32_t code) { return !!error.FindByCode(code); });
}

String GetRankMetaDatabaseName(uint32_t rank) {
    return Common::Format(u"rank_{0}_meta.sqlite", rank);
}

String GetRankMetaStreamName(uint64_t bunch, uint32_t rank) {
    return GetBunchStreamName(bunch, GetRankMetaDatabaseName(rank));
}

RankedDatabaseProvider::RankedDatabaseProvider(std::shared_ptr<Data::Sqlite::Vfs> vfs,
                                               uint64_t bunch, Data::Database main_database)
    : vfs_(std::move(vfs)), bunch_(bunch), main_database_(std::move(main_database)) {}

RankedDatabaseProvider::RankedDatabaseProvider(std::shared_ptr<FileMirroringEngine> engine,
                                               uint64_t bunch, Data::Database main_database)
    : engine_(std::move(engine)), bunch_(bunch), main_database_(std::move(main_database)) {}

Data::Database RankedDatabaseProvider::GetDatabase(uint32_t rank) {
    // Comes before the lock and the check for closing, so the main database can be had even after
    // Close.
    if (rank == 0) return main_database_;
    const auto connection = GetConnection();
    const auto lock = connection->Lock();
    if (is_closed_) throw Error(Messages::ObjectInvalid);
    const auto known = databases_.find(rank);
    if (known != databases_.end()) return known->second;

    const String stream_name = GetRankMetaStreamName(bunch_, rank);
    // The alias must differ between the databases of the connection, hence the rank in it.
    const String alias = GetBunchStreamName(bunch_, Common::ToUtf16String(rank));
    return UseLocalCopy([&] {
        const String path = engine_ ? engine_->Load(stream_name) : stream_name;
        const Data::Database database = AttachDatabase(connection, path, alias);
        // Many may stay open, and who reads hardly comes back to a page of items.
        if (!engine_) database.ExecuteStatement("PRAGMA {0}.cache_size=-500");
        // Remembered only after everything has worked; when loading or attaching throws, the next
        // call tries again.
        return databases_.emplace(rank, database).first->second;
    });
}

std::shared_ptr<Data::Connection> RankedDatabaseProvider::GetConnection() {
    // When opening throws, the flag stays unset and the next caller tries again. The new
    // connection takes over the cancel check of the main one, so that work on either can be
    // cancelled alike.
    std::call_once(is_opened_, [this] {
        const auto& check_cancel = main_database_.GetConnection()->GetCancelCheck();
        const Data::Database empty =
            engine_ ? Data::OpenReadWriteDatabase(u":memory:", nullptr, check_cancel)
                    : Data::OpenReadOnlyDatabase(u":memory:", vfs_, check_cancel);
        connection_ = empty.GetConnection();
    });
    return connection_;
}

void RankedDatabaseProvider::Close() {
    const auto connection = GetConnection();
    const auto lock = connection->Lock();
    if (std::exchange(is_closed_, true)) return;
    // Has to come before the files are marked, as no statement may change them once they are
    // handed over. Ranks that nobody asked for aren't in the map and aren't marked.
    connection->Close();
    if (!engine_) return;
    for (const auto& [rank, database] : databases_) {
        const String stream_name = GetRankMetaStreamName(bunch_, rank);
        engine_->MarkForUpload(stream_name, stream_name);
    }
}

}  // namespace VizOdiziv
