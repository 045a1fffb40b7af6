#include "tasks/job_control.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>

namespace Async {
namespace {

constexpr uint32_t kCanceled = 0xF90002;

// Plays a run event by event:
//
//     ( Perform is called      ) the action's start returns    ! or throws
//     c somebody cancels       d the action ends well          x or as canceled
//     [ ] around what happens while the job is asked to cancel
//
// and notes what comes of it: ~ the job is asked to cancel, + - ? the handler gets success, the
// cancellation or the failure of the start. What stands behind the blank is the next run's.
class Player final : Action, ActionHandler, Job {
public:
    std::string Play(const std::string& story) {
        for (const char event : story.substr(0, story.find(' ')))
            if (!std::strchr("~+-?", event)) script_ += event;
        PlayUntil("");
        log_ += ' ';
        control_.Perform(*this, this);
        if (log_.back() == ' ') control_.Completed({});
        return log_;
    }

private:
    // Gives the event that ended it, or 0 at the end of the script.
    char PlayUntil(const char* ends) {
        while (position_ < script_.size()) {
            const char event = script_[position_++];
            log_ += event;
            if (std::strchr(ends, event)) return event;
            if (event == '(') control_.Perform(*this, this);
            if (event == 'c') control_.Cancel();
            if (event == 'd') control_.Completed({});
            if (event == 'x')
                control_.Completed(Common::Error(1).AddReason(Common::Error(kCanceled)));
        }
        return 0;
    }

    std::shared_ptr<Job> Perform(ActionHandler&) override {
        if (PlayUntil(")!") == '!') throw Common::Error(7);
        return {std::shared_ptr<Job>(), this};
    }
    void Completed(const Common::Error& result) override {
        log_ += !result ? '+' : result.FindByCode(kCanceled) ? '-' : '?';
    }
    void Cancel() override {
        log_ += '~';
        if (script_[position_] == '[') PlayUntil("]");
    }
    void Reserved2() override {}
    void Reserved3() override {}

    JobControl control_;
    std::string script_, log_;
    size_t position_ = 0;
};

TEST(JobControl, DeliversOneResultWhateverTheOrderOfEvents) {
    const char* const stories[] = {
        "()d+ +",     "(d)+ +",     "(!? +",       "(d!? +",      // no cancellation
        "c(- +",      "cc(- +",                                   // before the run
        "(c)~d+ -",   "(c)~x- +",   "(c)~[d]+ -",  "(c)~[x]- +",  // before the start returns
        "(cd)+ -",    "(dc)+ -",    "(cx)- -",     "(cdc)+ -",    // with the end
        "(c!? +",     "(cd!? +",    "(dc!? +",                    // and the start fails
        "()c~d+ -",   "()c~x- +",   "()c~cx- +",                  // while the action runs
        "()c~[d]+ -", "()c~[x]- +", "()c~[c]x- +", "()c~[cx]- +", "()c~[xc]- +",
    };
    for (const char* story : stories) EXPECT_EQ(Player().Play(story), story);
}

TEST(JobControl, ReportsMisuseAndGoesOnWithTheRun) {
    testing::internal::CaptureStderr();
    for (const char* story : {"()(d+ +", "(dx)+ +", "()d+x +"})
        EXPECT_EQ(Player().Play(story), story);
    const std::string report = testing::internal::GetCapturedStderr();
    EXPECT_NE(report.find("Second Perform() called."), std::string::npos);
    EXPECT_NE(report.find("Second Completed() called."), std::string::npos);
}

struct Handler final : ActionHandler {
    explicit Handler(std::function<void(const Common::Error&)> on_completed)
        : call(std::move(on_completed)) {}
    void Completed(const Common::Error& result) override { call(result); }
    std::function<void(const Common::Error&)> call;
};

struct SimpleAction final : Action {
    explicit SimpleAction(std::function<void(ActionHandler&)> on_perform)
        : call(std::move(on_perform)) {}
    std::shared_ptr<Job> Perform(ActionHandler& handler) override {
        call(handler);
        return nullptr;
    }
    std::function<void(ActionHandler&)> call;
};

Common::Error ResultOf(std::function<void(ActionHandler&)> action,
                       const OperationInfo* info = nullptr) {
    Common::Error result(1);
    Handler handler([&](const Common::Error& error) { result = error; });
    SimpleAction simple(std::move(action));
    JobControl().Perform(simple, &handler, info);
    return result;
}

TEST(JobControl, DescribesFailures) {
    const auto thrown = ResultOf([](ActionHandler&) { throw Common::Error(7); });
    EXPECT_EQ(thrown.GetCode(), 0xF90006u);
    EXPECT_EQ(thrown.GetMessage(), u"ASYNC: Exception has occurred during operation 'Perform'.");
    EXPECT_EQ(thrown.GetNumberParameter("TraceLevel"), 1u);
    EXPECT_STREQ(thrown.GetParameterNames(), "TraceLevel,$module");
    EXPECT_EQ(thrown.GetReason().GetCode(), 7u);

    const auto foreign = ResultOf([](ActionHandler&) { throw std::runtime_error("why"); });
    EXPECT_EQ(foreign.GetCode(), 0xF90007u);
    EXPECT_EQ(foreign.GetMessage(),
              u"ASYNC: STD exception 'why' has occurred during operation 'Perform'.");
    EXPECT_EQ(ResultOf([](ActionHandler&) { throw 1; }).GetCode(), 0xF90008u);

    struct Info : OperationInfo {
        std::pair<Common::SourceLocation, Common::String> Describe() const override {
            if (fails) throw Common::Error(2);
            return {Common::Here("file", "function", 5), u"Reading fails."};
        }
        bool fails = false;
    } info;
    const auto fail = [](ActionHandler& handler) { handler.Completed(Common::Error(7)); };
    const auto wrapped = ResultOf(fail, &info);
    EXPECT_EQ(wrapped.GetCode(), 0xF90004u);
    EXPECT_EQ(wrapped.GetMessage(), u"Reading fails.");
    EXPECT_EQ(wrapped.GetLocation().line, 5u);
    EXPECT_EQ(wrapped.GetReason().GetCode(), 7u);
    EXPECT_FALSE(ResultOf([](ActionHandler& handler) { handler.Completed({}); }, &info));
    info.fails = true;
    EXPECT_EQ(ResultOf(fail, &info).GetCode(), 7u);
}

TEST(JobControl, LetsTheHandlerStartTheNextRunDestroyItOrThrow) {
    auto control = std::make_unique<JobControl>();
    SimpleAction action([](ActionHandler& handler) { handler.Completed({}); });
    control->Perform(action, nullptr);
    int results = 0;
    Handler last([&](const Common::Error&) {
        ++results;
        control.reset();
        throw std::runtime_error("after the end");
    });
    Handler first([&](const Common::Error&) {
        ++results;
        control->Perform(action, &last);
    });
    control->Perform(action, &first);
    EXPECT_EQ(results, 2);
    EXPECT_FALSE(control);
}

// Goes on in a thread of its own until it is cancelled or has done its work, a moment later.
class ThreadAction final : public Action {
public:
    explicit ThreadAction(unsigned seed) : random_(seed) {}

