#pragma once

#include "archive/places/archive_place.h"
#include "archive/storages/ranked/db/sqlite_connection.h"

namespace VizOdiziv {

// Databases are read straight from the streams of the place, whose names are their paths. Several
// threads may ask the place at once.
std::shared_ptr<Data::Sqlite::Vfs> CreateVfsOverPlace(std::shared_ptr<ArchivePlace> place);

// Lets statements end with the session: a place answers no question once that is cancelled.
Data::CancelCheck MakeCancelCheck(std::shared_ptr<ArchivePlace> place);

}  // namespace VizOdiziv
