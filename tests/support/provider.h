#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <json/reader.h>
#include <json/writer.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <sstream>
#include <thread>
#include <vector>

#include "support/read_answer.h"
#include "support/temporary_folder.h"

// A small provider: the agent serving the module, its management server, and what both know, in a
// folder of its own (platform/provider/prepare). Everything there is plain files that a test may
// read and change meanwhile.
//
//     Provider provider;
//     provider.Ask("getRecoveryPoints")["result"]["recoveryPoints"];
//     provider.Ask("mount", "{\"recoveryPoint\": 5}", "101")["error"]["code"];
class Provider {
public:
    explicit Provider(bool with_agent = true) {
        EXPECT_EQ(Run({PREPARE_FILE, Path()}, "prepare.log").Wait(), 0) << ReadText("prepare.log");
        StartServer();
        if (with_agent) StartAgent();
    }
    ~Provider() {
        agent.Stop(SIGTERM);
        server.Stop(SIGKILL);
    }

    // A program with its output in a file of the folder.
    class Program {
    public:
        int Wait() {  // as waitpid tells its end; 0 is success
            int status = -1;
            if (id > 0) waitpid(id, &status, 0);
            id = 0;
            return status;
        }
        int Stop(int signal) {
            if (id > 0) kill(id, signal);
            return Wait();
        }
        void Pause() {  // until a SIGCONT; without the wait its threads would go on for a while
            kill(id, SIGSTOP);
            waitpid(id, nullptr, WUNTRACED);
        }

        pid_t id = 0;
    };

    // Both can be stopped and started again, with the same data. A stopped server refuses
    // connections; platform/server/main.cpp says how else it fails.
    void StartServer() {
        std::filesystem::remove(Path("server.log"));
        server = Run({SERVER_FILE, Path("server")}, "server.log");
        while (ReadText("server.log").empty() && kill(server.id, 0) == 0) Sleep();
    }
    void StartAgent() { agent = Run({AGENT_FILE, MODULE_FILE, Path()}, "agent.log"); }

    // Moves a request into the exchange folder and gives the answer; null when none came in time.
    // On any thread.
    Json::Value Ask(const std::string& method, const std::string& parameters = "{}",
                    const std::string& container = "", int seconds = 60) {
        const std::string exchange = GetExchangeFolder(container);
        const std::string name = std::to_string(++requests_);
        std::ofstream(exchange + name) << R"({"jsonrpc":"2.0","id":)" << name << R"(,"method":")"
                                       << method << R"(","params":)" << parameters << '}';
        std::filesystem::rename(exchange + name, exchange + "in/" + name);

        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
        while (!std::filesystem::exists(exchange + "out/" + name)) {
            if (std::chrono::steady_clock::now() > end) return {};
            Sleep();
        }
        Json::Value answer;
        std::istringstream(ReadAnswer(exchange + "out/" + name)) >> answer;
        std::filesystem::remove(exchange + "out/" + name);
        return answer;
    }

    // The parent of "in" and "out", with a "/" at its end. Without a container, the machine's own.
    std::string GetExchangeFolder(const std::string& container = "") const {
        return Path(container.empty() ? "var" : "containers/" + container + "/var/lib/Quorvan") +
               "/AgentCommData/kvd-comm/";
    }

    std::string Path() const { return folder_.Path(); }
    std::string Path(const std::string& file) const { return folder_.Path() / file; }

    // Files of the folder. That of the agent's traces is "agent.log", that of the requests to the
    // server "server/requests.log".
    std::string ReadText(const std::string& file) const {
        std::ifstream stream(Path(file));
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    Json::Value ReadJson(const std::string& file) const {
        Json::Value value;
        EXPECT_TRUE(Json::Reader().parse(ReadText(file), value)) << file;
        return value;
    }
    void Write(const std::string& file, const std::string& text) const {
        std::ofstream(Path(file)) << text;
    }

    Program agent, server;

private:
    static void Sleep() { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }

    Program Run(std::vector<std::string> command, const std::string& log) const {
        std::vector<char*> arguments;
        for (std::string& word : command) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, Path(log).c_str(),
                                         O_WRONLY | O_CREAT | O_APPEND, 0600);
        posix_spawn_file_actions_adddup2(&actions, STDOUT_FILENO, STDERR_FILENO);
        Program program;
        EXPECT_EQ(
            posix_spawn(&program.id, arguments[0], &actions, nullptr, arguments.data(), environ),
            0);
        posix_spawn_file_actions_destroy(&actions);
        return program;
    }

    const TemporaryFolder folder_;
    std::atomic<int> requests_ = 0;
};
