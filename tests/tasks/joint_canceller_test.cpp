#include "tasks/joint_canceller.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

struct Callback : CancelCallback {
    void OnCancel() override { ++calls; }
    int calls = 0;
};

struct JointCancellers : testing::Test {
    std::shared_ptr<Canceller> outer = CreateStandardCanceller();
    std::shared_ptr<Canceller> own = CreateStandardCanceller();
    std::shared_ptr<Callback> callback = std::make_shared<Callback>();
};

TEST_F(JointCancellers, FollowTheOuterOne) {
    const auto joint = CreateJointCanceller(outer, own);
    const auto registration = joint->RegisterCancelCallback(callback);
    joint->ThrowIfCanceled();
    EXPECT_FALSE(joint->IsCanceled());

    outer->Cancel();
    EXPECT_TRUE(own->IsCanceled());
    EXPECT_EQ(callback->calls, 1);
    outer.reset();
    EXPECT_TRUE(joint->IsCanceled());
    const auto error = ThrownError([&] { joint->ThrowIfCanceled(); });
    EXPECT_EQ(error.GetCode(), 0x4000Fu);
    EXPECT_STREQ(error.GetLocation().file, "tests/tasks/joint_canceller_test.cpp");
}

TEST_F(JointCancellers, LeaveTheOuterOneAlone) {
    const auto joint = CreateJointCanceller(outer, own);
    joint->Cancel();
    EXPECT_TRUE(joint->IsCanceled());
    EXPECT_FALSE(outer->IsCanceled());
}

TEST_F(JointCancellers, AreCancelledFromTheStartWhereTheOuterOneIs) {
    outer->Cancel();
    const auto joint = CreateJointCanceller(outer, own);
    EXPECT_TRUE(own->IsCanceled());
}

TEST_F(JointCancellers, OutliveTheOuterOneAndLeaveIt) {
    CreateJointCanceller(outer, own).reset();
    outer->Cancel();
    EXPECT_FALSE(own->IsCanceled());

    outer.reset();
    const auto joint = CreateJointCanceller(outer, own);
    EXPECT_FALSE(joint->IsCanceled());
    own->Cancel();
    EXPECT_TRUE(joint->IsCanceled());
}

}  // namespace
}  // namespace VizOdiziv
