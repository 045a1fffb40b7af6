/*
 * Checks that the program's path equals the target of /proc/self/exe after a change of the working
 * directory, which is put back for later tests.
 */
#include "core/common/module_path.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace Common {
namespace {

TEST(ModulePath, HoldsWhereverTheProcessGoes) {
    const std::filesystem::path start = std::filesystem::current_path();
    std::filesystem::current_path("/");
    EXPECT_EQ(GetModuleFilePath(), std::filesystem::read_symlink("/proc/self/exe"));
    std::filesystem::current_path(start);
}

}  // namespace
}  // namespace Common
