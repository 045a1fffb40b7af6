#include "por/access/unit_value.h"

#include <gtest/gtest.h>

#include "por/make_unit.h"
#include "por/units_text.h"

namespace Por::Util {
namespace {

TEST(UnitValue, IsReadAndSetOnlyAsItsOwnKind) {
    const UnitPtr number = Make(uint32_t{7});
    EXPECT_EQ(GetValue<uint32_t>(*number), 7u);
    try {
        GetValue<uint64_t>(*number);
        ADD_FAILURE();
    } catch (const Common::Error& error) {
        EXPECT_EQ(error.GetCode(), 0xfa000au);
        EXPECT_EQ(error.GetMessage(),
                  u"POR: There is a mismatch in object internal structure. Expected object type is "
                  u"'qword', actual object type is 'dword'.");
    }
    SetValue<uint32_t>(*number, 8);
    EXPECT_EQ(CodeOf([&] { SetValue<int32_t>(*number, 9); }), 0xfa000au);
    EXPECT_EQ(GetValueOr<uint32_t>(*number, 1), 8u);
    EXPECT_EQ(GetValueOr<uint64_t>(*number, 1), 1u);
}

TEST(UnitValue, OfAStringIsNotCopied) {
    const UnitPtr string = Make(Common::String(u"old"));
    const Common::String& value = GetValue<Common::String>(*string);
    SetValue<Common::String>(*string, u"new");
    EXPECT_EQ(value, u"new");
    const Common::String fail_safe;
    EXPECT_EQ(&GetValueOr<Common::String>(*Make(), fail_safe), &fail_safe);
}

TEST(UnitValue, OfAFieldIsReportedWhenOfAnotherKind) {
    class Reports : public ErrorHandler {
    public:
        void PropertyNotFound(const Title&) override {}
        void PropertyTypeMismatch(const Title& name, ValueType expected,
                                  ValueType actual) override {
            text += ToString(name) + Common::ToString(expected) + "," + Common::ToString(actual);
        }
        void PropertyProcessingError(const Title&, const Common::Error&) override {}

        std::string text;
    } reports;
    EXPECT_EQ(GetValueOr<uint32_t>(*Make(uint32_t{5}), 3, "Size", reports), 5u);
    EXPECT_EQ(reports.text, "");
    EXPECT_EQ(GetValueOr<uint32_t>(*Make(), 3, "Size", reports), 3u);
    EXPECT_EQ(reports.text, "Size6,0");
}

}  // namespace
}  // namespace Por::Util
