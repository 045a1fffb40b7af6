#pragma once

#include <cstdint>

#include "core/text/utf16.h"

// The names of the files that an archive consists of; the agent's locations read them as one. The
// number 0 stands for the plain name:
//
//     number    0              2                   3
//     .qxf      backup.qxf     backup2.qxf         backup3.qxf
//     .qxfx     backup.qxfx    backup-0001.qxfx    backup-0002.qxfx
//
// With ".qxf", the three largest numbers name what lies beside the volumes, from 0xFFFFFFFD:
// "backup", "backup$2.qxf", "backup$1.qxf".
//
// So the name of an archive can't end with a digit before ".qxf", nor with a dash and four or more
// digits before ".qxfx".
namespace Backup::Utils {

// Whether the name ends with the suffix, in either case. An empty suffix ends no name.
bool HasExtension(const Common::String& name, const Common::String& suffix);
bool HasQxfxExtension(const Common::String& name);
bool IsQxfFile(const Common::String& name);  // or a ".qxfx" file

// The name without what its last "." begins; folders keep theirs.
Common::String GetFileStem(const Common::String& name);

struct VolumeFileName {
    Common::String BaseName;  // "backup"; empty for "2021.qxf"
    uint32_t VolumeNumber = 0;
};

VolumeFileName ParseVolumeFileName(const Common::String& name);

// Names the volumes of the archive that one volume, whichever it is, belongs to.
class VolumeNameGenerator {
public:
    explicit VolumeNameGenerator(const Common::String& name);

    Common::String GetVolumeName(uint32_t volume) const;

private:
    Common::String base_name_, extension_;
};

}  // namespace Backup::Utils
