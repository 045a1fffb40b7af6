#include "core/common/explain.h"

#include <gtest/gtest.h>

#include "core/common/messages.h"
#include "support/thrown_error.h"

using namespace Common;

TEST(Explain, MakesAnErrorTheReasonAndLetsAllElsePass) {
    EXPECT_EQ(Explain(Messages::ExpressionTestFailed, [] { return 7; }), 7);

    const Error error = ThrownError([] {
        Explain(Messages::ComponentNotFound, [] { throw Error(ErrorCode(5)); }, 185);
    });
    EXPECT_EQ(error.GetCode(), 0x15D001Cu);
    EXPECT_EQ(error.GetMessage(), u"Cannot find a component with ID '185'.");
    EXPECT_EQ(error.GetReason().GetCode(), 5u);
    EXPECT_STREQ(error.GetLocation().file, "tests/core/common/explain_test.cpp");

    EXPECT_THROW(Explain(Messages::ExpressionTestFailed, [] { throw 5; }), int);
}
