// Archives in a folder. A backup is committed beside a program that does nothing but the writes and
// flushes without which a power cut could take it back; archives with many streams are opened
// beside one that only reads their metadata.

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "archive/places/locations/location_stream_accessor.h"
#include "archive/places/meta/archive_meta.h"
#include "archive/places/meta/stream_format.h"
#include "archive/places/multi_file_place.h"
#include "archive/places/stream_names.h"
#include "core/file/checked_operations.h"
#include "platform/agent/folder_location.h"
#include "side_by_side.h"
#include "support/place_backup.h"
#include "support/temporary_folder.h"

namespace {

using namespace VizOdiziv;
using Bench::Time;
using Common::String;

// A temporary folder and an accessor to it. Every Open makes a new place over the same files, so
// an archive can be filled or committed first and opened again for the measurement.
class Archive {
public:
    std::unique_ptr<ArchivePlace> Open(uint32_t mode) {
        return CreateMappingArchivePlace(OpenAppArchiveData(u"site", accessor_, false), u"site",
                                         accessor_, CreateArchiveNullLockFactory()->CreateLock(u""),
                                         mode);
    }

    // An archive whose metadata has so many streams.
    void Fill(size_t count) {
        ArchiveMeta meta(nullptr, [](const auto&) { return 0; });
        // Creates entries in the metadata only; no files are written for the streams they name.
        for (size_t i = 0; i < count; ++i) {
            const String name = u"stream" + Common::ToUtf16String(i);
            meta.GetStreamsMeta()->Create({name, MakeUniqueStreamFileName(u"site", name), 0, 0, 0});
        }
        // Both files get the same metadata, and both are described under the name of the first,
        // "site.qxf".
        for (const String name : {u"site.qxf", u"site_dup.qxf"}) {
            String real_name;
            const auto writer =
                CreateStreamWriter(accessor_->CreateStream(name, 0, real_name),
                                   DescribeStream(meta, u"site.qxf", KIND_ARCHIVE_DATA));
            meta.Save(*writer);
            Common::CheckedFlush(*writer);
        }
    }

    std::filesystem::path GetFile(const char* name) const { return folder_.Path() / name; }

private:
    // Must stay before the accessor, whose initializer uses its path; it is also removed only
    // after the accessor is gone.
    const TemporaryFolder folder_;
    const std::shared_ptr<BackupStreamAccessor> accessor_ =
        CreateLocationStreamAccessor(OpenFolderLocation(folder_.Path()), {});
};

// Appends, so a file that is written again in a later run grows instead of being replaced. The
// fsync holds the caller until the bytes are on the disk.
void Write(const std::filesystem::path& file, const std::string& bytes) {
    const int descriptor = open(file.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    if (write(descriptor, bytes.data(), bytes.size()) != ssize_t(bytes.size())) abort();
    fsync(descriptor);
    close(descriptor);
}

// Flushing a new file does not ensure that its name in the folder is kept as well; that takes an
// fsync of the folder itself.
void FlushFolder(const std::filesystem::path& folder) {
    const int descriptor = open(folder.c_str(), O_RDONLY);
    fsync(descriptor);
    close(descriptor);
}

void CompareCommits(const char* what, size_t stream_count) {
    const std::string data(64 << 10, 'x');
    Archive archive;
    // A first backup outside the measurement, so that each timed commit adds to an existing
    // archive, and so that there is a main file whose size can be taken.
    WriteBackup(*archive.Open(MODE_APPEND), "first");
    const auto size = std::filesystem::file_size(archive.GetFile("site.qxf"));
    const TemporaryFolder folder;
    Bench::Compare(
        what,
        [&] {
            // Opened before the clock starts and closed after it has stopped, so only writing the
            // streams and committing count.
            const auto place = archive.Open(MODE_APPEND);
            return Time([&] {
                for (size_t i = 0; i < stream_count; ++i)
                    WriteStream(*place->OpenForWrite(Common::ToUtf16String(i), STREAM_OLD_FORMAT),
                                data);
                CommitBackup(*place);
            });
        },
        [&] {
            // Static, so that the numbers go on from run to run and every stream gets a new file,
            // whose name then has to be flushed too.
            static size_t count = 0;
            return Time([&] {
                for (size_t i = 0; i < stream_count; ++i) {
                    Write(folder.Path() / std::to_string(++count), data);
                    FlushFolder(folder.Path());
                }
                // Allows 200 bytes of metadata for each new stream on top of the size after the
                // first backup: 10 streams add 2,000 bytes, and a commit alone adds none.
                const std::string metadata(size + 200 * stream_count, 'x');
                Write(folder.Path() / "main", metadata);
                Write(folder.Path() / "second", metadata);
            });
        });
}

void CompareOpening(size_t count) {
    Archive archive;
    archive.Fill(count);
    Bench::Compare((std::to_string(count) + " streams").c_str(),
                   [&] { return Time([&] { Bench::Use(archive.Open(MODE_READ)); }); },
                   [&] {
                       return Time([&] {
                           for (const char* name : {"site.qxf", "site_dup.qxf"}) {
                               std::ifstream file(archive.GetFile(name));
                               std::string bytes(std::filesystem::file_size(archive.GetFile(name)),
                                                 '\0');
                               file.read(bytes.data(), bytes.size());
                               Bench::Use(bytes);
                           }
                       });
                   });
}

}  // namespace

int main() {
    Bench::PrintHead("commit", "mere writes");
    CompareCommits("a commit alone", 0);
    CompareCommits("10 streams of 64 KiB", 10);

    Bench::PrintHead("open an archive", "mere reads");
    // The steps of a hundred show how the time grows with the number of streams.
    for (const size_t count : {10, 1000, 100'000}) CompareOpening(count);
}
