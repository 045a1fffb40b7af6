#include "hostdeck/exchange/task_manager.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/resource.h>

#include <fstream>
#include <set>
#include <thread>

#include "core/file/posix_descriptor.h"
#include "core/threads/event.h"
#include "core/threads/thread_pool.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/file_observer.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/settings.h"
#include "support/read_answer.h"
#include "support/temporary_folder.h"

using namespace VizOdiziv::Hostdeck;
namespace fs = std::filesystem;
using namespace std::chrono_literals;
using enum VizOdiziv::Hostdeck::RequestKind;

TEST(RequestList, LetsRootsTakeTurns) {
    RequestList requests;
    for (const char* name : {"1", "2", "3"}) {
        requests.Add({"/a", name});
        requests.Add({"/b", name});
        requests.Add({"/a", name});
    }
    std::string order;
    std::vector<Request> taken;
    while (const auto request = requests.Take()) {
        order += request->root + request->name;
        taken.push_back(*request);
    }
    EXPECT_EQ(order, "/a1/b1/a2/b2") << "two of each container at once";

    requests.Add({"/a", "1"});  // comes again while it is at work
    requests.Finish(taken[0], Quick);
    EXPECT_EQ(requests.Take()->name, "3");
    requests.Finish(taken[2], Quick);
    EXPECT_EQ(requests.Take()->name, "1");
    requests.Close();
    requests.Finish(taken[1], Quick);
    EXPECT_FALSE(requests.Take());
}

TEST(RequestList, LetsRequestsWaitForThoseOfTheirKind) {
    RequestList requests;
    const auto add = [&](const char* name, RequestKind kind) {
        requests.Add({"/a", name});
        requests.Finish(*requests.Take(), kind);  // as who reads it finds out
    };
    const auto take_all = [&] {
        std::string names;
        while (const auto request = requests.Take()) names += request->name;
        return names;
    };
    for (const char* name : {"m", "n"}) add(name, Mount);
    for (const char* name : {"s", "t", "u"}) add(name, Slow);
    requests.Add({"/a", "q"});
    EXPECT_EQ(take_all(), "qms");
    requests.Finish({"/a", "s", Slow}, Slow);
    EXPECT_EQ(take_all(), "t");
    requests.Finish({"/a", "m", Mount}, Mount);
    EXPECT_EQ(take_all(), "n");
}

TEST(RequestList, ScansAFolderOnceAFullListHasRoom) {
    RequestList requests;
    for (size_t i = 0; i <= RequestList::kCapacity; ++i) requests.Add({"/", std::to_string(i)});
    size_t count = 0;
    for (; const auto request = requests.Take(); ++count) {
        EXPECT_EQ(request->kind == Scan, count == RequestList::kCapacity);
        requests.Finish(*request, request->kind);
    }
    EXPECT_EQ(count, RequestList::kCapacity + 1);
}

// Otherwise nothing would end its wait.
TEST(FileObserver, NeedsBothItsDescriptors) {
    RequestList requests;
    const Common::Error loads_texts(Messages::ObserverFailed);  // while it may open files
    const int next = dup(0);
    close(next);
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit one_left = {rlim_t(next) + 1, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &one_left);
    EXPECT_THROW(FileObserver{requests}, Common::Error);
    setrlimit(RLIMIT_NOFILE, &usual);
}

namespace {

// Answers everything with the id of the request, and counts. What may take long waits for the
// event.
class Panel : public HostdeckHandler {
public:
    void Answer(const JsonRpcRequest& request, const HostdeckResource& resource,
                JsonRpcResponse& response) {
        ++calls;
        const std::string method = request.GetMethod()->name;
        if (method != "getPermissions") goes_on.Wait();
        if (method == failing) throw Common::Error(7);
        response.SetUrl(resource.Name + ":" + std::to_string(request.GetId()));
    }
#define ANSWER(Method)                                                                             \
    void Method(const JsonRpcRequest& a, const HostdeckResource& b, JsonRpcResponse& c) override { \
        Answer(a, b, c);                                                                           \
    }
    ANSWER(GetRecoveryPoints)
    ANSWER(Mount)
    ANSWER(UMount)
    ANSWER(UmountAll)
    ANSWER(Recover)
    ANSWER(GetPermissions)
    ANSWER(RunBackup)
    ANSWER(GetBackupInfo)
    ANSWER(GetBackupProgress)
    ANSWER(GetBackupPlanInfo)
    ANSWER(ConfigureBackup)
    ANSWER(GetCloudArchivesTotalSize)
    ANSWER(GetBackupConsoleSsoUrl)
    ANSWER(GetCloudGroupInfo)
    ANSWER(GetCloudUserInfo)
    ANSWER(SetCloudUserInfo)
    ANSWER(GetPanelMetaData)
    ANSWER(EditBackupPlan)
#undef ANSWER

