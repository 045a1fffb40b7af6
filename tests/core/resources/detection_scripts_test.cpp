#include <linux/fuse.h>
#include <poll.h>
#include <sys/mount.h>

#include <boost/algorithm/string/replace.hpp>
#include <fstream>
#include <future>

#include "core/file/posix_descriptor.h"
#include "core/file/posix_folder.h"
#include "core/resources/module_resources.h"

namespace Common {
namespace {

// Runs the scripts as the module carries them, but with containers in this folder. "vzctl" is a
// stand-in that succeeds and writes down its calls, with where its output goes.
class DetectionScripts : public PosixFolder {
protected:
    DetectionScripts() {
        for (const std::string name : kNames)
            std::ofstream(path_ + "/" + name, std::ios::binary) << boost::replace_all_copy(
                LoadModuleResource(name + "_detection_script.py"), "/vz/root", path_);
        std::ofstream(path_ + "/vzctl") << "#!/bin/sh\necho $* [$LD_PRELOAD] [$LD_LIBRARY_PATH] "
                                           "$(readlink /proc/$$/fd/1) >> calls\n";
        Shell("touch calls; chmod +x vzctl");
    }

    // What the script prints and its exit status.
    std::string Run(const std::string& arguments) {
        return Shell("export PATH=$PWD:$PATH LD_PRELOAD=libm.so.6 LD_LIBRARY_PATH=/lib; python3 " +
                     arguments + "; echo $?");
    }

    static constexpr const char* kNames[] = {"cpanel", "plesk", "directadmin", "ispmanager",
                                             "virtualmin"};
};

TEST_F(DetectionScripts, PrintNothingWithoutTheirPanel) {
    for (const std::string name : kNames) EXPECT_EQ(Run(name), "0\n") << name;
}

TEST_F(DetectionScripts, AskThePanelInsideAContainer) {
    EXPECT_EQ(Run("plesk --container_id 101"), "7D420DD3-F162-4036-98EC-B56C283A57DB\n0\n");
    EXPECT_EQ(Shell("cat calls"), "exec 101 plesk version [] [/lib] /dev/null\n");
    EXPECT_EQ(Run("directadmin --container_id 101"), "E260E53C-86C7-4606-8A6D-C0224A7CD842\n0\n");
}

// A minute takes half a second.
const std::string kHurry =
    "-c 'import sys, time; clock = time.monotonic; time.monotonic = lambda: clock() * 120; "
    "exec(open(sys.argv.pop(1)).read())' ";

// What answers there is the customer's.
TEST_F(DetectionScripts, GiveUpAContainerThatNeverAnswers) {
    std::ofstream(path_ + "/vzctl") << "#!/bin/sh\nexec sleep 60\n";
    for (const std::string name : {"plesk", "directadmin"})
        EXPECT_EQ(Run(kHurry + name + " --container_id 101"), "0\n") << name;
}

// One that has taken in the question keeps even a killed process.
TEST_F(DetectionScripts, GiveUpAFileSystemThatNeverAnswers) {
    const std::string root = path_ + "/101";
    std::filesystem::create_directory(root);
    for (const std::string name : {"cpanel", "ispmanager", "virtualmin"}) {
        const Descriptor server(open("/dev/fuse", O_RDWR | O_NONBLOCK | O_CLOEXEC));
        const std::string options =
            "fd=" + std::to_string(server.Get()) + ",rootmode=40000,user_id=0,group_id=0";
        if (!server || mount("test", root.c_str(), "fuse", 0, options.c_str()) != 0)
            GTEST_SKIP() << "may not mount here";
        const auto take_question = [&] {
            alignas(fuse_in_header) char question[1 << 17] = {};
            pollfd waiting = {server.Get(), POLLIN, 0};
            poll(&waiting, 1, 20'000);
            EXPECT_GT(read(server.Get(), question, sizeof question), 0) << name;
            return reinterpret_cast<const fuse_in_header*>(question)->unique;
        };
        struct {
            fuse_out_header header;
            fuse_init_out versions;
        } greeting = {{sizeof greeting, 0, take_question()}, {}};
        greeting.versions.major = FUSE_KERNEL_VERSION;
        greeting.versions.minor = FUSE_KERNEL_MINOR_VERSION;
        EXPECT_EQ(write(server.Get(), &greeting, sizeof greeting), ssize_t{sizeof greeting});

        auto script = std::async(std::launch::async,
                                 [&] { return Run(kHurry + name + " --container_id 101"); });
        take_question();
        EXPECT_EQ(script.wait_for(std::chrono::seconds(20)), std::future_status::ready) << name;
        EXPECT_EQ(umount2(root.c_str(), MNT_FORCE | MNT_DETACH), 0);
        EXPECT_EQ(script.get(), "0\n") << name;
    }
}

// Prints the path that a command gets, instead of running it.
const std::string kShowPath =
    "-c 'import subprocess, sys; subprocess.Popen = lambda command, **options: "
    "sys.exit(print(command[-1])); exec(open(sys.argv.pop(1)).read())' ";

TEST_F(DetectionScripts, LookForThePanelInTheFilesOfAContainer) {
    const struct {
        std::string name;
        const char* path;
        const char* identifier;
    } cases[] = {
        {"cpanel", "/usr/local/cpanel/version", "8F0372E1-9FED-42C3-8F8D-664FDD223C5E"},
        {"ispmanager", "/usr/local/mgr5/etc/ispmgr.conf", "D8EA452E-0767-4EC2-93AE-0F2253FFBF89"},
        {"virtualmin", "/usr/sbin/virtualmin", "09D3EDE7-9B90-4AD9-8FBF-09DF159D26EF"},
    };
    for (const auto& [name, path, identifier] : cases) {
        EXPECT_EQ(Run(kShowPath + name), path + std::string("\n0\n"));
        EXPECT_EQ(Run(name + " --container_id 101"), "0\n");
        const std::filesystem::path link = path_ + "/101" + path;
        std::filesystem::create_directories(link.parent_path());
        std::filesystem::create_symlink("/only/in/the/container", link);
        EXPECT_EQ(Run(name + " --container_id 101"), identifier + std::string("\n0\n"));
    }
}

TEST_F(DetectionScripts, RefuseWhatCannotBeAContainer) {
    for (const std::string name : kNames)
        EXPECT_EQ(Run(kShowPath + name + " --container_id '../1;echo'"), "0\n") << name;
    EXPECT_EQ(Shell("cat calls"), "");
}

}  // namespace
}  // namespace Common
