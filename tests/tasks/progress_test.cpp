#include "tasks/progress.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <thread>
#include <vector>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::ErrorCode;

// Writes down what it and the handlers that it makes are told: "root 3/10, copy ends 7, ".
class Log final : public RootProgressHandler {
public:
    explicit Log(std::string& heard, std::string name = "root")
        : heard_(heard), name_(std::move(name)) {}
    void SetProgress(uint32_t current, uint32_t total) override {
        heard_ += name_ + " " + std::to_string(current) + "/" + std::to_string(total) + ", ";
    }
    void Finalize(const Error& error) override {
        heard_ += name_ + " ends";
        for (Error reason = error; reason; reason = reason.GetReason())
            heard_ += " " + std::to_string(reason.GetCode());
        heard_ += ", ";
    }
    std::shared_ptr<ProgressHandler> CreateUnitProgressHandler(
        const Common::String& name) override {
        return std::make_shared<Log>(heard_, std::string(name.begin(), name.end()));
    }

private:
    std::string& heard_;
    const std::string name_;
};

class Progress : public testing::Test {
protected:
    std::string Heard() { return std::exchange(heard_, ""); }

    std::string heard_;
    std::shared_ptr<ProgressCompositeUnit> root_ =
        CreateRootProgressUnit(std::make_shared<Log>(heard_), 100);
};

void ExpectInvalid(const std::function<void()>& call, const std::string& place) {
    const Error error = ThrownError(call);
    ASSERT_EQ(error.GetCode(), 0x15D0015u) << place;
    EXPECT_EQ(error.GetLocation().function, place);
}

TEST_F(Progress, TellsEachNewStep) {
    const auto unit = root_->AddSubunit(u"", 1);
    EXPECT_EQ(Heard(), "root 0/100, ");
    for (const double value : {0.004, 0.005, 0.0051, 0.335, 7.0}) unit->SetCurrent(value);
    EXPECT_EQ(Heard(), "root 1/100, root 34/100, root 100/100, ");
    root_->Finalize(Error(ErrorCode(7)));
    EXPECT_EQ(Heard(), "root ends 7, ");

    const auto no_steps = CreateRootProgressUnit(std::make_shared<Log>(heard_), 0);
    no_steps->AddSubunit(u"", 1)->SetCurrent(1);
    no_steps->Finalize({});
    EXPECT_EQ(Heard(), "root 0/0, root ends, ");
}

TEST_F(Progress, KeepsTheCurrentAmountWithinTheTotal) {
    const struct {
        double size, value, expected;
    } cases[] = {{10, 12.5, 10}, {10, -1, 0}, {10, NAN, 0}, {-5, 7, 0}, {NAN, 7, 0}};
    for (const auto& c : cases) {
        const auto unit = root_->AddSubunit(u"", c.size);
        unit->SetCurrent(c.value);
        EXPECT_EQ(unit->GetCurrent(), c.expected) << c.value << " of " << c.size;
    }
}

TEST_F(Progress, SharesTheTotalBySize) {
    const auto unlimited = root_->AddCompositeSubunit(u"", 1);
    EXPECT_EQ(unlimited->GetCurrent(), 0);
    unlimited->AddSubunit(u"", 30)->SetCurrent(15);  // complete once it is released
    const auto small = unlimited->AddSubunit(u"", 10);
    small->IncreaseCurrent(2);
    small->IncreaseCurrent(2);
    EXPECT_EQ(unlimited->GetCurrent(), 34.0 / 40);
    EXPECT_EQ(unlimited->GetSize(), 40);
    EXPECT_EQ(unlimited->GetUnitType(), PUT_UNLIMITED);

    const auto limited = root_->AddCompositeSubunit(u"", 2, 100);
    const auto first = limited->AddSubunit(u"", 60);
    const auto second = limited->AddSubunit(u"", 60);
    const auto beyond = limited->AddSubunit(u"", 60);
    first->SetCurrent(50);
    beyond->Finalize({});
    EXPECT_EQ(limited->GetCurrent(), 1);
    second->SetCurrent(60);
    EXPECT_EQ(limited->GetCurrent(), 2);
    EXPECT_EQ(limited->GetSize(), 100);
    EXPECT_EQ(limited->GetUnitType(), PUT_SIZE_LIMITED);
}

