#include "por/write_binary_image.h"

#include <gtest/gtest.h>

#include "core/common/error_image.h"
#include "make_unit.h"

namespace Por {
namespace {

using namespace std::string_literals;

std::string ImageOf(const View::Unit& unit) {
    Blob image = {'>'};  // stays in front
    Util::WriteBinaryImage(unit, image);
    return {image.begin(), image.end()};
}

TEST(BinaryImage, HoldsValuesElementsPropertiesAndTraits) {
    Common::Guid guid;
    guid.FromString("04030201-0605-0807-090A-0B0C0D0E0F10");
    const Common::Error error(5);
    const std::string form = Common::ToBinary(error);
    const struct {
        UnitPtr unit;
        std::string image;
    } cases[] = {
        {Make(), "U\0E"s},
        {Make(true), "U\1\1E"s},
        {Make(uint8_t{200}), "U\2\310E"s},
        {Make(int8_t{-2}), "U\3\376E"s},
        {Make(uint16_t{0x102}), "U\4\2\1E"s},
        {Make(int16_t{-2}), "U\5\376\377E"s},
        {Make(5u), "U\6\5\0\0\0E"s},
        {Make(-2), "U\7\376\377\377\377E"s},
        {Make(uint64_t{5}), "U\10\5\0\0\0\0\0\0\0E"s},
        {Make(int64_t{-2}), "U\11\376\377\377\377\377\377\377\377E"s},
        {Make(1.5), "U\12\0\0\0\0\0\0\370\77E"s},
        {Make(Blob{}), "U\13\0\0\0\0E"s},
        {Make(Blob{7, 8}), "U\13\2\0\0\0\7\10E"s},
        {Make(guid), "U\14\1\2\3\4\5\6\7\10\11\12\13\14\15\16\17\20E"s},
        {Make(u""s), "U\15\0\0\0\0E"s},
        {Make(error), "U\16"s + static_cast<char>(form.size()) + "\0\0\0"s + form + "E"},
        {Array(), "UAE"s},
        {Array(Make(uint8_t{1}), With(Make(uint8_t{2}), "t", Make())),
         "UAU\2\1EU\2\2T\15\2\0\0\0t\0U\0EEE"s},
        {With(Composite("b", Make(), "a", Make(true)), "Is", Make(u"X"s)),
         "UCP\15\2\0\0\0a\0U\1\1EP\15\2\0\0\0b\0U\0ET\15\4\0\0\0I\0s\0U\15\2\0\0\0X\0EE"s},
    };
    for (const auto& c : cases) EXPECT_EQ(ImageOf(*c.unit), ">" + c.image);
}

}  // namespace
}  // namespace Por
