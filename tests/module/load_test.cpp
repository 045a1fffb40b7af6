/*
 * Puts request files into the exchange folders of a running agent and checks the answers that
 * appear in the matching "out" folders. One test floods it with good and bad files from many
 * threads while the kernel loses events. The other kills it while the server is holding its calls
 * and starts it again. In both, a request is written beside "in" and then renamed into it, and its
 * answer is found under the same file name.
 */
#include <gmock/gmock.h>
#include <sys/inotify.h>
#include <sys/stat.h>

#include <map>

#include "core/file/posix_descriptor.h"
#include "support/provider.h"

// The agent under load, and killed. HOSTDECK_LOAD=20000 in the environment sends as many requests.
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using testing::HasSubstr;

constexpr char kParseError[] = R"("code":-32700,)";

// The parameters are pasted in as they are, so they must already be valid JSON.
std::string MakeRequest(const std::string& method, const std::string& parameters = "{}") {
    return R"({"id":1,"method":")" + method + R"(","params":)" + parameters + '}';
}

class Load : public testing::Test {
protected:
    fs::path In(const std::string& container = "") {
        return provider.GetExchangeFolder(container) + "in";
    }
    fs::path Out(const std::string& container = "") {
        return provider.GetExchangeFolder(container) + "out";
    }

    void Send(const std::string& name, const std::string& text, const std::string& container) {
        const fs::path exchange = provider.GetExchangeFolder(container);
        // The temporary stream closes at the end of this statement, so the file is complete before
        // the rename makes it visible in "in" in one step.
        std::ofstream(exchange / name) << text;
        fs::rename(exchange / name, exchange / "in" / name);
    }

    template <class Condition>
    static void WaitUntil(Condition condition, const std::string& what) {
        const auto end = Clock::now() + 60s;
        while (!condition() && Clock::now() < end) std::this_thread::sleep_for(1ms);
        // Asked once more after the loop, so the condition must bear being called again. A timeout
        // only records a failure and the test goes on.
        EXPECT_TRUE(condition()) << what;
    }

    Provider provider;
};

// What customers put into the folder, each with what it is answered.
struct Kind {
    void (*make)(const fs::path& file);
    const char* answer;
};

// Broken JSON, plain text, a huge file, a pipe that would block whoever opens it for reading, and
// a link that leads out of the folder. All get the same answer, so the content of the linked file
// must not show.
const Kind kKinds[] = {
    {[](const fs::path& file) { std::ofstream(file) << R"({"id":1,"method":"getInst)"; },
     kParseError},
    {[](const fs::path& file) { std::ofstream(file) << "no JSON"; }, kParseError},
    {[](const fs::path& file) {
         std::ofstream(file) << ' ';
         // Grows the file to 1 TiB without using the disk, so an agent that read it whole would
         // run out of memory.
         fs::resize_file(file, 1ull << 40);
     },
     kParseError},
    {[](const fs::path& file) { mkfifo(file.c_str(), 0600); }, kParseError},
    {[](const fs::path& file) { fs::create_symlink("/etc/passwd", file); }, kParseError},
};
const Kind kGood = {
    [](const fs::path& file) { std::ofstream(file) << MakeRequest("getInstanceInfo"); },
    R"("result":{"id":")"};

const Kind& GetKind(int number) {
    // Multiples of 10 are bad and take the kinds in turn: 30 gives 30 / 10 % 5 = 3, the pipe,
    // while 37 is good.
    return number % 10 ? kGood : kKinds[number / 10 % std::size(kKinds)];
}

// Has the kernel lose what it would tell the agent: more events than its queue holds.
void OverflowEvents(const fs::path& exchange, Provider::Program& agent) {
    // While it is stopped the agent cannot empty its queue, so the events pile up until the kernel
    // drops some.
    agent.Pause();
    const std::string names[] = {"first", "second"};  // of one name, the kernel tells but once
    for (const std::string& name : names) std::ofstream(exchange / name);
    int limit = 0;
    std::ifstream("/proc/sys/fs/inotify/max_queued_events") >> limit;
    // One round more than the limit, each with a move into "in", so the queue overflows even if
    // nothing else happens there.
    for (int i = 0; i <= limit; ++i) {
        const std::string& name = names[i % 2];
        fs::rename(exchange / name, exchange / "in" / name);
        // Moved out again, so that neither file is left behind as a request.
        fs::rename(exchange / "in" / name, exchange / name);
    }
    kill(agent.id, SIGCONT);
}

}  // namespace

