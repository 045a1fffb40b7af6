#include "support/disk_faults.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <iostream>
#include <map>
#include <random>
#include <span>
#include <system_error>
#include <thread>
#include <vector>

#include "core/common/error_text.h"
#include "core/common/exception.h"
#include "core/text/utf16.h"
#include "core/threads/thread_pool.h"

// The kernel hands each call that changes a file to another thread of the child, which lets it
// pass, refuses it or ends the process.
namespace {

using Calls = std::vector<int>;
const Calls kWrites = {SYS_write, SYS_pwrite64, SYS_writev, SYS_pwritev};
const Calls kFileCalls = {SYS_ftruncate, SYS_fallocate, SYS_fsync, SYS_fdatasync};
const Calls kNameCalls = {SYS_rename, SYS_renameat, SYS_renameat2,
                          SYS_unlink, SYS_unlinkat, SYS_openat,  // those that create
                          SYS_mkdir};
constexpr int kExitCode = 64;  // and the fields of FaultyRun as bits

template <class T>
T Check(T result) {
    if (result < 0) throw std::system_error(errno, std::generic_category());
    return result;
}

// Of this thread, and those that it starts.
int InterceptCalls() {
    std::vector<sock_filter> filter{
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_openat, 0, 4),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[2])),
        BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, O_CREAT, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    for (const Calls& calls : {kWrites, kFileCalls, kNameCalls})
        for (const int call : calls) {
            filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, uint32_t(call), 0, 1));
            filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF));
        }
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog program{uint16_t(filter.size()), filter.data()};
    Check(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0));
    return Check(
        syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_NEW_LISTENER, &program));
}

struct Change {
    uint64_t offset;
    std::string data;
    bool is_truncation = false;  // to the offset
};

// A file that was written to, and what of it is safe.
struct File {
    int number = -1;
    std::string flushed;
    std::vector<Change> changes;  // since then

    void Flush() {
        struct stat status;
        Check(fstat(number, &status));
        flushed.resize(status.st_size);
        flushed.resize(Check(pread(number, flushed.data(), flushed.size(), 0)));
        changes.clear();
    }

    void LoseChanges(std::mt19937& random, double probability) {
        constexpr uint64_t kPageSize = 4096;
        std::bernoulli_distribution is_lost(probability);
        for (const Change& change : changes) {
            if (change.is_truncation && !is_lost(random)) flushed.resize(change.offset);
            for (size_t i = 0, size; i < change.data.size(); i += size) {
                const uint64_t offset = change.offset + i;
                size = std::min(change.data.size() - i, kPageSize - offset % kPageSize);
                if (is_lost(random)) continue;
                flushed.resize(std::max(flushed.size(), offset + size));
                flushed.replace(offset, size, change.data, i, size);
            }
        }
        Check(ftruncate(number, 0));
        Check(pwrite(number, flushed.data(), flushed.size(), 0));
    }
};

class Disk {
public:
    Disk(DiskFault fault, size_t point) : fault_(fault), point_(point) {}

    bool WasReached() const { return calls_ > point_ / 2; }

    [[noreturn]] void Serve(int listener) {
        for (;;) {
            seccomp_notif call{};
            if (ioctl(listener, SECCOMP_IOCTL_NOTIF_RECV, &call) != 0) continue;
            seccomp_notif_resp response{call.id, 0, 0, SECCOMP_USER_NOTIF_FLAG_CONTINUE};
            const bool is_own = syscall(SYS_tgkill, getpid(), call.pid, 0) == 0;
            if (is_own) Answer(call.data, response);  // and not of a program that was started
            ioctl(listener, SECCOMP_IOCTL_NOTIF_SEND, &response);
        }
    }

private:
    void Answer(const seccomp_data& call, seccomp_notif_resp& response) {
        const int number = call.args[0];
        const bool has_name = Contains(kNameCalls, call.nr);
        struct stat status {};
        if (!has_name &&
            (number <= STDERR_FILENO || fstat(number, &status) != 0 || !S_ISREG(status.st_mode)))
            return;

        // No power is cut here, so flushes can be left out.
        const bool is_flush = call.nr == SYS_fsync || call.nr == SYS_fdatasync;
        if (is_flush) response.flags = 0;

        const size_t index = calls_++;
        Change change = has_name ? Change() : GetChange(call, status);
        if (index < point_ / 2) {
            if (fault_ == DiskFault::POWER_CUT && !has_name) Note(call, status, std::move(change));
            return;
        }
        const bool is_half = index == point_ / 2 && point_ % 2 == 1 && Contains(kWrites, call.nr) &&
                             change.data.size() > 1;
        if (is_half) {
            change.data.resize(change.data.size() / 2);
            if (fault_ == DiskFault::POWER_CUT) Note(call, status, change);
            Check(pwrite(number, change.data.data(), change.data.size(), change.offset));
        }
        if (fault_ == DiskFault::FULL) {
            if (has_name || is_flush || call.nr == SYS_ftruncate) return;
            response.flags = 0;
            if (is_half) {
                response.val = change.data.size();
                if (!HasOffset(call.nr))
                    lseek(number, change.offset + change.data.size(), SEEK_SET);
            } else {
                response.error = -ENOSPC;
            }
            return;
        }
        std::mt19937 random(point_);
        const double probability = random() % 5 / 4.0;
        for (auto& [id, file] : files_) file.LoseChanges(random, probability);
        _exit(kExitCode | 1);
    }

