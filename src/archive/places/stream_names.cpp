/*
 * Builds the names of an archive's files and streams, and finds the way back from a file name to
 * its archive. MakeSuffix is shared by building and testing, so the two can't drift apart.
 */
#include "archive/places/stream_names.h"

#include "backup/volume_names.h"
#include "core/common/exception.h"
#include "core/text/format.h"
#include "core/uri/archive_uri.h"

namespace VizOdiziv {
namespace {

using Common::Format;
using Common::String;

// What stands behind the name of the archive.
String MakeSuffix(const String& key) {
    // The test for an empty key comes first, as back() needs a character. An empty key gives
    // "_a.qxf".
    const bool passes_for_volume = key.empty() || (key.back() >= u'0' && key.back() <= u'9');
    return u"_" + key + (passes_for_volume ? u"a" : u"") + kOldArchiveExtension;
}

}  // namespace

String MakeStreamFileName(const String& archive, const String& key) {
    return archive + MakeSuffix(key);
}

String MakeUniqueStreamFileName(const String& archive, const String& key) {
    // A GUID that ends with a digit gets its "a" from MakeSuffix.
    return MakeStreamFileName(archive, key + u"_" + Common::Utf16FromUtf8(NewGuid().ToString()));
}

String GetArchiveNameFromFileName(const String& file_name) {
    if (Common::IsArlUri(file_name)) return file_name;
    const String name = Backup::Utils::ParseVolumeFileName(file_name).BaseName;
    return name.empty() ? Backup::Utils::GetFileStem(file_name) : name;  // "2021.qxf"
}

// Compares the end alone: "a_b_gen.qxf" fits the key "gen".
bool IsGeneratedStreamName(const String& name, const String& key) {
    return name.ends_with(MakeSuffix(key));
}

Common::Guid NewGuid() {
    Common::Guid guid;
    Common::CheckExpression(guid.Generate(), "guid.Generate()");
    return guid;
}

String GetRankBlobStreamName(uint32_t rank) { return Format(u"rank_{0}_blob", rank); }

String GetBunchStreamName(uint64_t bunch, const String& kind) {
    return Format(u"bunch_{0}_{1}", bunch, kind);
}

}  // namespace VizOdiziv