TEST_F(Progress, ShowsNamedUnitsByThemselves) {
    const auto copy = root_->AddCompositeSubunit(u"copy", 1);
    const auto file = copy->AddSubunit(u"file", 50);
    EXPECT_EQ(Heard(), "root 0/100, copy 0/100, file 0/100, ");
    file->SetCurrent(25);
    EXPECT_EQ(Heard(), "file 50/100, copy 50/100, root 50/100, ");
    file->Finalize(Error(ErrorCode(7)));
    EXPECT_EQ(Heard(), "copy 100/100, root 100/100, file 100/100, file ends 7, ");
    copy->Finalize({});
    EXPECT_EQ(Heard(), "copy ends, ");
}

TEST_F(Progress, RefusesUnitsThatHaveEnded) {
    const auto composite = root_->AddCompositeSubunit(u"", 1);
    const auto below = composite->AddCompositeSubunit(u"", 1);
    const auto unit = composite->AddSubunit(u"", 10);
    const auto ended = composite->AddSubunit(u"", 10);
    const auto named = composite->AddSubunit(u"named", 10);
    ended->Finalize({});
    ended->Finalize({});
    ExpectInvalid([&] { ended->GetTotal(); }, "GetTotal");
    ExpectInvalid([&] { ended->GetCurrent(); }, "GetCurrent");
    ExpectInvalid([&] { ended->SetCurrent(1); }, "OnChangedCurrent");
    named->Finalize({});
    ExpectInvalid([&] { named->Finalize({}); }, "Finalize");

    composite->Finalize({});
    composite->Finalize({});
    ExpectInvalid([&] { composite->GetSize(); }, "GetSize");
    ExpectInvalid([&] { composite->GetUnitType(); }, "GetUnitType");
    ExpectInvalid([&] { composite->AddSubunit(u"", 1); }, "AddSubunit");
    ExpectInvalid([&] { composite->AddCompositeSubunit(u"", 1); }, "AddCompositeSubunit");
    ExpectInvalid([&] { below->AddSubunit(u"", 1); }, "CreateUnitProgressObserver");
    ExpectInvalid([&] { unit->SetCurrent(5); }, "OnChangedCurrent");
    EXPECT_EQ(unit->GetCurrent(), 5);
}

TEST_F(Progress, EndsWithTheLastOfItsChildren) {
    const auto parent = root_->AddCompositeSubunit(PUFM_CHILDREN_DRIVEN, u"parent", 1);
    const auto a = parent->AddSubunit(0, u"", 1);
    const auto b = parent->AddCompositeSubunit(0, u"", 1);
    const auto untracked = parent->AddSubunit(u"", 1);
    Heard();
    a->Finalize(Error(ErrorCode(7)));
    EXPECT_EQ(Heard(), "parent 33/100, root 33/100, ");
    b->Finalize(Error(ErrorCode(8)));
    EXPECT_EQ(Heard(),
              "parent 67/100, root 67/100, root 100/100, parent 100/100, parent ends 7 8, ");
    ExpectInvalid([&] { a->Finalize({}); }, "Finalize");
    ExpectInvalid([&] { b->Finalize({}); }, "Finalize");

    const Error error = ThrownError([&] { root_->AddSubunit(PUFM_CHILDREN_DRIVEN, u"", 1); });
    EXPECT_EQ(error.GetCode(), 0x15D001Fu);
    EXPECT_STREQ(error.GetAnsiParameter("Expression"), "!(finalizeMethod & PUFM_CHILDREN_DRIVEN)");
}

