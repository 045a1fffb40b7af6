#include "por/compare_errors.h"

#include <gtest/gtest.h>

#include "core/common/error_image.h"

namespace Por {
namespace {

using Common::Error;
using Util::CompareErrors;

Error Because(Error error, const Error& reason) { return error.AddReason(reason); }

TEST(CompareErrors, SortsByCodesThenByParametersFromTheInside) {
    const Error ascending[] = {
        Error(),
        Error(5),
        Error(5).With("code", ~uint64_t{0} >> 1),  // the larger number first
        Error(5).With("code", 1),
        Error(5).With("code", ~uint64_t{0}),  // -1
        Error(5).With("code", std::string("ab")),
        Error(5).With("code", std::string("abc")),
        Error(5).With("code", std::string("abd")),
        Error(5).With("code", std::u16string(u"abc")),     // the longer text first
        Error(5).With("code", std::u16string(u"\x0100")),  // the low byte decides
        Error(5).With("code", std::u16string(u"\x0001")),
        Error(5).With("code", std::u16string(u"\x0001")).With("more", 1),
        Error(5).With("path", 9),
        Because(Error(5).With("code", 1), Error(3)),
        Because(Error(5), Error(3).With("code", 2)),
        Because(Error(5), Error(3).With("code", 1)),
        Because(Error(5), Error(4)),
        Error(7),
        Error(0x80000000),
    };
    for (const Error& a : ascending)
        for (const Error& b : ascending)
            EXPECT_EQ(CompareErrors(a, b), &a <=> &b) << &a - ascending << ' ' << &b - ascending;
}

TEST(CompareErrors, IgnoresTextsPlacesAndTheModule) {
    const std::string image = Common::ToBinary(Error(5, "One text").With("code", 1));
    std::string foreign = image;
    foreign.replace(foreign.find("hostdeck"), 8, "HOSTDECK");
    ASSERT_NE(foreign, image);
    EXPECT_TRUE(CompareErrors(Common::FromBinary(foreign), Error(5, u"Another").With("code", 1)) ==
                0);
}

TEST(CompareErrors, StandsChainsOfAnyLength) {
    std::string image = "\1";
    for (int i = 0; i < 300000; ++i) image += std::string("\5\0\0\0\0\0\0\0\0\0\0\0\0\0", 14);
    EXPECT_TRUE(CompareErrors(Common::FromBinary(image), Common::FromBinary(image)) == 0);
}

}  // namespace
}  // namespace Por