    std::atomic<int> calls = 0;
    std::string failing;  // method
    Common::Event goes_on{true, true};
};

constexpr const char* kContainers[] = {"101", "102", "103"};

// A machine with containers, whose tools are scripts.
class Containers : public testing::Test {
protected:
    Containers() {
        const fs::path tools = folder.Path() / "tools";
        fs::create_directory(tools);
        std::string roots, listing = "ENVID UUID\n";
        for (const char* name : kContainers) {
            const std::string root = folder.Path() / name;
            fs::create_directories(root + kExchangeInFolder);
            fs::create_directories(root + kExchangeOutFolder);
            roots += root + "\n";
            listing += std::string("  ") + name + " {" + name + "ab}\n";
        }
        AddTool("vzlist", "echo >> " + lists.string() + "\ncat <<E\nROOT\n" + roots + "E\n");
        AddTool("prlctl", "case $1 in --version) echo prlctl version 7;; *) cat <<E\n" + listing +
                              "E\n;; esac\n");
        setenv("PATH", (tools.string() + ":" + path).c_str(), 1);
    }
    ~Containers() override { setenv("PATH", path.c_str(), 1); }

    void AddTool(const char* name, const std::string& script) {
        const fs::path file = folder.Path() / "tools" / name;
        std::ofstream(file) << "#!/bin/sh\n" << script;
        fs::permissions(file, fs::perms::owner_all);
    }

    fs::path In(const char* container) {
        return (folder.Path() / container).string() + kExchangeInFolder;
    }
    fs::path Out(const char* container) {
        return (folder.Path() / container).string() + kExchangeOutFolder;
    }
    void Ask(const char* container, const std::string& name, const std::string& text) {
        const fs::path written = (folder.Path() / container) / name;
        std::ofstream(written) << text;
        fs::rename(written, In(container) / name);
    }
    void WaitForCalls(int count) {
        for (int i = 0; i < 2000 && panel.calls < count; ++i) std::this_thread::sleep_for(10ms);
    }
    std::string WaitForAnswer(const char* container, const std::string& name) {
        const fs::path answer = Out(container) / name;
        for (int i = 0; i < 2000 && !fs::exists(answer); ++i) std::this_thread::sleep_for(10ms);
        return ReadAnswer(answer);
    }

    const std::string path = getenv("PATH");
    const TemporaryFolder folder;
    const fs::path lists = folder.Path() / "lists";  // a byte for each time that vzlist ran
    Panel panel;
};

std::string Question(int id, const std::string& method = "unmountAll") {
    return "{\"id\":" + std::to_string(id) + ",\"method\":\"" + method +
           "\",\"params\":{\"recoveryPoint\":1}}";
}

}  // namespace

TEST_F(Containers, AreWatchedFromWhenTheyStart) {
    RequestList requests;
    FileObserver observer(requests);
    const auto find_new = [&] {  // requests and folders
        observer.Update();
        observer.WaitForRequests(0);
        std::string found;
        while (const auto request = requests.Take()) {
            if (request->kind != Watch || observer.Watch(request->root))
                found += request->root.back() + request->name + " ";
            requests.Finish(*request, request->kind);
        }
        return found;
    };
    fs::rename(folder.Path() / "102", folder.Path() / "stopped");
    EXPECT_EQ(find_new(), "1/ 3/ ");
    fs::rename(folder.Path() / "stopped", folder.Path() / "102");
    Ask("101", "a", "");
    Ask("102", "b", "");  // nobody watches yet
    EXPECT_EQ(find_new(), "1a 2/ ");
}

TEST_F(Containers, AreFoundOnceTheirToolsWork) {
    RequestList requests;
    FileObserver observer(requests);
    const auto find_roots = [&] {
        observer.Update();
        std::string found;
        while (const auto request = requests.Take()) {
            found += fs::path(request->root).filename().string() + " ";
            requests.Finish(*request, Watch);
        }
        return found;
    };
    AddTool("prlctl", "exit 1");  // as while the machine boots
    EXPECT_EQ(find_roots(), " ") << "the machine's own";
    AddTool("prlctl", "echo prlctl version 7");
    EXPECT_EQ(find_roots(), "101 102 103 ");
}

