/*
 * Checks whom the callback holders and the canceller tell, how often and in what order, when
 * listeners leave, die, throw or join during a notification or come after it. The listeners add
 * their name and value to one shared string, so one comparison shows all of that. Registrations
 * are kept in variables because letting go of one ends it.
 */
#include "tasks/callbacks.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "support/thrown_error.h"
#include "tasks/canceller.h"

namespace VizOdiziv {
namespace {

struct Listener {
    virtual ~Listener() = default;
    virtual void OnEvent(int value) {
        // Comes before the note, so a listener that throws leaves no trace, and whoever is told
        // from within it is noted first.
        if (on_event) on_event();
        heard += name + std::to_string(value) + " ";
    }

    std::string name;
    std::string& heard;
    std::function<void()> on_event = {};

    Listener(std::string listener_name, std::string& log)
        : name(std::move(listener_name)), heard(log) {}
};

TEST(CallbackHolder, TellsAllInOrderWhateverTheyDo) {
    std::string heard;
    CallbackHolder<Listener, &Listener::OnEvent> holder;
    const auto a = std::make_shared<Listener>("a", heard);
    const auto b = std::make_shared<Listener>("b", heard);
    const auto c = std::make_shared<Listener>("c", heard);
    auto dead = std::make_shared<Listener>("dead", heard);
    auto of_a = holder.Register(a);
    const auto of_dead = holder.Register(dead);
    const auto of_b = holder.Register(b);
    const auto of_c = holder.Register(c);
    // Its registration stays, so the holder has to pass over a listener that is gone.
    dead.reset();
    a->on_event = [&] { of_a = {}; };  // leaves while it is being told
    b->on_event = [] { throw std::runtime_error("b fails"); };

    // a is still noted in the round in which it leaves, and b throws before it is noted without
    // keeping the call from c. In the second round a is no longer told.
    holder.NotifyAll(1);
    EXPECT_EQ(heard, "a1 c1 ");
    holder.NotifyAll(2);
    EXPECT_EQ(heard, "a1 c1 c2 ");
}

TEST(OnceSignallingCallbackHolder, TellsEachOnceAlsoThoseWhoComeLater) {
    std::string heard;
    auto holder = std::make_unique<OnceSignallingCallbackHolder<Listener, &Listener::OnEvent>>();
    const auto a = std::make_shared<Listener>("a", heard);
    const auto b = std::make_shared<Listener>("b", heard);
    const auto late = std::make_shared<Listener>("late", heard);
    const auto of_a = holder->Register(a);
    Registration<Listener> of_b;
    // Joins while the holder is telling a. b is told at once, before a adds its own note, hence
    // "b1 a1".
    a->on_event = [&] { of_b = holder->Register(b); };

    EXPECT_TRUE(holder->NotifyAll(1));
    // Until Rearm a second signal reports false and reaches nobody.
    EXPECT_FALSE(holder->NotifyAll(2));
    EXPECT_EQ(heard, "b1 a1 ");

    // Rearm keeps the registrations of a and b, and late isn't told on joining, only by the next
    // signal.
    holder->Rearm();
    const auto of_late = holder->Register(late);
    a->on_event = nullptr;
    EXPECT_TRUE(holder->NotifyAll(3));
    EXPECT_EQ(heard, "b1 a1 a3 b3 late3 ");
    holder.reset();  // before the registrations
}

TEST(Canceller, CancelsOnceAndForEver) {
    struct Callback : CancelCallback {
        void OnCancel() override { ++calls; }
        int calls = 0;
    };
    const auto canceller = CreateStandardCanceller();
    const auto early = std::make_shared<Callback>();
    const auto of_early = canceller->RegisterCancelCallback(early);
    EXPECT_FALSE(canceller->IsCanceled());
    canceller->ThrowIfCanceled();

    canceller->Cancel();
    // The second call must not reach the callback again: its count stays 1.
    canceller->Cancel();
    const auto late = std::make_shared<Callback>();
    // Registering after the cancellation calls back at once.
    const auto of_late = canceller->RegisterCancelCallback(late);
    EXPECT_EQ(early->calls, 1);
    EXPECT_EQ(late->calls, 1);
    const auto error = ThrownError([&] { canceller->ThrowIfCanceled(); });
    EXPECT_EQ(error.GetCode(), 0x4000Fu);
    // The error carries the place that asked, not one within the canceller.
    EXPECT_STREQ(error.GetLocation().file, "tests/tasks/callbacks_test.cpp");
}

}  // namespace
}  // namespace VizOdiziv
