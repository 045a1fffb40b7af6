// Backups of folders through sessions, as clients make them, with three threads on either way.

#include "archive/places/archive_place.h"
#include "backup_programs.h"
#include "core/text/strict_utf8.h"
#include "support/folder_session.h"

namespace {

using namespace VizOdiziv;
using std::filesystem::path;

Bench::Program OurSessions(const Common::String& storage, const std::string& password) {
    const uint32_t flag = storage == u"Archive2" ? uint32_t{MODE_FLAG_NEW_FORMAT} : 0;
    const auto parameters = MakeFolderParameters(1, Common::ConvertFromUtf8(password));
    const auto open = [=](const path& archive, uint32_t mode) {
        return OpenFolderSession(archive, mode | flag, parameters, CreateStandardCanceller());
    };
    return {[](const path&) {},
            [=](const path& tree, const path& archive) {
                const bool is_first = std::filesystem::is_empty(archive);
                const auto session = open(archive, MODE_APPEND);
                FolderBackup backup{.Time = is_first ? 1 : 2, .Storage = storage};
                if (!is_first) backup.Previous = 1;
                BackUpFolder(*session, tree, backup);
                session->Close();
            },
            [=](const path& archive, const path& target) {
                RestoreFolder(*open(archive, MODE_READ), 2, target);
            }};
}

}  // namespace

int main() try {
    for (const char16_t* const storage : {u"SqliteRanked", u"Archive2"})
        Bench::CompareWithOthers(std::bind_front(OurSessions, storage));
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
