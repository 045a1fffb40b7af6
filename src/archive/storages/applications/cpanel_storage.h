#pragma once

#include "archive/items/item_storage.h"

namespace VizOdiziv {

// Opens what an application keeps in its extra files of a backup: a storage "SqliteRanked" that is
// only read. Its items are shown as cPanel's: what lies below an item of type 4 has its backup
// time.
std::shared_ptr<StorageFactory> CreateCPanelStorageFactory();

}  // namespace VizOdiziv
