/*
 * Runs two backup programs through the same steps and prints what each step costs. A Program is
 * three functions, and Measure calls each of them in a forked child, so a step can hand results on
 * only through folders, never through memory. Shell builds such functions from commands, which
 * take the place of the child. CompareWithOthers sets up the environment and the tree, then
 * Compare does three rounds in which both sides back up the same state of the tree, and keeps the
 * lowest costs.
 */
#pragma once

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <functional>
#include <iostream>

#include "core/common/error.h"
#include "side_by_side.h"
#include "support/temp_directory.h"

// Measures programs that back up folders: a first backup of 2 GB in 20,000 files, a second one
// after one file in a hundred has changed, and all of it back. The rivals are restic for encrypted
// archives, and tar with lz4 for plain ones.
namespace Bench {

using std::filesystem::path;

// ---- Runs, each in a process of its own

constexpr const char* kMeasures[] = {"s", "s of CPU", "MB of memory", "MB more on the disk"};
using Costs = std::array<double, std::size(kMeasures)>;

// `_exit` runs no destructors and flushes no stdio buffers. The child has copies of both from its
// parent, so a plain exit could print pending table rows twice.
[[noreturn]] inline void Fail(const std::string& reason) {
    std::cerr << reason << "\n";
    _exit(1);
}

// Adds up the lengths of files, not the blocks they take on the disk.
inline double GetMegabytes(const path& folder) {
    double size = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) size += entry.file_size();
    return size / 1e6;
}

// `archive` is the folder whose growth counts.
inline Costs Measure(const path& archive, const std::function<void()>& work) {
    const double size_before = GetMegabytes(archive);
    sync();  // what others have left to write
    rusage usage{};
    int status = 0;
    const Seconds time = Time([&] {
        const pid_t child = fork();
        if (child == 0) {
            try {
                work();
                _exit(0);
            } catch (const Common::Error& thrown) {
                // Puts the message of the error and those of the reasons below it on one line, the
                // outermost first.
                std::string reasons;
                for (Common::Error error = thrown; error; error = error.GetReason())
                    reasons += Common::Utf8FromUtf16(error.GetMessage()) + ' ';
                Fail(reasons);
            } catch (const std::exception& error) {
                Fail(error.what());
            }
        }
        // The usage covers the child and the descendants it has waited for. CPU time is their sum,
        // but memory is the peak of the largest single process, so a pipe of two programs counts
        // only the bigger one.
        wait4(child, &status, 0, &usage);
    });
    // Not zero after a failing exit code and after a signal alike.
    if (status != 0) throw std::runtime_error("A measured process has failed");
    const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
    // In the order of kMeasures. Linux gives ru_maxrss in KiB: 100,000 becomes 102.4 MB.
    return {time.count(), seconds(usage.ru_utime) + seconds(usage.ru_stime),
            usage.ru_maxrss * 1024 / 1e6, GetMegabytes(archive) - size_before};
}

// Becomes this shell command, whose $1 and $2 are the paths.
inline void Execute(const char* command, const path& first, const path& second = {}) {
    // The word after the command becomes $0, which makes the paths $1 and $2. execl returns only
    // if it fails, so Fail is not reached otherwise.
    execl("/bin/sh", "sh", "-c", command, "sh", first.c_str(), second.c_str(), nullptr);
    Fail("There is no shell");
}

// ---- Programs

struct Program {
    std::function<void(const path& archive)> create;
    std::function<void(const path& tree, const path& archive)> back_up;
    std::function<void(const path& archive, const path& target)> restore;  // into an empty folder
};

// Only the pointers are captured, so the commands must outlive the program, as literals do. $1 is
// the tree in a backup but the archive when creating or restoring.
inline Program Shell(const char* create, const char* back_up, const char* restore) {
    return {[=](const path& archive) { Execute(create, archive); },
            [=](const path& tree, const path& archive) { Execute(back_up, tree, archive); },
            [=](const path& archive, const path& target) { Execute(restore, archive, target); }};
}

