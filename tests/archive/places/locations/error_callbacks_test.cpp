#include "archive/places/locations/error_callbacks.h"

#include <gtest/gtest.h>

#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;

TEST(ArchiveCallbacks, EndTheWorkWhenTheDiskIsFull) {
    struct Patient final : Backup::Impl::ArchiveCallback {
        void OnEvent() override {
            Answer = GoOn;
            OpaqueTexts[4] += u" and back";
        }
    };
    const auto callback = CreateBreakOnDiskFull(std::make_shared<Patient>());
    EXPECT_EQ(CreateBreakOnDiskFull(callback), callback) << "each opening asks for one";
    const auto ask = [&](int32_t kind, const Error& error) {
        callback->Kind = kind;
        callback->Error = error;
        callback->Answer = callback->GoOn;
        callback->OnEvent();
        return callback->Answer;
    };
    const Error full = Error(Messages::CannotReadFile).AddReason(Error(Messages::DiskFull));
    EXPECT_EQ(ask(1, full), callback->Stop);
    callback->OpaqueTexts[4] = u"there";
    EXPECT_EQ(ask(2, full), callback->GoOn);
    EXPECT_EQ(callback->OpaqueTexts[4], u"there and back") << "the whole event";
    EXPECT_EQ(ask(1, Error(Messages::CannotReadFile)), callback->GoOn);

    const auto alone = CreateArchiveCallback(nullptr);
    alone->OnEvent();
    EXPECT_EQ(alone->Answer, alone->GoOn);
    alone->Error = full;
    alone->OnEvent();
    EXPECT_EQ(alone->Answer, alone->Stop);
}

}  // namespace
}  // namespace VizOdiziv
