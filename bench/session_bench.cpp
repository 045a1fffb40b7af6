// Backups of folders through sessions, as clients make them, with three threads on either way.

#include "archive/places/archive_place.h"
#include "backup_programs.h"
#include "core/text/utf8.h"
#include "support/folder_session.h"

namespace {

using namespace VizOdiziv;
using std::filesystem::path;

Bench::Program OurSessions(const std::string& password) {
    const auto open = [=](const path& archive, uint32_t mode) {
        return OpenFolderSession(archive, mode,
                                 MakeFolderParameters(1, Common::ConvertFromUtf8(password)),
                                 CreateStandardCanceller());
    };
    return {[](const path&) {},
            [=](const path& tree, const path& archive) {
                const bool is_first = std::filesystem::is_empty(archive);
                const auto session = open(archive, MODE_APPEND);
                if (is_first)
                    BackUpFolder(*session, tree, {.Time = 1});
                else
                    BackUpFolder(*session, tree, {.Time = 2, .Previous = 1});
                session->Close();
            },
            [=](const path& archive, const path& target) {
                RestoreFolder(*open(archive, MODE_READ), 2, target);
            }};
}

}  // namespace

int main() try { Bench::CompareWithOthers(OurSessions); } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