TEST_F(Containers, AreServed) {
    Ask("101", "before", Question(1));
    TaskManager manager(panel);
    ASSERT_TRUE(manager.Start());
    EXPECT_EQ(WaitForAnswer("101", "before"),
              "{\"id\":1,\"jsonrpc\":\"2.0\",\"result\":{\"url\":\"101:1\"}}\n");
    Ask("102", "after", Question(2));
    EXPECT_NE(WaitForAnswer("102", "after").find("102:2"), std::string::npos);
    Ask("101", "user", R"({"id":3,"method":"getCloudUserInfo","params":{}})");
    EXPECT_NE(WaitForAnswer("101", "user").find("GETCLOUDUSERINFO forbidden for containers"),
              std::string::npos);
    Ask("101", "instance", R"({"id":3,"method":"getInstanceInfo","params":{}})");
    EXPECT_NE(WaitForAnswer("101", "instance").find("{\"id\":\"101AB\"}"), std::string::npos);
    Ask("101", "rubbish", "{");
    EXPECT_NE(WaitForAnswer("101", "rubbish").find("-32700"), std::string::npos);
    EXPECT_EQ(panel.calls, 2);

    // A request without an id that could be answered stays, and the next ones are served.
    Ask("101", "no id", R"({"id":"x","method":"unmountAll","params":{}})");
    Ask("101", "next", Question(4));
    EXPECT_NE(WaitForAnswer("101", "next").find("101:4"), std::string::npos);
    EXPECT_TRUE(fs::exists(In("101") / "no id"));
    EXPECT_TRUE(ListRequests(folder.Path() / "101", 10, false).empty()) << "it is not tried again";

    AddTool("prlctl", "exit 1");
    Ask("101", "unlisted", Question(5));
    EXPECT_NE(WaitForAnswer("101", "unlisted").find("Cannot list the containers"),
              std::string::npos);
}

TEST_F(Containers, LearnWhatAStopHasInterrupted) {
    constexpr char kMayHaveBegun[] = "\"code\":-32014";
    panel.goes_on.Reset();
    panel.failing = "recoverMachine";
    {
        TaskManager manager(panel);
        ASSERT_TRUE(manager.Start());
        Ask("101", "read", Question(1, "getBackupInfo"));
        Ask("101", "recovery", Question(2, "recoverMachine"));
        Ask("102", "backup", Question(3, "runBackup"));
        WaitForCalls(3);
        manager.Close();
        panel.goes_on.Set();
    }
    EXPECT_NE(WaitForAnswer("101", "recovery").find(kMayHaveBegun), std::string::npos);
    EXPECT_NE(WaitForAnswer("102", "backup").find("102:3"), std::string::npos);
    EXPECT_FALSE(fs::exists(Out("101") / "read"));

    // That of an agent that was killed.
    Ask("102", "killed", Question(4, "runBackup"));
    MarkRequest(folder.Path() / "102", "killed", *TakeRequest(folder.Path() / "102", "killed"),
                RequestMark::Begun);
    TaskManager next(panel);
    ASSERT_TRUE(next.Start());
    EXPECT_NE(WaitForAnswer("101", "read").find("101:1"), std::string::npos);
    EXPECT_NE(WaitForAnswer("102", "killed").find(kMayHaveBegun), std::string::npos);
    EXPECT_EQ(panel.calls, 4);
}

// The answer repeats the request, which leaves too little room for that.
TEST_F(Containers, LearnThatTheirDiskIsFull) {
    const fs::path root = folder.Path() / "101";
    if (mount("test", root.c_str(), "tmpfs", 0, "size=512k") != 0)
        GTEST_SKIP() << "may not mount here";
    fs::create_directories(In("101"));
    fs::create_directories(Out("101"));
    Ask("101", "a", std::string(4096, 'x'));
    std::ofstream(root / "filler") << std::string(1 << 20, 'x');
    {
        TaskManager manager(panel);
        EXPECT_TRUE(manager.Start());
        EXPECT_EQ(WaitForAnswer("101", "a"),
                  R"({"error":{"code":-32603,"message":"The answer could not be written. )"
                  R"(The disk may be full."},"id":0,"jsonrpc":"2.0"})"
                  "\n");
    }
    EXPECT_EQ(umount2(root.c_str(), MNT_DETACH), 0);
}

// Otherwise they would be carried out again and again.
TEST_F(Containers, AreNotServedWhileTheirRequestsCannotBeDeleted) {
    for (size_t i = 0; i <= RequestList::kCapacity; ++i)
        std::ofstream(In("101") / std::to_string(i)) << Question(1, "getPermissions");
    if (std::system(("chattr +i " + In("101").string()).c_str()) != 0)
        GTEST_SKIP() << "no such attribute here";
    TaskManager manager(panel);
    EXPECT_TRUE(manager.Start());
    WaitForCalls(1);
    std::this_thread::sleep_for(300ms);
    std::system(("chattr -i " + In("101").string()).c_str());
    EXPECT_LE(panel.calls, 2) << "one for each worker";
}

