// Requests of a panel to the running agent, from moving in the file to the whole answer, against a
// thread that does nothing but move the same file from the one folder to the other.

#include <poll.h>
#include <sys/inotify.h>

#include "core/file/posix_descriptor.h"
#include "side_by_side.h"
#include "support/provider.h"

namespace {

namespace fs = std::filesystem;

// Tells of the files that are moved into a folder.
class Watch {
public:
    explicit Watch(const fs::path& folder) {
        inotify_add_watch(events_.Get(), folder.c_str(), IN_MOVED_TO);
    }

    // Waits for files, and calls with the name of each. False when none came for a while.
    template <class Call>
    bool Read(Call call) {
        pollfd source = {events_.Get(), POLLIN, 0};
        if (poll(&source, 1, 1000) <= 0) return false;
        alignas(inotify_event) char buffer[32768];
        const ssize_t size = read(events_.Get(), buffer, sizeof buffer);
        for (ssize_t position = 0; position < size;) {
            const auto& event = reinterpret_cast<const inotify_event&>(buffer[position]);
            call(event.name);
            position += sizeof event + event.len;
        }
        return true;
    }

private:
    const Common::Descriptor events_{inotify_init1(IN_CLOEXEC)};
};

// A panel with its folders "in" and "out".
class Panel {
public:
    explicit Panel(const fs::path& exchange) : exchange_(exchange), answers_(exchange / "out") {}

    // The mean time to an answer, with a rest before each request.
    Bench::Seconds TimeToAnswer() {
        constexpr int kTimes = 50;
        Bench::Seconds sum{};
        for (int i = 0; i < kTimes; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            const std::string name = "one" + std::to_string(++requests_);
            Write(name);
            sum += Bench::Time([&] {
                Send(name);
                ReadAnswers(1);
            });
        }
        return sum / kTimes;
    }

    // The time of many requests, which 50 writers send as fast as they can.
    Bench::Seconds TimeOfMany(int count) {
        constexpr int kWriters = 50;
        return Bench::Time([&] {
            std::vector<std::thread> writers;
            for (int writer = 0; writer < kWriters; ++writer)
                writers.emplace_back([=, this] {
                    for (int i = writer; i < count; i += kWriters) {
                        Write(std::to_string(i));
                        Send(std::to_string(i));
                    }
                });
            ReadAnswers(count);
            for (std::thread& writer : writers) writer.join();
        });
    }

private:
    void Write(const std::string& name) {
        std::ofstream(exchange_ / name) << R"({"id":1,"method":"getInstanceInfo","params":{}})";
    }
    void Send(const std::string& name) { fs::rename(exchange_ / name, exchange_ / "in" / name); }

    void ReadAnswers(int count) {
        while (count > 0) {
            const bool has_come = answers_.Read([&](const char* name) {
                Bench::Use(ReadAnswer(exchange_ / "out" / name));
                --count;
            });
            if (!has_come) throw std::runtime_error("A request has no answer");
        }
    }

    const fs::path exchange_;
    int requests_ = 0;
    Watch answers_;
};

}  // namespace

int main() {
    Provider provider;
    provider.Ask("getInstanceInfo");  // the agent serves
    Panel ours(provider.GetExchangeFolder());

    const TemporaryFolder folder;
    for (const char* name : {"in", "out"}) fs::create_directory(folder.Path() / name);
    Panel theirs(folder.Path());
    Watch requests(folder.Path() / "in");
    std::jthread mover([&](std::stop_token stop) {
        while (!stop.stop_requested())
            requests.Read([&](const std::string& name) {
                fs::rename(folder.Path() / "in" / name, folder.Path() / "out" / name);
            });
    });

    Bench::PrintHead("getInstanceInfo", "moved back");
    Bench::Compare(
        "one request", [&] { return ours.TimeToAnswer(); }, [&] { return theirs.TimeToAnswer(); });
    Bench::Compare(
        "10,000 requests of 50 writers", [&] { return ours.TimeOfMany(10'000); },
        [&] { return theirs.TimeOfMany(10'000); }, 5);
}
