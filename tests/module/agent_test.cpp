/*
 * Runs the real agent with the built module, waits for the line that says it is serving, stops it
 * with SIGTERM and reads its output to the end. Whether the module's folders exist is noted
 * before, during and after, and must not change.
 */
#include <gmock/gmock.h>
#include <signal.h>

#include <cstdio>
#include <cstring>
#include <filesystem>

namespace {

const char* const kModuleFolders[] = {"/etc/Quorvan", "/var/lib/Quorvan", "/usr/lib/Quorvan"};

std::vector<bool> FindModuleFolders() {
    std::vector<bool> found;
    for (const char* folder : kModuleFolders) found.push_back(std::filesystem::exists(folder));
    return found;
}

TEST(Agent, ServesTheModuleAndLeavesTheMachineAsItWas) {
    const auto folders = FindModuleFolders();
    // The shell prints the agent's process ID first and then waits for it, so the ID can be read
    // at once and pclose returns the agent's own exit status.
    FILE* const agent = popen("'" AGENT_FILE "' '" MODULE_FILE "' 2>&1 & echo $!; wait $!", "r");
    ASSERT_NE(agent, nullptr);
    int pid = 0;
    ASSERT_EQ(std::fscanf(agent, "%d\n", &pid), 1);

    std::string output;
    for (char line[1024]; std::fgets(line, sizeof line, agent);) {
        output += line;
        if (!std::strstr(line, "Serving until Ctrl-C")) continue;
        EXPECT_EQ(FindModuleFolders(), folders);
        // Sent only once the agent serves. The loop reads on until the pipe closes, which collects
        // the last lines too.
        kill(pid, SIGTERM);
    }
    EXPECT_EQ(pclose(agent), 0) << output;
    EXPECT_THAT(output, testing::HasSubstr("Hostdeck: started"));
    EXPECT_THAT(output, testing::EndsWith("Stopped\n"));
    EXPECT_EQ(FindModuleFolders(), folders);
}

}  // namespace