// A file system that never answers is not asked, if a customer can have mounted it. The
// container's own keeps nobody else.
TEST_F(Containers, DoNotWaitForTheFileSystemOfAnother) {
    fs::create_directory(In("101") / "folder");
    const std::pair<fs::path, const char*> places[] = {{In("101") / "folder", "40000"},
                                                       {In("101") / "file", "100000"},
                                                       {Out("101"), "40000"},
                                                       {In("101"), "40000"},
                                                       {folder.Path() / "101/var", "40000"},
                                                       {folder.Path() / "101", "40000"}};
    for (const auto& [place, mode] : places) {
        std::ofstream(In("101") / "file");
        Common::Descriptor server(open("/dev/fuse", O_RDWR | O_CLOEXEC));
        const std::string options = "fd=" + std::to_string(server.Get()) + ",rootmode=" + mode +
                                    ",user_id=0,group_id=0,allow_other";
        if (!server || mount("test", place.c_str(), "fuse", 0, options.c_str()) != 0)
            GTEST_SKIP() << "may not mount here";
        auto manager = std::make_unique<TaskManager>(panel);
        EXPECT_TRUE(manager->Start());
        if (place == Out("101")) Ask("101", "a", Question(1));
        Ask("102", "a", Question(1));
        EXPECT_NE(WaitForAnswer("102", "a").find("102:1"), std::string::npos) << place;
        fs::remove(Out("102") / "a");
        const auto start = std::chrono::steady_clock::now();
        manager.reset();
        const auto time = std::chrono::steady_clock::now() - start;
        EXPECT_LT(time, place == folder.Path() / "101" ? 10s : 2s) << place;
        server = Common::Descriptor();
        EXPECT_EQ(umount2(place.c_str(), MNT_DETACH), 0);
    }
}

TEST_F(Containers, AreNotListedForEachRequest) {
    TaskManager manager(panel);
    ASSERT_TRUE(manager.Start());
    for (int i = 0; i < 200; ++i) {
        Ask("101", std::to_string(i), "");
        std::this_thread::sleep_for(1ms);
    }
    WaitForAnswer("101", "199");
    EXPECT_EQ(fs::file_size(lists), 1u);
}

TEST_F(Containers, AreServedOnceThereAreThreadsAgain) {
    TaskManager manager(panel);
    ASSERT_TRUE(manager.Start());
    Ask("101", "first", Question(1));
    WaitForAnswer("101", "first");

    // No new thread has room for its stack, and those that wait for a job get one.
    pthread_attr_t usual, huge;
    pthread_getattr_default_np(&usual);
    pthread_getattr_default_np(&huge);
    pthread_attr_setstacksize(&huge, size_t{1} << 47);
    pthread_setattr_default_np(&huge);
    Common::Event ends{true, false};
    const auto wait = [](void* event) -> uint32_t {
        static_cast<Common::Event*>(event)->Wait();
        return 0;
    };
    std::vector<std::shared_ptr<Common::ThreadAccessor>> busy;
    EXPECT_THROW(for (;;) busy.push_back(Common::CreateThread(wait, &ends)), Common::Error);

    panel.goes_on.Reset();
    for (const char* container : kContainers)
        for (const char* method : {"mount", "getBackupInfo"})
            Ask(container, method, Question(2, method));
    std::this_thread::sleep_for(100ms);
    pthread_setattr_default_np(&usual);
    ends.Set();
    for (const auto& thread : busy) thread->Wait();

    Ask("101", "late", Question(3, "getPermissions"));
    EXPECT_NE(WaitForAnswer("101", "late").find("101:3"), std::string::npos);
    panel.goes_on.Set();
    for (const char* container : kContainers)
        EXPECT_NE(WaitForAnswer(container, "mount").find(":2"), std::string::npos);
}

TEST_F(Containers, WaitForNobodyElse) {
    TaskManager manager(panel);
    ASSERT_TRUE(manager.Start());
    panel.goes_on.Reset();
    for (const char* container : kContainers)
        for (const char* method : {"mount", "unmountAll", "getBackupInfo", "getBackupProgress"})
            Ask(container, method, Question(1, method));
    WaitForCalls(6);
    for (const char* container : kContainers) {
        Ask(container, "quick", Question(2, "getPermissions"));
        EXPECT_NE(WaitForAnswer(container, "quick").find(":2"), std::string::npos);
    }
    EXPECT_EQ(panel.calls, 9) << "of the others two for each container";
    panel.goes_on.Set();
    for (const char* container : kContainers)
        EXPECT_NE(WaitForAnswer(container, "unmountAll").find(":1"), std::string::npos);
}
