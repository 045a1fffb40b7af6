#include "archive/places/meta/archive_data.h"

#include <gtest/gtest.h>

#include "support/memory_streams.h"

namespace VizOdiziv {
namespace {

using Common::String;

// Gives its streams other names.
class NumberingStreams final : public BackupStreamAccessor {
public:
    std::unique_ptr<BackupStream> OpenStream(const String& name, uint32_t mode) override {
        return streams->OpenStream(name, mode);
    }
    std::shared_ptr<Common::rio_file> CreateStream(const String& name, uint32_t mode,
                                                   String& real_name) override {
        return streams->CreateStream(u"1." + name, mode, real_name);
    }
    bool DoesStreamExist(const String& name) override { return streams->DoesStreamExist(name); }
    void DeleteStream(const String&) override {}
    void RenameStream(const String&, const String&) override {}
    std::shared_ptr<DataEnumerator<std::shared_ptr<BackupStream>>> EnumStreams() override {
        return nullptr;
    }
    String GetUri() override { return {}; }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override { return nullptr; }

    // Open to the test because DeleteStream of the wrapper does nothing; a stream is deleted here
    // directly.
    const std::shared_ptr<MemoryStreams> streams = std::make_shared<MemoryStreams>();
};

TEST(NewArchiveData, IsCreatedAgainUnderTheNameThatWasAskedFor) {
    const auto location = std::make_shared<NumberingStreams>();
    const auto data = CreateNewArchiveDataOverStreamAccessor(location, u"site", false);
    for (int i = 0; i < 2; ++i) {
        data->OpenForWrite();
        EXPECT_EQ(data->GetName(), u"1.site");
        EXPECT_EQ(data->GetSize(), 0u);
        // Makes the next pass create the stream anew. If the data then asked for the name it had
        // been given, the result would be 1.1.site.
        location->streams->DeleteStream(u"1.site");
    }
}

}  // namespace
}  // namespace VizOdiziv
