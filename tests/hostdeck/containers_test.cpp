#include "hostdeck/containers.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <vector>

#include "support/temporary_folder.h"

namespace VizOdiziv::Hostdeck {
namespace {

TEST(ContainerUuids, AreListedOnceForAllWhoWait) {
    const TemporaryFolder folder;
    const std::filesystem::path tool = folder.Path() / "prlctl", runs = folder.Path() / "runs";
    std::ofstream(tool) << "#!/bin/sh\necho >>" << runs.string()
                        << "\nsleep 0.3\necho ENVID UUID\necho '101 {A1}'\n";
    std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
    const std::string path = getenv("PATH");
    setenv("PATH", (folder.Path().string() + ":" + path).c_str(), 1);

    std::vector<std::future<std::map<std::string, std::string>>> lists;
    for (int i = 0; i != 20; ++i)
        lists.push_back(std::async(std::launch::async, ListContainerUuids));
    for (auto& list : lists)
        EXPECT_EQ(list.get(), (std::map<std::string, std::string>{{"101", "A1"}}));
    EXPECT_LT(std::filesystem::file_size(runs), lists.size() / 2);
    setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
