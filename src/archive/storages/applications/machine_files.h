#pragma once

#include <mutex>

#include "agent/archive_manager.h"
#include "archive/places/slice_accessor.h"
#include "io/files/throwing_dir.h"

namespace VizOdiziv {

// What the agent knows of a backup.
ArchiveManagement::SliceDetails GetSliceDetails(const SliceAccessParameters& parameters);

// The files of a machine in one of its backups, by the paths that they had there. The backup has
// them by volume: with the volume "V1" mounted at /home, /home/anna/a.txt is "V1:/anna/a.txt". No
// ".." leads out of the backup. Only file_item_readers.h needs them.
//
// Nothing is read before it is needed. Any thread may use it; what it opens belongs to the caller.
class MetaSliceAccessor {
public:
    MetaSliceAccessor(SliceAccessParameters parameters, std::shared_ptr<SliceAccessor> slice)
        : parameters_(std::move(parameters)), slice_(std::move(slice)) {}

    std::shared_ptr<Common::ri_file> OpenFile(const Common::String& path);
    std::unique_ptr<DirAdapter<Common::i_dir>> OpenDir(const Common::String& path);
    std::unique_ptr<IDirIterator> GetIterator(const Common::String& path);  // on that entry alone

private:
    template <class Open>
    auto OpenIn(const Common::RaisedText& failure, const Common::String& path, Open open,
                bool enters_folder = false);
    void Load();
    Common::String Translate(const Common::String& path, bool enters_folder) const;

    const SliceAccessParameters parameters_;
    const std::shared_ptr<SliceAccessor> slice_;
    std::mutex mutex_;                     // for all below; held while something is opened
    std::shared_ptr<Common::i_dir> root_;  // null until it is needed
    std::vector<ArchiveManagement::VolumeRecord> volumes_;
};

}  // namespace VizOdiziv
