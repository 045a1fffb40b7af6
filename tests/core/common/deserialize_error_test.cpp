#include "core/common/deserialize_error.h"

#include <gtest/gtest.h>

#include "core/common/error_image.h"
#include "core/file/messages.h"

namespace Common {
namespace {

TEST(DeserializeError, NeverTakesAnUnreadableImageForSuccess) {
    const Error error = Error(Messages::CannotOpenFile).AddReason(Error(Messages::FileNotFound));
    const std::string image = ToBinary(error);
    const struct {
        std::string image;
        uint32_t code;
    } cases[] = {
        {ToBinary({}), 0},
        {image, 0x40007},
        {"", 0x15D0014},
        {"\2", 0x15D0014},
        {"\2" + image.substr(1), 0x15D0014},
        {image.substr(0, 5), 0x15D0014},
    };
    for (const auto& [bytes, code] : cases)
        EXPECT_EQ(DeserializeError(bytes.data(), bytes.size()).GetCode(), code)
            << testing::PrintToString(bytes);
    EXPECT_EQ(DeserializeError(image.data(), image.size()).GetReason().GetCode(), 0x40011u);
    EXPECT_EQ(DeserializeError(nullptr, 0).GetCode(), 0x15D0014u);
}

}  // namespace
}  // namespace Common