TEST_F(Load, EachRequestIsAnsweredOnce) {
    const char* const asked = getenv("HOSTDECK_LOAD");
    const int count = asked ? atoi(asked) : 500;
    constexpr int kWriters = 50;
    const std::string containers[] = {"", "101"};
    // Every twentieth request goes to container 101. These are all multiples of 10, so that
    // container gets bad files only, and over 100 numbers it gets each of the five kinds.
    const auto get_container = [&](int number) { return containers[number % 20 == 0]; };

    // Non-blocking, so that the loop below can keep an eye on its deadline.
    const Common::Descriptor events(inotify_init1(IN_NONBLOCK));
    std::map<int, std::string> watches;
    // The watches are set before the first request is sent, since an answer moved in earlier would
    // never be reported.
    for (const std::string& container : containers)
        watches[inotify_add_watch(events.Get(), Out(container).c_str(), IN_MOVED_TO)] = container;
    ASSERT_EQ(provider.Ask("getInstanceInfo")["id"], 1);

    std::vector<std::jthread> writers;
    for (int writer = 0; writer < kWriters; ++writer)
        writers.emplace_back([&, writer] {
            // Writer 3 takes 3, 53, 103 and so on, so each number is made by exactly one thread
            // without any locking.
            for (int i = writer; i < count; i += kWriters) {
                const std::string name = "r" + std::to_string(i);
                const fs::path exchange = provider.GetExchangeFolder(get_container(i));
                GetKind(i).make(exchange / name);
                fs::rename(exchange / name, exchange / "in" / name);
            }
        });
    // Done while the writers are at work, so requests whose events are lost have to be found in
    // some other way.
    OverflowEvents(provider.GetExchangeFolder(), provider.agent);

    std::map<std::string, int> answers;
    const auto end = Clock::now() + 600s;
    while (int(answers.size()) < count && Clock::now() < end) {
        // The events are read in place through a cast, so the buffer needs their alignment.
        alignas(inotify_event) char buffer[65536];
        const ssize_t size = read(events.Get(), buffer, sizeof buffer);
        if (size < 0) std::this_thread::sleep_for(1ms);
        for (ssize_t position = 0; position < size;) {
            const auto& event = reinterpret_cast<const inotify_event&>(buffer[position]);
            // An event is followed by a name of `len` bytes, so the next one starts after both.
            position += sizeof event + event.len;
            // If this queue overflowed as well, answers would be missing from the count and the
            // test would prove nothing.
            ASSERT_FALSE(event.mask & IN_Q_OVERFLOW);
            // Counted by name, so a second answer to one request gives 2 and fails the check
            // below.
            if (event.name[0] == 'r') ++answers[event.name];
        }
    }
    for (std::jthread& writer : writers) writer.join();
    for (int i = 0; i < count; ++i) {
        const std::string name = "r" + std::to_string(i);
        // A name that never turned up is added here with 0, which fails too.
        EXPECT_EQ(answers[name], 1) << name;
        EXPECT_THAT(ReadAnswer(Out(get_container(i)) / name), HasSubstr(GetKind(i).answer)) << name;
    }
}

// A change that the server has been told of must not be made again, and whoever asked hears of it.
TEST_F(Load, KilledAgentChangesNothingTwice) {
    const struct {
        std::string container, method, parameters, call;
    } changes[] = {
        // as many as there are workers
        {"", "runBackup", "{}", "POST /bc/api/xqv/backup/plan_operations/run"},
        {"", "recoverMachine", R"({"recoveryPoint":1766448000})",
         "POST /bc/api/xqv/recovery/plan_operations/run"},
        {"", "setCloudUserInfo", R"({"lastname":"P"})", "PUT /api/1/users/user-1001"},
        {"101", "configureBackup", R"({"isEnabled":false,"panelType":"cPanel"})",
         "POST /bc/api/xqv/backup/plan_operations/remove_resources"},
        {"102", "configureAAVBPlan", R"({"isEnabled":true,"panelType":"cPanel"})",
         "GET /bc/api/xqv/resources?"},
    };
    const auto count_calls = [&](const std::string& call) {
        // The line break put in front lets the first line match as well, and the search for a
        // break plus the call counts only lines that begin with it.
        const std::string log = '\n' + provider.ReadText("server/requests.log");
        int count = 0;
        for (size_t i = 0; (i = log.find('\n' + call, i)) != log.npos; ++i) ++count;
        return count;
    };
    const std::string mount = R"({"recoveryPoint":1766448000})";
    // Made before the kill, so that the check at the end can tell whether the restarted agent has
    // cleared away the mount of the old one.
    ASSERT_TRUE(provider.Ask("mount", mount).isMember("result"));
    ASSERT_FALSE(fs::is_empty(provider.Path("mounts/0/1766448000")));

    Json::Value faults;
    for (const auto& change : changes) {
        Json::Value fault;
        fault["request"] = change.call;
        // Makes the server sit on each of these calls, which leaves time to kill the agent between
        // the call and its answer.
        fault["delay"] = 60;
        faults.append(fault);
    }
    provider.Write("server/faults.json", faults.toStyledString());
    for (const auto& change : changes)
        Send(change.method, MakeRequest(change.method, change.parameters), change.container);
    // Only once the log has each call is it certain that the server was told of all the changes;
    // killed earlier, the agent would have some that it may still make.
    for (const auto& change : changes)
        WaitUntil([&] { return count_calls(change.call) == 1; }, change.method);
    // SIGKILL cannot be caught, so the agent has no chance to answer or tidy up.
    provider.agent.Stop(SIGKILL);

    // Sent while no agent is running, so no event announces them. The next one has to find them in
    // the folder when it starts.
    for (const char* container : {"", "102"})
        Send("waiting", MakeRequest("getInstanceInfo"), container);
    provider.StartAgent();
    for (const char* container : {"", "101", "102"})
        WaitUntil([&] { return fs::is_empty(In(container)); }, container);
    for (const char* container : {"", "102"}) {
        WaitUntil([&] { return fs::exists(Out(container) / "waiting"); }, "answer");
        EXPECT_THAT(ReadAnswer(Out(container) / "waiting"), HasSubstr("result"));
    }
    for (const auto& change : changes) {
        // Still 1 after the restart and after "in" has been emptied, so the change was not sent a
        // second time. Its sender gets an error in place of a result.
        EXPECT_EQ(count_calls(change.call), 1) << change.method;
        WaitUntil([&] { return fs::exists(Out(change.container) / change.method); }, "answer");
        EXPECT_THAT(ReadAnswer(Out(change.container) / change.method),
                    HasSubstr("\"code\":-32014"));
    }
    EXPECT_TRUE(fs::is_empty(provider.Path("mounts/0/1766448000")));
}
