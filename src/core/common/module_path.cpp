#include "core/common/module_path.h"

#include <dlfcn.h>

#include <filesystem>

namespace Common {
namespace {

std::string FindModule() {
    Dl_info module;
    if (!dladdr(reinterpret_cast<const void*>(&FindModule), &module) || !module.dli_fname)
        return {};

    const std::string name = module.dli_fname;
    std::error_code error;
    // A name without a folder is that of a program found through PATH.
    if (name.find('/') == name.npos) return std::filesystem::read_symlink("/proc/self/exe", error);
    return std::filesystem::absolute(name, error).lexically_normal();
}

// The loader's name may be relative to the directory that is current while the module is loaded.
[[maybe_unused]] const std::string g_found_while_loading = GetModuleFilePath();

}  // namespace

std::string GetModuleFilePath() {
    static const auto& path = *new std::string(FindModule());  // used until the very end
    return path;
}

}  // namespace Common