// Prints the best of several runs.
inline void Compare(const char* rival, const path& tree, const Program& ours,
                    const Program& theirs) {
    constexpr const char* kSteps[] = {"first backup", "second backup", "back"};
    std::array<std::array<Costs, 2>, std::size(kSteps)> best;
    for (auto& step : best)
        for (Costs& costs : step) costs.fill(1e9);
    // Takes the minimum of each measure by itself, so the time and the memory in a table may come
    // from different runs.
    const auto keep_best = [&](size_t step, size_t side, const Costs& costs) {
        for (size_t i = 0; i != costs.size(); ++i)
            best[step][side][i] = std::min(best[step][side][i], costs[i]);
    };

    const Program programs[] = {ours, theirs};
    for (int run = 0; run < 3; ++run) {
        // Archives start empty in every run, while the tree keeps the changes of earlier runs.
        // `nothing` stays empty and stands in where growth does not count.
        const TemporaryFolder archives[2], nothing;
        for (size_t side : {0, 1}) {
            const path& archive = archives[side].Path();
            Measure(archive, [&] { programs[side].create(archive); });
            keep_best(0, side, Measure(archive, [&] { programs[side].back_up(tree, archive); }));
        }
        // Must come after both first backups and before either second one, or the two sides would
        // save different trees.
        Measure(nothing.Path(), [&] { Execute(MAKE_TREE " --change \"$1\"", tree); });
        for (size_t side : {0, 1}) {
            const path& archive = archives[side].Path();
            keep_best(1, side, Measure(archive, [&] { programs[side].back_up(tree, archive); }));
            const TemporaryFolder target;
            keep_best(2, side, Measure(nothing.Path(), [&] {
                          programs[side].restore(archive, target.Path());
                      }));
        }
    }

    std::printf("\n| %-34s | %9s | %9s | ratio |\n|---|---|---|---|\n", "2 GB in 20,000 files",
                "ours", rival);
    for (size_t step = 0; step != best.size(); ++step)
        for (size_t i = 0; i != std::size(kMeasures); ++i) {
            const auto [our_best, their_best] = std::pair(best[step][0][i], best[step][1][i]);
            // Drops rows where the rival's best is zero, such as disk growth while restoring,
            // which is measured on `nothing`. A ratio above 1 is in our favour: 5 s against 10 s
            // gives 2.00.
            if (their_best > 0)
                std::printf("| %-34s | %9.2f | %9.2f | %5.2f |\n",
                            (kSteps[step] + std::string(", ") + kMeasures[i]).c_str(), our_best,
                            their_best, their_best / our_best);
        }
}

inline void CompareWithOthers(const std::function<Program(const std::string& password)>& ours) {
    constexpr char kPassword[] = "password";
    const TemporaryFolder tree, cache;
    // Set before any fork, so that the children inherit both variables. The cache of restic thus
    // lands in a temporary folder and not in the user's own.
    setenv("RESTIC_PASSWORD", kPassword, true);
    setenv("XDG_CACHE_HOME", cache.Path().c_str(), true);
    Measure(cache.Path(), [&] { Execute(MAKE_TREE " \"$1\"", tree.Path()); });

    if (std::system("command -v restic > /dev/null") == 0)
        Compare("restic", tree.Path(), ours(kPassword),
                Shell("restic -q init -r \"$1\"", "cd \"$1\" && restic -q -r \"$2\" backup .",
                      "restic -q -r \"$1\" restore latest --target \"$2\""));
    else
        std::puts("restic is not installed: nothing to compare encrypted archives with");
    // $$ is the process number of the shell, which gives each backup a file of its own. Restoring
    // lists the files by time and unpacks the newest.
    Compare("tar, lz4", tree.Path(), ours(""),
            Shell("", "tar -cf - -C \"$1\" . | lz4 -q > \"$2/$$.tar.lz4\"",
                  "lz4 -qdc \"$(ls -t \"$1\"/* | head -1)\" | tar -xf - -C \"$2\""));
}

}  // namespace Bench