// An error goes once to each, though every subunit hands it back to its parent.
TEST_F(Progress, EndsItsChildren) {
    const auto parent = root_->AddCompositeSubunit(PUFM_CHILDREN_DRIVEN, u"parent", 1);
    std::vector<std::shared_ptr<ProgressUnit>> units;
    for (int i = 0; i < 40; ++i) units.push_back(parent->AddSubunit(PUFM_PARENT_DRIVEN, u"u", 1));
    parent->AddSubunit(PUFM_PARENT_DRIVEN, u"u", 1);  // the parent keeps it
    Heard();
    parent->Finalize(Error(ErrorCode(7)));
    const std::string heard = Heard();
    size_t ends = 0;
    for (size_t at = 0; (at = heard.find("u ends 7, ", at)) != std::string::npos; ++at) ++ends;
    EXPECT_EQ(ends, 41u);
    EXPECT_TRUE(heard.ends_with("u ends 7, parent ends 7, ")) << heard;
    ExpectInvalid([&] { units[0]->SetCurrent(1); }, "OnChangedCurrent");
}

TEST_F(Progress, EndsWhatIsReleased) {
    auto parent = root_->AddCompositeSubunit(PUFM_CHILDREN_DRIVEN, u"parent", 1);
    auto tracked = parent->AddCompositeSubunit(0, u"tracked", 1);
    const auto below = tracked->AddSubunit(u"", 1);
    const auto weak = parent->AddSubunit(u"", 1);
    parent.reset();
    Heard();
    below->SetCurrent(0.5);
    EXPECT_EQ(Heard(), "tracked 50/100, parent 25/100, root 25/100, ");
    tracked.reset();  // and with it the parent
    EXPECT_EQ(Heard(),
              "root 100/100, parent 100/100, parent ends, tracked 100/100, tracked ends, ");
    weak->SetCurrent(1);
    ExpectInvalid([&] { below->SetCurrent(1); }, "OnChangedCurrent");
    root_.reset();  // nothing below it holds it any more
    EXPECT_EQ(Heard(), "root ends, ");
}

struct UnreliableHandler final : RootProgressHandler {
    void SetProgress(uint32_t current, uint32_t) override {
        if (fails) throw Error(ErrorCode(9));
        if (meanwhile) meanwhile();
        step = current;
    }
    void Finalize(const Error&) override { SetProgress(step, 0); }
    std::shared_ptr<ProgressHandler> CreateUnitProgressHandler(const Common::String&) override {
        return unit_handler;
    }
    bool fails = false;
    std::function<void()> meanwhile;
    uint32_t step = 0;
    std::shared_ptr<UnreliableHandler> unit_handler;
};

TEST(ProgressTree, LosesNoProgressWhenAHandlerFails) {
    const auto handler = std::make_shared<UnreliableHandler>();
    handler->unit_handler = std::make_shared<UnreliableHandler>();
    auto root = CreateRootProgressUnit(handler, 100);
    auto unit = root->AddSubunit(u"named", 100);
    handler->unit_handler->fails = true;
    EXPECT_EQ(ThrownError([&] { unit->SetCurrent(40); }).GetCode(), 9u);
    handler->unit_handler->fails = false;
    unit->SetCurrent(60);
    EXPECT_EQ(handler->step, 60u);
    handler->fails = true;  // from here on nobody is left to catch it
    unit.reset();
    root.reset();
}

TEST(ProgressTree, EndsCompleteThoughAHandlerStillChangesTheUnit) {
    const auto handler = std::make_shared<UnreliableHandler>();
    handler->unit_handler = std::make_shared<UnreliableHandler>();
    const auto unit = CreateRootProgressUnit(handler, 100)->AddSubunit(u"named", 100);
    handler->meanwhile = [&] { ThrownError([&] { unit->SetCurrent(40); }); };
    unit->Finalize({});
    EXPECT_EQ(handler->unit_handler->step, 100u);
    handler->meanwhile = nullptr;
}

