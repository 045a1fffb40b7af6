#include <gmock/gmock.h>

#include "core/file/checked_operations.h"
#include "support/memory_streams.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using testing::ElementsAre;

void Append(BackupStreamAccessor& streams, const String& name, const std::string& bytes) {
    const auto file = streams.OpenStream(name, 0)->OpenForWrite();
    Common::CheckedWrite(*file, bytes.data(), bytes.size());
}

void Flush(BackupStreamAccessor& streams, const String& name) {
    Common::CheckedFlush(*streams.OpenStream(name, 0)->OpenForWrite());
}

TEST(MemoryStreams, ForgetWhatWasNotFlushed) {
    const auto streams = std::make_shared<MemoryStreams>();
    streams->Store(u"old", "one");
    streams->Store(u"other", "");
    String name;
    const auto created = streams->CreateStream(u"new", 0, name);
    Append(*streams, u"old", "two");
    Flush(*streams, u"old");
    Append(*streams, u"old", "three");
    streams->CutPower();
    EXPECT_EQ(streams->Load(u"old"), "onetwo");
    EXPECT_THAT(streams->GetNames(), ElementsAre(u"old", u"other"));

    Common::CheckedFlush(*streams->CreateStream(u"new", 0, name));
    streams->DeleteStream(u"other");
    streams->CutPower();
    EXPECT_THAT(streams->GetNames(), ElementsAre(u"new", u"old", u"other"));
}

TEST(MemoryStreams, LoseForGoodWhatAFailedFlushLeftOut) {
    const auto streams = std::make_shared<MemoryStreams>();
    streams->Store(u"a", "12");
    Append(*streams, u"a", "34");
    streams->OnCall = [](const std::string& call) {
        if (call == "Flush a") throw Error(Messages::CannotWriteFile);
    };
    EXPECT_TRUE(ThrownError([&] { Flush(*streams, u"a"); }));
    streams->OnCall = nullptr;
    Append(*streams, u"a", "5");
    Flush(*streams, u"a");
    EXPECT_EQ(streams->Load(u"a"), "12345");
    streams->CutPower();
    EXPECT_EQ(streams->Load(u"a"), std::string("12\0\0005", 5));
}

TEST(MemoryStreams, StopAtAnyByte) {
    const auto streams = std::make_shared<MemoryStreams>();
    streams->Store(u"a", "");
    streams->KillAfter(2);
    EXPECT_TRUE(ThrownError([&] { Append(*streams, u"a", "123"); }));
    EXPECT_TRUE(ThrownError([&] { streams->DeleteStream(u"a"); }));
    EXPECT_TRUE(streams->Restart());
    EXPECT_EQ(streams->Load(u"a"), "12");

    streams->FillAfter(1);
    EXPECT_TRUE(ThrownError([&] { Append(*streams, u"a", "34"); }));
    EXPECT_EQ(streams->Load(u"a"), "123");
    streams->DeleteStream(u"a");
    EXPECT_TRUE(streams->Restart());
}

}  // namespace
}  // namespace VizOdiziv
