#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "core/file/posix_dir.h"

namespace Common {

// A folder for one test, seen through its directory object and through the shell.
class PosixFolder : public testing::Test {
protected:
    PosixFolder() {
        char path[] = "/tmp/posix_folder.XXXXXX";
        path_ = mkdtemp(path);
        dir_ = OpenCurrentDirectory()->OpenDir(Utf16FromUtf8(path_));
    }
    ~PosixFolder() override { std::filesystem::remove_all(path_); }

    // What the command prints when it runs in the folder.
    std::string Shell(const std::string& command) const {
        FILE* output = popen(("cd " + path_ + " && exec 2>&1; " + command).c_str(), "r");
        std::string text;
        for (int c; (c = fgetc(output)) != EOF;) text += static_cast<char>(c);
        pclose(output);
        return text;
    }

    std::string path_;
    std::unique_ptr<rio_dir> dir_;
};

// Leaves this process few descriptors.
class FewDescriptors {
public:
    explicit FewDescriptors(rlim_t count) {
        getrlimit(RLIMIT_NOFILE, &saved_);
        const rlimit few = {count, saved_.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
    }
    ~FewDescriptors() { setrlimit(RLIMIT_NOFILE, &saved_); }

private:
    rlimit saved_;
};

// How many descriptors of this process lead to a path or below it.
inline int CountDescriptors(const std::string& path) {
    int count = 0;
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code error;
        count += std::filesystem::read_symlink(descriptor, error).native().starts_with(path);
    }
    return count;
}

// Lets the listings of a directory fail that this process has begun.
inline void BreakListings(const std::string& path) {
    const int no_directory = open("/dev/null", O_RDONLY);
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code error;
        if (std::filesystem::read_symlink(descriptor, error) == path)
            dup2(no_directory, std::stoi(descriptor.path().filename()));
    }
    close(no_directory);
}

// Another process that holds a lock on one byte of a file.
class ForeignLock {
public:
    explicit ForeignLock(const std::string& path, off_t byte_locked = 0) {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        process_ = fork();
        if (process_ == 0) {
            struct flock range = {};
            range.l_type = F_WRLCK;
            range.l_start = byte_locked;
            range.l_len = 1;
            if (fcntl(open(path.c_str(), O_RDWR), F_SETLK, &range) == 0)
                (void)!write(ready[1], "", 1);
            pause();
        }
        close(ready[1]);
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        close(ready[0]);
    }
    ~ForeignLock() {
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
    }

private:
    pid_t process_;
};

}  // namespace Common
