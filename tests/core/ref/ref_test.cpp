/*
 * Counts destructor calls to check that a reference-counted object lives exactly as long as its
 * last Ref, and that an empty Ref throws when it is used.
 */
#include "core/ref/ref.h"

#include <gmock/gmock.h>

namespace Common {
namespace {

struct Counted : RefObject {
    explicit Counted(int& destroyed_count) : destroyed(destroyed_count) {}
    ~Counted() override { ++destroyed; }

    int& destroyed;
};

TEST(Ref, DestroysTheObjectOnceWithItsLastReference) {
    int first = 0, second = 0;
    Ref<Counted> reference(new Counted(first));
    {
        Ref<Counted> copy = reference;
        const Ref<Counted> moved = std::move(copy);
        EXPECT_FALSE(copy);
        EXPECT_EQ(&*moved, &*reference);
    }
    const Ref<Counted>& same = reference;
    // Assigning a reference to itself must not drop the only count before it is taken again.
    reference = same;
    EXPECT_EQ(first, 0);

    reference = Ref<Counted>(new Counted(second));
    EXPECT_EQ(first, 1);
    // The second object goes now, while the count of the first stays at 1.
    reference = {};
    EXPECT_EQ(first, 1);
    EXPECT_EQ(second, 1);
}

TEST(Ref, RefusesTheUseOfAnEmptyReference) {
    const Ref<Counted> empty;
    const Ref<Counted> copy = empty;
    EXPECT_FALSE(copy);
    EXPECT_THAT([&] { return copy->destroyed; },
                testing::ThrowsMessage<std::invalid_argument>("Attempt to use null reference."));
}

}  // namespace
}  // namespace Common
