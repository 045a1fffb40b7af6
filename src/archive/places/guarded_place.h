#pragma once

#include "archive/places/archive_place.h"

// Both guard the calls that work on the archive; those that ask where it lies, and for the slices
// of a tape, pass freely.
namespace VizOdiziv {

// For several threads, which call the place one at a time. What it hands out, files too, is used
// without its lock.
std::unique_ptr<ArchivePlace> CreateThreadSafeArchivePlace(std::shared_ptr<ArchivePlace> place);

// Once the canceller is cancelled these calls throw "Canceled.", Commit and Close as well: who ends
// a cancelled session closes the place beneath. Reads of open files fail so, too; writes go on.
std::unique_ptr<ArchivePlace> CreateCancelCheckingArchivePlace(
    std::shared_ptr<ArchivePlace> place, std::shared_ptr<Canceller> canceller);

}  // namespace VizOdiziv
