#include <fnmatch.h>

#include <boost/algorithm/string/replace.hpp>
#include <future>

#include "core/process/command.h"
#include "support/document.h"
#include "support/provider.h"

namespace {

// Calls of tools/ask as docs/panels.md shows them.
class PanelsDocument : public testing::Test {
protected:
    PanelsDocument() { provider.Ask("getPermissions"); }  // the agent serves

    std::string Run(const std::string& call) const {
        const std::string project = std::filesystem::path(PREPARE_FILE).parent_path() / "../..";
        std::string output;
        Common::RunCommandCaptureOutput(
            output, "cd '" + project + "' && " + call + " --data '" + provider.Path() + "' 2>&1");
        return output;
    }

    static std::string ToLine(const std::string& json, const char* member = nullptr) {
        Json::Value value;
        EXPECT_TRUE(Json::Reader().parse(json, value)) << json;
        return Json::FastWriter().write(member ? value[member] : value);
    }

    Provider provider;
};

TEST_F(PanelsDocument, ShowsWhatTheModuleAnswers) {
    size_t calls = 0;
    for (const std::string& block : FindBlocks(ReadProjectFile("docs/panels.md"), "```sh\n")) {
        for (size_t begin = 0, end; begin < block.size(); begin = end, ++calls) {
            end = std::min(block.find("tools/ask", begin + 1), block.size());
            const size_t answer = block.find('\n', begin);
            const std::string call = block.substr(begin, answer - begin);
            const std::string output = Run(call);

            std::string pattern =
                ToLine(boost::replace_all_copy(block.substr(answer, end - answer), "\n#", "\n"));
            boost::replace_all(pattern, "[", "[[]");
            boost::replace_all(pattern, "...", "*");
            EXPECT_EQ(fnmatch(pattern.c_str(), ToLine(output, "result").c_str(), FNM_NOESCAPE), 0)
                << call << '\n'
                << output;
        }
    }
    EXPECT_GE(calls, 20u) << "one for each method";
}

TEST_F(PanelsDocument, RequestsThatWaitAreForNobodyElse) {
    namespace fs = std::filesystem;
    provider.agent.Pause();
    auto answer = std::async(std::launch::async, [&] { return Run("tools/ask getPermissions"); });
    fs::perms permissions = fs::perms::none;
    do {
        for (const auto& waiting : fs::directory_iterator(provider.GetExchangeFolder() + "in"))
            permissions = waiting.status().permissions();
    } while (permissions == fs::perms::none &&
             answer.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready);
    kill(provider.agent.id, SIGCONT);
    EXPECT_EQ(permissions, fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_NE(answer.get().find("backup"), std::string::npos);
}

TEST_F(PanelsDocument, AskersAreToldThatNoAgentRuns) {
    provider.agent.Stop(SIGTERM);
    EXPECT_TRUE(Run("timeout 10 tools/ask getPermissions").starts_with("Nobody answers: "));
    EXPECT_TRUE(std::filesystem::is_empty(provider.GetExchangeFolder() + "in"));
}

}  // namespace
