#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "archive/places/archive_place.h"
#include "io/files/temp_directory.h"

namespace VizOdiziv {

// SQLite writes local files only, so what it changes are local copies of the place's databases:
//
//     const String path = engine.Load(u"bunch_1_rank_0_meta.sqlite");
//     ...                                                        // SQLite opens and closes it
//     engine.MarkForUpload(u"bunch_1_rank_0_meta.sqlite", u"bunch_2_rank_0_meta.sqlite");
//     engine.UploadAll();
//
// The copies lie in a folder for their owner alone, which goes with this object. Any thread may
// call it.
class FileMirroringEngine {
public:
    explicit FileMirroringEngine(std::shared_ptr<ArchivePlace> place);

    // The path of the copy. There is no file yet where the place has no such stream; a copy that
    // waits to be stored stays as it is. Nothing is checked: stored again, a damaged stream would
    // count as sound.
    Common::String Load(const Common::String& stream_name);

    // The database is closed: it is to be stored, under that name.
    void MarkForUpload(const Common::String& loaded_name, const Common::String& stream_name);

    // Stores what waits for it, and forgets each as soon as it is stored. Throws before it starts
    // while a loaded one isn't closed.
    void UploadAll();

private:
    void Upload(const Common::String& loaded_name, const Common::String& stream_name);

    const std::shared_ptr<ArchivePlace> place_;
    const std::unique_ptr<TemporaryFileObject> folder_;
    const std::unique_ptr<Common::rio_dir> directory_;  // the same
    std::mutex mutex_;

    // By the names that were loaded: the streams that the copies are to be, once they are closed.
    std::map<Common::String, std::optional<Common::String>> copies_;
};

// The folder that holds the local copies, for those who run out of space there.
Common::String GetDatabasesMirrorFolder();

}  // namespace VizOdiziv