TEST(ProgressTree, IsFreedInWhateverOrderItsHandlesGo) {
    std::vector<int> order(6);
    std::iota(order.begin(), order.end(), 0);
    do {
        std::string heard;
        auto handler = std::make_shared<Log>(heard);
        const std::weak_ptr<Log> handler_life = handler;
        std::vector<std::shared_ptr<ProgressUnitView>> handles;
        const auto keep = [&](auto handle) { return handles.push_back(handle), handle.get(); };
        const auto root = keep(CreateRootProgressUnit(std::move(handler), 10));
        const auto driven = keep(root->AddCompositeSubunit(PUFM_CHILDREN_DRIVEN, u"a", 1));
        const auto both = keep(driven->AddCompositeSubunit(3, u"b", 1, 2));
        keep(both->AddSubunit(PUFM_PARENT_DRIVEN, u"c", 2));
        keep(both->AddSubunit(u"d", 2));
        keep(root->AddSubunit(PUFM_PARENT_DRIVEN, u"e", 1));
        for (const int i : order) handles[i].reset();
        EXPECT_TRUE(handler_life.expired());
        for (const auto* end : {"root ends, ", "a ends, ", "b ends, ", "c ends, ", "d ends, "}) {
            EXPECT_NE(heard.find(end), std::string::npos) << end << heard;
            EXPECT_EQ(heard.find(end), heard.rfind(end)) << end << heard;
        }
    } while (std::next_permutation(order.begin(), order.end()));
}

void RunThreads(int count, const std::function<void(int)>& work) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < count; ++i) threads.emplace_back(work, i);
}

TEST(ProgressTree, TellsEachStepOnceHoweverManyThreadsAdvanceIt) {
    constexpr int kThreads = 4, kUnits = 1000, kParts = 5, kSteps = kThreads * kUnits * kParts;
    std::string heard, expected;
    auto root = CreateRootProgressUnit(std::make_shared<Log>(heard), kSteps);
    std::vector<std::shared_ptr<ProgressUnit>> units;
    for (int i = 0; i < kThreads; ++i) {
        const auto part = root->AddCompositeSubunit(PUFM_CHILDREN_DRIVEN, u"", 1);
        for (int j = 0; j < kUnits; ++j) units.push_back(part->AddSubunit(0, u"", kParts));
    }
    RunThreads(kThreads, [&](int thread) {  // each thread works in all parts of the tree
        for (size_t i = thread; i < units.size(); i += kThreads) {
            for (int j = 0; j < kParts; ++j) units[i]->IncreaseCurrent(1);
            units[i]->Finalize({});
            units[i].reset();
        }
    });
    for (int i = 0; i <= kSteps; ++i)
        expected += "root " + std::to_string(i) + "/" + std::to_string(kSteps) + ", ";
    EXPECT_TRUE(heard == expected);
    root.reset();
    EXPECT_TRUE(heard == expected + "root ends, ");
}

TEST(ProgressTree, EndsOnceWhenParentAndSubunitsEndTogether) {
    for (int round = 0; round < 200; ++round) {
        std::string heard;
        auto root = CreateRootProgressUnit(std::make_shared<Log>(heard), 1);
        std::vector<std::shared_ptr<ProgressUnit>> units;
        auto parent = root->AddCompositeSubunit(PUFM_CHILDREN_DRIVEN, u"parent", 1);
        for (int i = 0; i < 3; ++i) units.push_back(parent->AddSubunit(PUFM_PARENT_DRIVEN, u"", 1));
        auto loose = root->AddSubunit(u"", 1);
        RunThreads(5, [&](int thread) {
            if (thread == 3) return loose.reset();
            if (thread == 4) return parent->Finalize({}), parent.reset();
            ThrownError([&] { units[thread]->Finalize({}); });  // the parent may be quicker
            units[thread].reset();
        });
        root.reset();
        EXPECT_EQ(heard.find("parent ends, "), heard.rfind("parent ends, "));
        EXPECT_TRUE(heard.ends_with("root ends, ")) << heard;
    }
}

TEST(NullProgress, AcceptsEverythingUntilItsEnd) {
    const auto unit = CreateNullProgressUnit();
    unit->IncreaseCurrent(4096);
    unit->Finalize({});
    ExpectInvalid([&] { unit->SetCurrent(1); }, "OnChangedCurrent");

    const auto handler = CreateNullRootProgressHandler();
    handler->CreateUnitProgressHandler(u"any")->SetProgress(1, 2);
    handler->Finalize({});
    ExpectInvalid([&] { handler->Finalize({}); }, "Finalize");
    ExpectInvalid([&] { handler->SetProgress(1, 2); }, "SetProgress");
}

}  // namespace
}  // namespace VizOdiziv
