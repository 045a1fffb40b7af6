#pragma once

#include "archive/items/archive_session_info.h"

// Archivers, what makes a part of a backup, are known by several names.
namespace VizOdiziv {

struct ArchiverNames {
    const char16_t* Kind;       // "MsSqlArchiver"; two may have the same
    const char16_t* ShortName;  // "mssql"
    const char16_t* Guid;
    const char* ApplicationId;    // of the application whose data it backs up, a GUID, too
    const char16_t* DisplayName;  // what people call the application
};

// What is empty is not known. Null without such an archiver; texts are compared to the letter.
const ArchiverNames* FindArchiverByShortName(const Common::String& short_name);
const ArchiverNames* FindArchiverByApplicationId(const std::string& id);

// Adds what a record lacks: the kind, or else the short name. A kind that nobody knows is an error.
void FillArchiverNames(ArchiverInfo& archiver, uint32_t backup_method);

}  // namespace VizOdiziv
