#include "tasks/thread_with_environment.h"

#include <gtest/gtest.h>

#include <string>

namespace Async {
namespace {

thread_local std::string current = "none";

struct TextEnvironment : ThreadEnvironment {
    explicit TextEnvironment(std::string environment_text) : text(std::move(environment_text)) {}
    void Apply() override { current = text; }
    void Leave() override { current = "left"; }
    void Restore() override { Apply(); }
    std::shared_ptr<ThreadEnvironment> Clone() const override {
        return std::make_shared<TextEnvironment>(text);
    }
    std::string text;
};

class TextService final : public AsyncService, public ThreadEnvironmentAccessor {
public:
    TextService() { SetAsyncService(this); }
    ~TextService() override { SetAsyncService(nullptr); }
    void GetThreadEnvironment(std::shared_ptr<ThreadEnvironment>* environment) override {
        *environment = Capture();
    }
    ThreadEnvironmentAccessor* GetThreadEnvironmentAccessor() override { return this; }
    SynchronizationCallbackStorage* GetSynchronizationCallbackStorage() override { return nullptr; }
    std::shared_ptr<ThreadEnvironment> Capture() override {
        return std::make_shared<TextEnvironment>(current);
    }
};

std::string SeenByThread(std::shared_ptr<ThreadEnvironment> environment = nullptr) {
    std::string seen;
    const auto thread = CreateThreadWithEnvironment([&] { seen = current; }, Common::NormalPriority,
                                                    std::move(environment));
    current = "later";
    thread->Wait();
    return seen;
}

TEST(CreateThreadWithEnvironment, CarriesTheCreatorsEnvironmentOfThatMoment) {
    EXPECT_EQ(SeenByThread(std::make_shared<TextEnvironment>("given")), "given");
    TextService service;
    current = "creator's";
    EXPECT_EQ(SeenByThread(), "creator's");
    {
        const ThreadEnvironmentScope scope(&service, std::make_shared<TextEnvironment>("job's"));
        EXPECT_EQ(current, "job's");
    }
    EXPECT_EQ(current, "later");
}

struct Callback : SynchronizationCallback {
    Callback(std::string callback_name, bool callback_handles, std::string& log)
        : name(std::move(callback_name)), handles(callback_handles), heard(log) {}
    SynchronizationCallback* GetNext() override { return next; }
    void SetNext(SynchronizationCallback* callback) override { next = callback; }
    bool OnSynchronization(uint64_t argument) override {
        heard += name + std::to_string(argument) + " ";
        return handles;
    }
    std::string name;
    bool handles;
    std::string& heard;
    SynchronizationCallback* next = nullptr;
};

TEST(SynchronizationCallbacks, GoDownToOneThatHandlesItOrIsSuspended) {
    std::string heard;
    Callback bottom("bottom", false, heard), middle("middle", true, heard),
        top("top", false, heard);
    auto& storage = GetSynchronizationCallbackStorage();
    EXPECT_EQ(storage.Pop(), nullptr);
    storage.Push(bottom);
    storage.Push(middle);
    storage.Push(top);
    NotifySynchronizationCallbacks(7);
    EXPECT_EQ(heard, "top7 middle7 ");

    heard.clear();
    top.suspend_level = 1;
    NotifySynchronizationCallbacks(8);
    EXPECT_EQ(heard, "");
    top.suspend_level = 0;
    EXPECT_EQ(storage.Pop(), &top);
    EXPECT_EQ(storage.Pop(), &middle);
    EXPECT_EQ(storage.GetTop(), &bottom);

    bottom.suspend_level = 1;
    NotifySynchronizationCallbacks(9);  // missed
    Callback next("next", false, heard);
    storage.Push(next);
    next.suspend_level = 0;
    storage.Pop();  // makes what is below as active as what was on top
    EXPECT_EQ(heard, "bottom0 ");
    EXPECT_EQ(storage.Pop(), &bottom);
    EXPECT_EQ(storage.GetTop(), nullptr);

    storage.Push(top);  // which had others below it before
    EXPECT_EQ(storage.Pop(), &top);
    EXPECT_EQ(storage.GetTop(), nullptr);
}

}  // namespace
}  // namespace Async