    std::shared_ptr<Job> Perform(ActionHandler& handler) override {
        const auto job = std::make_shared<ThreadJob>();
        threads_.emplace_back([job, &handler, work = random_() % 200] {
            for (unsigned i = 0; i < work && !job->is_cancelled; ++i) std::this_thread::yield();
            handler.Completed(job->is_cancelled ? Common::Error(kCanceled) : Common::Error());
        });
        Pause(random_() % 100);
        return job;
    }

    static void Pause(unsigned turns) {
        while (turns-- > 0) std::this_thread::yield();
    }

private:
    struct ThreadJob final : Job {
        void Reserved2() override {}
        void Reserved3() override {}
        void Cancel() override {
            is_cancelled = true;
            Pause(20);  // the action may end meanwhile
        }
        std::atomic<bool> is_cancelled = false;
    };

    std::minstd_rand random_;
    std::vector<std::jthread> threads_;
};

TEST(JobControl, DeliversOneResultForEachRunWhileThreadsRace) {
    JobControl control;
    std::atomic<unsigned> results = 0;
    Handler handler([&](const Common::Error&) {
        ++results;
        results.notify_one();
    });
    ThreadAction action(1);
    const std::jthread canceller([&](const std::stop_token& stop) {
        for (std::minstd_rand random(2); !stop.stop_requested();) {
            ThreadAction::Pause(random() % 300);
            control.Cancel();
        }
    });
    for (unsigned run = 0; run < 500; ++run) {
        control.Perform(action, &handler);
        results.wait(run);
        ASSERT_EQ(results, run + 1);
    }
}

TEST(PerformSynchronously, GivesTheResultAndEndsEarlyWhenCancelled) {
    ThreadAction action(3);
    unsigned cancelled = 0;
    std::minstd_rand random(4);
    for (int run = 0; run < 300; ++run) {
        const auto canceller = VizOdiziv::CreateStandardCanceller();
        const std::jthread other([&canceller, turns = random() % 300] {
            ThreadAction::Pause(turns);
            canceller->Cancel();
        });
        const auto result = PerformSynchronously(action, *canceller);
        ASSERT_TRUE(!result || result.GetCode() == kCanceled);
        cancelled += result ? 1 : 0;
    }
    EXPECT_GT(cancelled, 0u);

    const auto canceller = VizOdiziv::CreateStandardCanceller();
    canceller->Cancel();
    SimpleAction never([](ActionHandler&) { ADD_FAILURE() << "started"; });
    EXPECT_EQ(PerformSynchronously(never, *canceller).GetCode(), kCanceled);
}

TEST(BindToJobLife, ReleasesTheJobBeforeTheCompanion) {
    struct QuietJob final : Job {
        explicit QuietJob(std::string& text) : log(text) {}
        ~QuietJob() override { log += "job "; }
        void Reserved2() override {}
        void Reserved3() override {}
        void Cancel() override {}
        std::string& log;
    };
    std::string log;
    std::shared_ptr<Job> job = std::make_shared<QuietJob>(log);
    EXPECT_EQ(BindToJobLife(job, nullptr), job);
    std::shared_ptr<void> companion(&log, [&](void*) { log += "companion "; });
    job = BindToJobLife(job, companion);
    companion.reset();
    const std::weak_ptr<Job> watcher = job;
    EXPECT_EQ(log, "");
    job.reset();
    EXPECT_EQ(log, "job companion ");
}

}  // namespace
}  // namespace Async
