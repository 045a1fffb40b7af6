#pragma once

#include "core/common/guid.h"
#include "core/text/utf16.h"

// The names of the files and streams that an archive consists of. A location may part such a file
// into volumes: backup/volume_names.h.
namespace VizOdiziv {

// The main file has the archive's name and one of these: OpenAppArchiveData chooses.
constexpr char16_t kOldArchiveExtension[] = u".qxf";
constexpr char16_t kNewArchiveExtension[] = u".qxfx";

// "site" and "gen" make "site_gen.qxf". An "a" follows a key that is empty or ends with a digit,
// which would pass for the number of a volume: "site_part2a.qxf".
Common::String MakeStreamFileName(const Common::String& archive, const Common::String& key);

// The same with a new GUID behind the key.
Common::String MakeUniqueStreamFileName(const Common::String& archive, const Common::String& key);

// The name of the archive that a file belongs to, whichever of its volumes it is. A URI of an
// archive is its name already. "site2.qxf" passes for a volume of "site".
Common::String GetArchiveNameFromFileName(const Common::String& file_name);

// Whether MakeStreamFileName makes such a name of the key for any archive.
bool IsGeneratedStreamName(const Common::String& name, const Common::String& key);

Common::Guid NewGuid();  // throws without random bytes

Common::String GetRankBlobStreamName(uint32_t rank);  // "rank_5_blob"
Common::String GetBunchStreamName(uint64_t bunch,
                                  const Common::String& kind);  // "bunch_12_incr_blob"

}  // namespace VizOdiziv
