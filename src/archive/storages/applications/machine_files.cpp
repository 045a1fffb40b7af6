/*
 * Opens files and directories of a backed-up machine by the paths they had there. The first call
 * loads the root directory and the volumes of the slice; each call then translates its path into
 * one relative to that root, starting from the volume that was mounted on the way. Loading,
 * translating and opening run under one mutex, and a failure in them is explained with the path
 * asked for.
 */
#include "archive/storages/applications/machine_files.h"

#include <algorithm>
#include <ranges>

#include "archive/storages/applications/messages.h"
#include "core/common/explain.h"
#include "core/common/find_component.h"
#include "core/common/tracing.h"

namespace VizOdiziv {

using ArchiveManagement::VolumeRecord;
using Common::Explain;
using Common::String;

namespace {

// The names on the way from the root. There ".." leads nowhere.
std::vector<String> GetNames(const String& path) {
    // "/a/./b/../c" gives "a" and "c"; empty parts, as from a doubled slash, are dropped.
    std::vector<String> names;
    for (const auto part : path | std::views::split(u'/')) {
        String name(part.begin(), part.end());
        if (name == u"..") {
            if (!names.empty()) names.pop_back();
        } else if (!name.empty() && name != u".") {
            names.push_back(std::move(name));
        }
    }
    return names;
}

bool IsVirtualMachine(const ArchiveManagement::SliceDetails& details) {
    const auto type = details.Properties.find(u"resource-type");
    return type != details.Properties.end() &&
           (type->second == u"mshyperv" || type->second == u"vmwesx");
}

}  // namespace

ArchiveManagement::SliceDetails GetSliceDetails(const SliceAccessParameters& parameters) {
    ArchiveManagement::SliceDetails details;
    auto& manager = Common::GetComponent<ArchiveManagement::ArchiveManagerInternal>(
        *parameters.Components, ArchiveManagement::kArchiveBrowserId,
        ArchiveManagement::kArchiveManagerVersion);
    Common::ThrowIfError(manager.GetSliceDetails(parameters.SliceUri, parameters.Password,
                                                 parameters.Credentials, details));
    return details;
}

template <class Open>
auto MetaSliceAccessor::OpenIn(const Common::RaisedText& failure, const String& path, Open open,
                               bool enters_folder) {
    const auto load_and_open = [&] {
        const std::lock_guard guard(mutex_);
        // Load must come before Translate, which reads the volumes that it sets.
        if (!root_) Load();
        return open(*root_, Translate(path, enters_folder));
    };
    return Explain(failure, load_and_open, path);
}

std::shared_ptr<Common::ri_file> MetaSliceAccessor::OpenFile(const String& path) {
    return OpenIn(Messages::CannotOpenBackedUpFile, path, [](auto& root, const String& name) {
        std::shared_ptr file = VizOdiziv::OpenFile(root, name, Common::kShared);
        // A file that doesn't offer ri_file becomes null here, which is what the next line checks
        // for.
        auto readable = std::dynamic_pointer_cast<Common::ri_file>(std::move(file));
        Common::EnsureFileObjectNotNull(readable.get());
        return readable;
    });
}

std::unique_ptr<DirAdapter<Common::i_dir>> MetaSliceAccessor::OpenDir(const String& path) {
    const auto open = [](auto& root, const String& name) {
        return CreateDirAdapter(VizOdiziv::OpenDir(root, name));
    };
    // Entering counts here, so the path of a mount point opens the volume itself and not the
    // folder beneath it.
    return OpenIn(Messages::CannotOpenBackedUpDirectory, path, open, true);
}

std::unique_ptr<IDirIterator> MetaSliceAccessor::GetIterator(const String& path) {
    return OpenIn(Messages::CannotGetBackedUpPathInfo, path, [](auto& root, const String& name) {
        // The name is looked up in the directory that holds it, so a mount point is described by
        // the folder it was mounted on.
        auto [directory, own_name] = OpenDirOfFile(root, name);
        return CreateDirAdapter(std::move(directory))->GetIterator(own_name);
    });
}

// After a failure the next call tries again.
void MetaSliceAccessor::Load() {
    const auto root = slice_->OpenRootDirectory();
    volumes_ = slice_->GetVolumes();
    // The details are asked for only if some volume was backed up by sector. What they tell is
    // just traced, and loading goes on.
    if (std::ranges::any_of(volumes_, &VolumeRecord::SectorBySector) &&
        IsVirtualMachine(GetSliceDetails(parameters_)))
        Common::TraceErrorAtLevel3(Common::Error(Messages::VolumesBackedUpBySector));
    // Set last, since OpenIn takes it as the sign that the volumes are loaded too.
    root_ = root;
}

// The path in the directory of the backup. It is relative, since an absolute one may be this
// machine's.
String MetaSliceAccessor::Translate(const String& path, bool enters_folder) const {
    const std::vector<String> names = GetNames(path);

    // The deepest folder on the way on which a volume was mounted; of several the first. The last
    // one counts only for who enters it, or when it is the root.
    const VolumeRecord* found = nullptr;
    size_t depth = 0;
    // With volumes V1 on "/" and V2 on "/home", "/home/u/f" becomes "V2:/u/f". "/home" alone
    // becomes "V2:" for who enters it and otherwise "V1:/home". A mount point longer than the path
    // fails the comparison, as take yields fewer names.
    for (const VolumeRecord& volume : volumes_)
        for (const String& mount_point : volume.MountPoints) {
            if (!path.starts_with(u'/') || !mount_point.starts_with(u'/')) continue;
            const std::vector<String> folder = GetNames(mount_point);
            if ((folder.size() == names.size() && !names.empty() && !enters_folder) ||
                (found && folder.size() <= depth) ||
                !std::ranges::equal(folder, names | std::views::take(folder.size())))
                continue;
            found = &volume;
            depth = folder.size();
        }

    // A volume with untranslated paths still wins over those mounted above it, but then the whole
    // path is kept, as "home/u/f".
    const bool is_translated = found && !found->PathsUntranslated;
    String translated = is_translated ? found->VolumeId + u":" : String();
    for (const String& name : names | std::views::drop(is_translated ? depth : 0)) {
        if (!translated.empty()) translated += u'/';
        translated += name;
    }
    return translated.empty() ? u"." : translated;
}

}  // namespace VizOdiziv
