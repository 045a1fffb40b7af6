#include <fstream>

#include "core/file/posix_folder.h"
#include "core/resources/module_resources.h"

namespace Common {
namespace {

// Runs the scripts as the module carries them. "vzctl" is a stand-in that succeeds and writes down
// its calls, with where its output goes.
class DetectionScripts : public PosixFolder {
protected:
    DetectionScripts() {
        for (const std::string name : kNames)
            std::ofstream(path_ + "/" + name, std::ios::binary)
                << LoadModuleResource(name + "_detection_script.py");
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

// What answers there is the customer's. Here a minute takes half a second.
TEST_F(DetectionScripts, GiveUpAContainerThatNeverAnswers) {
    std::ofstream(path_ + "/vzctl") << "#!/bin/sh\nexec sleep 60\n";
    const std::string with_fast_clock =
        "-c 'import subprocess, sys; run = subprocess.run; subprocess.run = lambda *command, "
        "timeout, **options: run(*command, timeout=timeout / 120, **options); "
        "exec(open(sys.argv.pop(1)).read())' ";
    for (const std::string name : {"plesk", "directadmin"})
        EXPECT_EQ(Run(with_fast_clock + name + " --container_id 101"), "0\n") << name;
}

// Replaces the look for a file by printing its path.
const std::string kShowPath =
    "-c 'import os, sys; os.path.lexists = print; exec(open(sys.argv.pop(1)).read())' ";

TEST_F(DetectionScripts, LookForThePanelInTheFilesOfAContainer) {
    const struct {
        const char* arguments;
        const char* path;
    } cases[] = {
        {"cpanel --container_id 101", "/vz/root/101/usr/local/cpanel/version"},
        {"ispmanager --container_id 101", "/vz/root/101/usr/local/mgr5/etc/ispmgr.conf"},
        {"virtualmin --container_id 101", "/vz/root/101/usr/sbin/virtualmin"},
        {"virtualmin", "/usr/sbin/virtualmin"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Run(kShowPath + c.arguments), c.path + std::string("\n0\n"));
}

TEST_F(DetectionScripts, RefuseWhatCannotBeAContainer) {
    for (const std::string name : kNames)
        EXPECT_EQ(Run(kShowPath + name + " --container_id '../1;echo'"), "0\n") << name;
    EXPECT_EQ(Shell("cat calls"), "");
}

}  // namespace
}  // namespace Common
