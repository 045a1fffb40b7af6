#include "core/resources/module_resources.h"

#include <mutex>

#include "core/common/message_catalogue.h"
#include "core/common/module_path.h"
#include "core/file/posix_dir.h"
#include "core/file/read_all_text.h"
#include "core/file/zipfile.h"
#include "core/resources/language.h"

namespace Common {

String GetModulePath() {
    String path;
    for (const unsigned char byte : GetModuleFilePath()) path += byte < 0x80 ? byte : 0xF800 | byte;
    return path;
}

std::unique_ptr<i_dir> CreateModuleResourceDir(const String& module_path) {
    if (module_path.empty()) return nullptr;  // not ".dat" in the current directory
    const size_t mark = module_path.find_last_of(u"./");
    const bool has_ending = mark != 0 && mark != module_path.npos && module_path[mark] == u'.';
    const String data_path = module_path.substr(0, has_ending ? mark : module_path.npos) + u".dat";

    const auto current = OpenCurrentDirectory();
    auto archive = current->OpenI(data_path, kShared);
    if (!archive) archive = current->OpenI(module_path, kShared);
    return archive ? OpenZipDirectory(std::move(archive)) : nullptr;
}

std::unique_ptr<i_dir> GetResourceLoader() {
    // The catalogue is a resource too. It comes first, so that no error below has to wait for its
    // text, and so for a thread that loads the catalogue and waits for this one.
    GetMessageText(Messages::CannotOpenFile);

    static const auto& directory =
        *new std::unique_ptr<i_dir>(CreateModuleResourceDir(GetModulePath()));
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    return directory ? directory->OpenDir(u".") : nullptr;
}

std::unique_ptr<i_file> OpenResource(i_dir* directory, const std::string& name,
                                     std::vector<std::string> languages) {
    if (!directory) return nullptr;
    if (languages.empty()) {
        languages = LanguageManager::Instance().GetLanguages();
        languages.push_back("en");
    }
    for (const std::string& language : languages) {
        const std::string path = language == "en" ? name : language + "/" + name;
        if (auto file = directory->OpenI(Utf16FromUtf8(path), kShared)) return file;
    }
    return nullptr;
}

std::string LoadModuleResource(const std::string& name) {
    const auto file = OpenResource(GetResourceLoader().get(), name);
    if (!file) return {};
    const std::string bytes = ReadAllBytes(*file);
    return file->IsOk() ? bytes : std::string();
}

}  // namespace Common
