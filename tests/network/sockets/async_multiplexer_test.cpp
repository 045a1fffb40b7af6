#include "network/sockets/async_multiplexer.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <stdexcept>

#include "core/threads/event.h"

namespace Network {
namespace {

struct Pipe {
    Pipe() {
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        Reader = Common::Descriptor(ends[0]);
        Writer = Common::Descriptor(ends[1]);
    }
    void Write() const { EXPECT_EQ(write(Writer.Get(), "x", 1), 1); }
    void Read() const {
        char byte;
        EXPECT_EQ(read(Reader.Get(), &byte, 1), 1);
    }

    Common::Descriptor Reader, Writer;
};

TEST(AsyncMultiplexer, ServesEachSocketThatIsReady) {
    const Pipe first, second;
    Common::Event served_first(false, false), served_second(false, false);
    AsyncMultiplexer multiplexer;
    multiplexer.AddSocket(first.Reader.Get(), [&] {
        first.Read();
        served_first.Set();
        throw std::runtime_error("of this handler alone");
    });
    first.Write();
    EXPECT_TRUE(served_first.Wait(10'000));
    multiplexer.AddSocket(second.Reader.Get(), [&] {
        second.Read();
        served_second.Set();
    });
    first.Write();
    second.Write();
    EXPECT_TRUE(served_first.Wait(10'000));
    EXPECT_TRUE(served_second.Wait(10'000));
}

TEST(AsyncMultiplexer, EndsAfterTheHandlerAtWork) {
    const Pipe pipe;
    Common::Event begun(false, false), goes_on(false, false);
    std::atomic<int> calls = 0;
    auto multiplexer = std::make_unique<AsyncMultiplexer>();
    multiplexer->AddSocket(pipe.Reader.Get(), [&] {  // reads nothing, so it would be called again
        begun.Set();
        goes_on.Wait();
        ++calls;
    });
    pipe.Write();
    begun.Wait();
    auto ended = std::async([&] {
        multiplexer = nullptr;
        return calls.load();
    });
    EXPECT_EQ(ended.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    goes_on.Set();
    EXPECT_EQ(ended.get(), 1);
}

}  // namespace
}  // namespace Network
