#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// An answer in an exchange folder, or "" without one. Its writer only has the right to write it,
// which is enough for root; others need the right to read it, too.
inline std::string ReadAnswer(const std::filesystem::path& file) {
    namespace fs = std::filesystem;
    std::error_code error;
    fs::permissions(file, fs::perms::owner_read, fs::perm_options::add, error);
    std::ifstream stream(file);
    return {std::istreambuf_iterator<char>(stream), {}};
}
