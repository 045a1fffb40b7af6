#include "io/enumerators.h"

#include <gtest/gtest.h>

#include <string>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Strings = std::vector<std::string>;
using Enumerator = std::unique_ptr<DataEnumerator<std::string>>;

std::string Join(const Enumerator& elements) {
    std::string joined;
    for (; elements->IsValid(); elements->MoveNext()) joined += elements->GetValue() + " ";
    return joined;
}

// Counts what is asked of it.
class CountingEnumerator final : public DataEnumerator<std::string> {
public:
    CountingEnumerator(Strings elements, int& reads, int& moves)
        : source_(MakeContainerEnumerator(std::move(elements))), reads_(reads), moves_(moves) {}
    bool IsValid() const override { return source_->IsValid(); }
    std::string GetValue() override {
        ++reads_;
        return source_->GetValue();
    }
    void MoveNext() override {
        ++moves_;
        source_->MoveNext();
    }

private:
    const Enumerator source_;
    int& reads_;
    int& moves_;
};

TEST(Enumerators, GiveTheElementsInOrder) {
    const auto groups = [](std::vector<Strings> lists) {
        return MakeTransformingEnumerator(
            MakeContainerEnumerator(std::move(lists)),
            [](const Strings& list) { return MakeContainerEnumerator(list); });
    };
    const auto words = [] { return MakeContainerEnumerator(Strings{"a", "bb", "c", "dd"}); };
    const auto is_short = [](const std::string& word) { return word.size() == 1; };
    const auto none = [](const std::string&) { return false; };

    EXPECT_EQ(Join(words()), "a bb c dd ");
    EXPECT_EQ(Join(MakeTransformingEnumerator(MakeContainerEnumerator(std::views::iota(1, 4)),
                                              [](int number) { return std::to_string(number); })),
              "1 2 3 ");
    EXPECT_EQ(Join(MakeFilteringEnumerator(words(), is_short)), "a c ");
    EXPECT_EQ(Join(MakeFilteringEnumerator(words(), none)), "");
    EXPECT_EQ(Join(MakeGroupUnwindingEnumerator(groups({{}, {"a", "b"}, {}, {"c"}, {}}))),
              "a b c ");
    EXPECT_EQ(Join(MakeGroupUnwindingEnumerator(groups({{}, {}}))), "");
    EXPECT_EQ(Join(MakeLimitedEnumerator(words(), 1, 2)), "bb c ");
    EXPECT_EQ(Join(MakeLimitedEnumerator(words(), 3)), "dd ");
    EXPECT_EQ(Join(MakeLimitedEnumerator(words(), 9, 1)), "");
}

TEST(Enumerators, RefuseToReadPastTheEndAndTakeAMissingSourceForAnEmptyOne) {
    const auto keep = [](const std::string&) { return true; };
    const auto same = [](const std::string& word) { return word; };
    const auto canceller = std::shared_ptr<Canceller>(CreateStandardCanceller());
    const auto wrap_all = [&](auto make_source) {
        std::vector<Enumerator> wrapped;
        wrapped.push_back(MakeFilteringEnumerator(make_source(), keep));
        wrapped.push_back(MakeTransformingEnumerator(make_source(), same));
        wrapped.push_back(MakeLimitedEnumerator(make_source(), 0, 1));
        wrapped.push_back(MakeCancelCheckingEnumerator(make_source(), canceller));
        wrapped.push_back(MakeGroupUnwindingEnumerator(MakeTransformingEnumerator(
            MakeContainerEnumerator(std::views::iota(0, 1)), [&](int) { return make_source(); })));
        return wrapped;
    };
    const auto expect_end = [](DataEnumerator<std::string>& elements, uint64_t no_value = 0x15D000A,
                               uint64_t no_move = 0x15D000A) {
        EXPECT_FALSE(elements.IsValid());
        EXPECT_EQ(ThrownError([&] { elements.GetValue(); }).GetCode(), no_value);
        EXPECT_EQ(ThrownError([&] { elements.MoveNext(); }).GetCode(), no_move);
    };
    const auto missing = wrap_all([] { return Enumerator(); });
    expect_end(*missing.front());
    expect_end(*missing.back());
    expect_end(*missing[1], 0x15D000C, 0x15D000D);
    expect_end(*missing[3], 0x15D000C, 0x15D000D);
    const auto make_one = [] { return MakeContainerEnumerator(Strings{"only"}); };
    for (const auto& elements : wrap_all(make_one)) {
        EXPECT_EQ(elements->GetValue(), "only");
        elements->MoveNext();
        expect_end(*elements);
    }
}

TEST(Enumerators, AskTheirSourceForNoMoreThanTheyNeed) {
    int reads = 0, moves = 0;
    const auto source = [&] {
        reads = moves = 0;
        return std::make_shared<CountingEnumerator>(Strings{"a", "b", "c"}, reads, moves);
    };
    const auto limited = MakeLimitedEnumerator(source(), 1, 1);
    EXPECT_EQ(Join(limited), "b ");
    EXPECT_EQ(moves, 1) << "the next one may be a million items away";

    const auto filtered =
        MakeFilteringEnumerator(source(), [](const std::string& word) { return word == "b"; });
    for (int i = 0; i < 3; ++i) EXPECT_EQ(filtered->GetValue(), "b");
    EXPECT_EQ(reads, 2);

    const auto transformed =
        MakeTransformingEnumerator(source(), [](const std::string& word) { return word; });
    while (transformed->IsValid()) transformed->MoveNext();
    EXPECT_EQ(reads, 0);
}

TEST(Enumerators, EndWhenTheOperationIsCancelled) {
    const auto canceller = std::shared_ptr<Canceller>(CreateStandardCanceller());
    const auto words =
        MakeCancelCheckingEnumerator(MakeContainerEnumerator(Strings{"a", "b"}), canceller);
    EXPECT_EQ(words->GetValue(), "a");
    canceller->Cancel();
    EXPECT_EQ(ThrownError([&] { words->IsValid(); }).GetCode(), 0x4000Fu);
    EXPECT_EQ(ThrownError([&] { words->GetValue(); }).GetCode(), 0x4000Fu);
    EXPECT_EQ(ThrownError([&] { words->MoveNext(); }).GetCode(), 0x4000Fu);
}

}  // namespace
}  // namespace VizOdiziv
