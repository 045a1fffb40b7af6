#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/agent/private_folders.h"

namespace {

// Where the system refuses the agent stand-in its private folders, each request would wait a minute
// for an answer that nobody gives.
class PrivateFolders final : public testing::Environment {
public:
    void SetUp() override {
        const pid_t child = fork();
        if (child == 0) _exit(MakeModuleFoldersPrivate("/nonexistent") ? 0 : 1);
        int status = -1;
        waitpid(child, &status, 0);
        if (status != 0) GTEST_SKIP() << "may not mount here";
    }
};

const testing::Environment* const kEnvironment =
    testing::AddGlobalTestEnvironment(new PrivateFolders);

}  // namespace
