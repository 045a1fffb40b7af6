/*
 * Checks how containers are found by running prlctl, with shell scripts in its place. An answer
 * can also be missing: std::nullopt means that the tool is there but failed, which is not the same
 * as a machine without it. Callers who ask at the same time share runs of the tool.
 */
#include "hostdeck/containers.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <vector>

#include "support/temporary_folder.h"

namespace VizOdiziv::Hostdeck {
namespace {

// A machine whose prlctl is a script.
class ContainerTools : public testing::Test {
protected:
    // The members are initialized before this body runs, so path holds the old PATH. It stays
    // behind the folder, as the scripts need sleep from there.
    ContainerTools() { setenv("PATH", (folder.Path().string() + ":" + path).c_str(), 1); }
    ~ContainerTools() override { setenv("PATH", path.c_str(), 1); }

    void Write(const std::string& script) const {
        std::ofstream(tool) << "#!/bin/sh\n" << script;
        std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
    }

    const std::string path = getenv("PATH");
    const TemporaryFolder folder;
    const std::filesystem::path tool = folder.Path() / "prlctl";
};

TEST_F(ContainerTools, MayFailWhileTheMachineBoots) {
    Write("exit 1");
    EXPECT_EQ(IsParallelsServer(), std::nullopt);
    EXPECT_EQ(ListContainerUuids(), std::nullopt);
    Write("exit 127");  // it can't load its libraries, as during an update
    EXPECT_EQ(IsParallelsServer(), std::nullopt);
    Write("echo prlctl version 7");
    EXPECT_EQ(IsParallelsServer(), true);
    std::filesystem::remove(tool);
    EXPECT_EQ(IsParallelsServer(), false);
}

TEST_F(ContainerTools, ListContainersOnceForAllWhoWait) {
    const std::filesystem::path runs = folder.Path() / "runs";
    Write("echo >>" + runs.string() + "\nsleep 0.3\necho ENVID UUID\necho '101 {A1}'\n");
    std::vector<std::future<std::optional<ContainerUuids>>> lists;
    for (int i = 0; i != 20; ++i)
        lists.push_back(std::async(std::launch::async, ListContainerUuids, nullptr));
    for (auto& list : lists) EXPECT_EQ(list.get(), (ContainerUuids{{"101", "A1"}}));
    // Each run adds one line break, so the size is the number of runs: fewer than 10 for 20
    // callers.
    EXPECT_LT(std::filesystem::file_size(runs), lists.size() / 2);
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