    static bool Contains(const Calls& calls, int call) {
        return std::ranges::find(calls, call) != calls.end();
    }
    static bool HasOffset(int call) { return call == SYS_pwrite64 || call == SYS_pwritev; }

    static Change GetChange(const seccomp_data& call, const struct stat& status) {
        const auto& args = call.args;
        if (call.nr == SYS_ftruncate) return {args[1], {}, true};
        if (call.nr == SYS_fallocate) {  // a hole, or room that holds nothing yet
            const uint64_t end = std::min<uint64_t>(status.st_size, args[2] + args[3]);
            return {args[2], std::string(end - std::min<uint64_t>(end, args[2]), '\0')};
        }
        if (!Contains(kWrites, call.nr)) return {};

        Change change{};
        if (HasOffset(call.nr))
            change.offset = args[3];
        else if (fcntl(args[0], F_GETFL) & O_APPEND)
            change.offset = status.st_size;
        else
            change.offset = lseek(args[0], 0, SEEK_CUR);
        if (call.nr == SYS_write || call.nr == SYS_pwrite64) {
            change.data.assign(reinterpret_cast<const char*>(args[1]), args[2]);
        } else {
            for (const iovec& part : std::span(reinterpret_cast<const iovec*>(args[1]), args[2]))
                change.data.append(static_cast<const char*>(part.iov_base), part.iov_len);
        }
        return change;
    }

    void Note(const seccomp_data& call, const struct stat& status, Change change) {
        const auto [entry, is_new] = files_.try_emplace({status.st_dev, status.st_ino});
        File& file = entry->second;
        if (is_new) {  // what it has is safe
            const std::string name = "/proc/self/fd/" + std::to_string(call.args[0]);
            file.number = Check(open(name.c_str(), O_RDWR | O_CLOEXEC));
        }
        if (is_new || call.nr == SYS_fsync || call.nr == SYS_fdatasync) file.Flush();
        file.changes.push_back(std::move(change));
    }

    const DiskFault fault_;
    const size_t point_;
    std::atomic<size_t> calls_ = 0;
    std::map<std::pair<dev_t, ino_t>, File> files_;  // for POWER_CUT
};

// The threads that waited in the process's pool did not come along. Jobs that nobody waits for take
// them out of it.
void LeavePoolThreads() {
    constexpr int kMostIdle = 16;
    for (int i = 0; i != kMostIdle; ++i) Common::CreateThread([] {});
}

[[noreturn]] void RunChild(DiskFault fault, size_t point, const std::function<void()>& work) {
    Disk disk(fault, point);
    std::promise<int> listener;
    std::thread([&] {
        bool is_successful = true;
        try {
            listener.set_value(InterceptCalls());
            LeavePoolThreads();
            work();
            is_successful = !testing::Test::HasFailure();
        } catch (...) {
            is_successful = false;
            if (!disk.WasReached())
                std::cerr << Common::Utf8FromUtf16(
                                 Common::ErrorToText(Common::ConvertAnyExceptionToError()))
                          << std::endl;
        }
        _exit(kExitCode | disk.WasReached() | is_successful << 1);
    }).detach();
    disk.Serve(listener.get_future().get());
}

}  // namespace

FaultyRun RunWithFault(DiskFault fault, size_t point, const std::function<void()>& work) {
    const pid_t child = Check(fork());
    if (child == 0) RunChild(fault, point, work);
    int status = 0;
    Check(waitpid(child, &status, 0));
    const int code = WIFEXITED(status) ? WEXITSTATUS(status) : 0;
    if ((code & ~3) != kExitCode) throw std::runtime_error("The child crashed.");
    return {bool(code & 1), bool(code & 2)};
}
