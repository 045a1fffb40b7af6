/*
 * Writes and reads tiny backups through an ArchivePlace. WriteBackup puts the same text into both
 * streams and then commits; ReadBackup compares the two. The steps are separate functions, so a
 * test can write streams of its own and still commit them with CommitBackup.
 */
#include "support/place_backup.h"

#include "archive/places/stream_names.h"
#include "core/common/exception.h"
#include "core/file/checked_operations.h"

namespace VizOdiziv {

using Common::String;

void WriteStream(Common::rio_file& stream, const std::string& text) {
    Common::CheckedWrite(stream, text.data(), text.size());
    Common::CheckedFlush(stream);
}

std::string ReadStream(ArchivePlace& place, const String& name) {
    const auto stream = place.OpenForRead(name, 0);
    std::string text(stream->GetSize(), '\0');
    Common::CheckedRead(*stream, text.data(), text.size());
    return text;
}

void WriteBackup(ArchivePlace& place, const std::string& text) {
    WriteStream(*place.OpenForWrite(u"new", STREAM_OLD_FORMAT), text);
    WriteStream(place.DoesExist(u"log") ? *place.OpenForReadWrite(u"log", 0)
                                        : *place.OpenForWrite(u"log", STREAM_OLD_FORMAT),
                text);
    CommitBackup(place);
}

void CommitBackup(ArchivePlace& place) {
    // The version check and, where required, the start of the metadata update come before the
    // commit.
    const auto coordinator = place.GetDeletionCoordinator();
    coordinator->CheckStreamVersion();
    if (coordinator->IsMetadataUpdateRequired()) coordinator->StartMetadataUpdate();
    place.Commit(NewGuid(), true);
}

std::string ReadBackup(ArchivePlace& place) {
    const std::string text = ReadStream(place, u"new");
    // The log also holds the texts of earlier backups, so it is searched, not compared: after "a"
    // and "b" it is "ab" while "new" is "b". An empty text is found in whatever log there is.
    const bool is_whole = ReadStream(place, u"log").find(text) != std::string::npos;
    Common::CheckExpression(is_whole, "is_whole");
    return text;
}

}  // namespace VizOdiziv
