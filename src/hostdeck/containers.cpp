/*
 * Runs prlctl and vzlist with a time limit and turns their output into answers. A listing that
 * fails gives an empty optional, not an empty set, so that callers can tell "no containers" from
 * "not known". Calls share no state, except those for UUIDs, which share the last list under a
 * lock.
 */
#include "hostdeck/containers.h"

#include <boost/algorithm/string/case_conv.hpp>
#include <chrono>
#include <mutex>
#include <sstream>

#include "core/common/tracing.h"
#include "core/process/command.h"

namespace VizOdiziv::Hostdeck {
namespace {

constexpr std::chrono::seconds kLongestListing(30);
constexpr int kNotFound = 127;  // the exit code for a program, or a library of it, that isn't there

// The roots that "vzlist -o root" prints below a header.
std::set<std::string> ParseContainerRoots(const std::string& output) {
    std::set<std::string> roots;
    std::istringstream lines(output);
    // A last line without a newline sets eof and is left out, since it may be cut off:
    // "/vz/root/101\n/vz/ro" gives "/vz/root/101" alone.
    for (std::string line; std::getline(lines, line) && !lines.eof();)
        if (line.starts_with('/')) roots.insert(line);
    return roots;
}

// The containers of "prlctl list -o envid,uuid": their UUIDs by their ids.
ContainerUuids ParseContainerUuids(const std::string& output) {
    ContainerUuids uuids;
    std::istringstream lines(output);
    std::string line;
    std::getline(lines, line);  // the header
    while (std::getline(lines, line)) {
        // Without a '{' the search for '}' starts at npos and fails too, so the check of `close`
        // covers both. "101 {ab-1}" gives "AB-1" for "101"; of two lines with one id the first
        // counts.
        const size_t open = line.find('{'), close = line.find('}', open);
        std::string container;
        std::istringstream(line) >> container;
        if (close == line.npos) continue;
        uuids.emplace(container, boost::to_upper_copy(line.substr(open + 1, close - open - 1)));
    }
    return uuids;
}

}  // namespace

std::optional<bool> IsParallelsServer(Common::Event* stop) {
    std::string output;
    const int code = Common::RunLimitedCommand(output, "prlctl --version", kLongestListing, stop);
    if (code == 0 && output.find("prlctl version") != output.npos) return true;
    Common::TraceTextAtLevel1(
        u"Hostdeck: TaskManager::IsItParallelsServer: error inprlctl --version. retcode={0} "
        u"output={1}",
        code, output);
    // False needs both: the exit code and a shell that doesn't find the tool either. Any other
    // failure stays unknown.
    const bool is_missing =
        code == kNotFound && Common::RunCommandCaptureOutput(output, "type -P prlctl") == 1;
    return is_missing ? std::optional(false) : std::nullopt;
}

std::optional<std::set<std::string>> ListContainerRoots(Common::Event* stop) {
    std::string output;
    const int code =
        Common::RunLimitedCommand(output, "vzlist -o root  2>&1", kLongestListing, stop);
    if (code == 0) return ParseContainerRoots(output);
    Common::TraceTextAtLevel2(
        u"FileObserverOnPcs::Update: error in vzlist -o root. retcode={0} output={1}", code,
        output);
    return std::nullopt;
}

std::string GetContainerId(const std::string& root) { return root.substr(root.rfind('/') + 1); }

std::optional<ContainerUuids> ListContainerUuids(Common::Event* stop) {
    using Clock = std::chrono::steady_clock;
    static std::mutex mutex;
    static auto& uuids = *new std::optional<ContainerUuids>;  // threads ask until the very end
    static Clock::time_point begun;

    const auto asked = Clock::now();
    const std::lock_guard lock(mutex);
    // `asked` is taken before the lock, `start` after it. If A lists from 0 to 5 and B and C ask
    // at 1 and 2, A's list may lack what they look for: B lists again at 5, and C, let in next,
    // takes B's result, even a failed one.
    if (begun > asked) return uuids;
    const auto start = Clock::now();
    std::string output;
    const int code = Common::RunLimitedCommand(output, "prlctl list -o envid,uuid --vmtype ct",
                                               kLongestListing, stop);
    if (code != 0)
        Common::TraceTextAtLevel2(u"Hostdeck: error in prlctl list. retcode={0} output={1}", code,
                                  output);
    uuids = code == 0 ? std::optional(ParseContainerUuids(output)) : std::nullopt;
    begun = start;
    return uuids;
}

}  // namespace VizOdiziv::Hostdeck
