#include "archive/places/thread_safe_streams.h"

#include <gtest/gtest.h>

#include "support/blocked_call.h"
#include "support/memory_streams.h"

namespace VizOdiziv {
namespace {

TEST(ThreadSafeBackupStreamAccessor, LetsNobodyCallAStreamBesideIt) {
    const auto streams = std::make_shared<MemoryStreams>();
    streams->Store(u"a", "123");
    std::shared_ptr<BackupStreamAccessor> accessor = CreateThreadSafeBackupStreamAccessor(streams);
    const auto stream = accessor->OpenStream(u"a", 0);

    std::promise<void> release;
    const std::shared_future<void> released = release.get_future().share();
    streams->OnCall = [&](const std::string&) { released.wait(); };
    auto exists = BlockedCall([&] { return accessor->DoesStreamExist(u"a"); });
    auto size = BlockedCall([&] { return stream->GetSize(); });
    EXPECT_TRUE(IsBlocked(size));
    release.set_value();
    EXPECT_TRUE(exists.get());
    EXPECT_EQ(size.get(), 3u);

    accessor.reset();
    EXPECT_EQ(stream->GetName(), u"a");
}

}  // namespace
}  // namespace VizOdiziv
