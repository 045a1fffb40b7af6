#include "service/catalogue_report.h"

#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <thread>

#include "core/common/error_text.h"
#include "por/access/mutable_unit.h"
#include "por/make_unit.h"
#include "por/units_text.h"
#include "service/service_holder.h"
#include "support/agent_data.h"
#include "support/thrown_error.h"

namespace Dml {
namespace {

using Common::Error;
using testing::ElementsAre;

constexpr uint32_t kCanceled = 0xF90002;

// Keeps what it is given, as text.
class Reader : public ReportReader {
public:
    using ReportReader::Read;
    void Read(const Por::View::Unit* object) override {
        rows.push_back(object ? Por::TextOf(*object) : "null");
    }

    std::vector<std::string> rows;
};

Query MakeQuery(const Por::Unit& pattern) { return Query(pattern, Por::ConstUnit()); }

class ReportTest : public testing::Test {
protected:
    void WriteRows(const std::string& json) { agent_.Write("catalogue.json", json); }

    std::unique_ptr<Async::Action> MakeReport(const Query& query, ReportReader& reader) {
        const Core::ServiceHolder services(agent_.components);
        return Report(CreateServiceHolder(&services.GetPostOffice(), &services.GetObjectRegistry(),
                                          &services.GetUnitFactory()),
                      RequestOrigin(Common::Here()), query, reader);
    }
    Error Perform(const Query& query, ReportReader& reader) {
        const auto canceller = VizOdiziv::CreateStandardCanceller();
        return Async::PerformSynchronously(*MakeReport(query, reader), *canceller);
    }

    AgentData agent_;
};

TEST_F(ReportTest, GivesWhatPatternAndMaskAskFor) {
    WriteRows(R"([
        {"^Is": "Slice", "Attributes.Instances": ["web1", "web2"],
         "Attributes.Archive": {"Type": 2, "Name": "a"}, "Attributes.Size:u64": 5000000000},
        {"^Is": "Slice", "Attributes.Instances": ["web2"], "Attributes.Archive.Type": 2},
        {"^Is": "Slice", "Attributes.Instances": ["web1"], "Attributes.Archive.Type": 3},
        {"^Is": "Archive", "Attributes.Instances": ["web1"], "Attributes.Archive.Type": 2}
    ])");
    Por::Unit pattern;
    pattern.Match(Por::Is("Slice"));
    pattern[".Attributes.Archive.Type"] = uint32_t{2};
    Reader all_of_both;
    EXPECT_FALSE(Perform(MakeQuery(pattern), all_of_both));
    EXPECT_EQ(all_of_both.rows.size(), 2u);

    pattern[".Attributes.Instances"].Match(Por::ValueIncludedInArray(u"web1"));
    Por::Unit mask;
    mask[".Attributes.Archive.Type"] = Por::NilTag();
    mask[".Attributes.Size"] = Por::NilTag();
    mask[".Attributes.Missing"] = Por::NilTag();
    Reader reader;
    EXPECT_FALSE(Perform(SetMask(MakeQuery(pattern), mask.Clone(), mask.Factory()), reader));
    EXPECT_THAT(reader.rows, ElementsAre("{Attributes:{Archive:{Type:2},Size:5000000000}}"
                                         "<Is:Slice>"));
}

TEST_F(ReportTest, ReadsAllKindsOfValues) {
    WriteRows(R"([{
        "^Is": "Row", "^PrimaryKey": "ID",
        "ID:guid": "23002d64-e4a6-493d-aa18-bec82b304e98",
        "Time:time": "2001-09-09 01:46:40", "Numbers:i64": [-1, 9223372036854775807],
        "Small:i32": -5, "Done": true, "None": null, "Name": "Jörg",  // a comment
        "Result:error": "0x10 Gone.", "Success:error": "",
        "Sources": [{"LocalID": "web1"}, {"A.B": []}], "Sources^Searchable": null
    }])");
    Por::Unit pattern;
    pattern["ID"] = Common::ParseGuidOrNull("23002D64-E4A6-493D-AA18-BEC82B304E98");
    Reader reader;
    EXPECT_FALSE(Perform(MakeQuery(pattern), reader));
    EXPECT_THAT(reader.rows,
                ElementsAre("{Done:1,ID:guid,Name:Jörg,None:nil,Numbers:[-1,9223372036854775807],"
                            "Result:16,Small:-5,Sources:[{LocalID:web1},{A:{B:[]}}]<Searchable:nil>"
                            ",Success:0,Time:1000000000}<Is:Row><PrimaryKey:ID>"));

    // An error names the place.
    for (const char* wrong : {R"([{"A.B": {"Bad:guid": "?"}}])", R"([{"Bad:what": 1}])",
                              R"([{"Bad^Is": 1}])", R"([{"Bad": -1}])", R"([{"Bad": })"}) {
        WriteRows(wrong);
        const Error error = Perform(Query(Por::ConstUnit(), Por::ConstUnit()), reader);
        const std::string text = Common::ToString(Common::ErrorToText(error));
        EXPECT_THAT(text, testing::HasSubstr(agent_.folder + "/catalogue.json"));
        EXPECT_TRUE(text.find("Bad") != text.npos || text.find("Line 1") != text.npos) << text;
    }
    EXPECT_EQ(reader.rows.size(), 1u);
}

TEST_F(ReportTest, EndsWhenItIsCancelled) {
    WriteRows("[{}, {}, {}]");
    struct : Reader {
        void Read(const Por::View::Unit* object) override {
            Reader::Read(object);
            go_on.Wait();
        }
        Common::Event go_on{true, false};
    } reader;
    const auto report = MakeReport(Query(Por::ConstUnit(), Por::ConstUnit()), reader);
    Async::JobControl control;
    Async::WaitingHandler handler(true);
    control.Perform(*report, &handler);
    control.Cancel();
    reader.go_on.Set();
    EXPECT_TRUE(handler.Wait().FindByCode(kCanceled));
    EXPECT_LE(reader.rows.size(), 1u);
}

// Whatever the report used goes right after its end; the sanitizers see who comes later.
TEST_F(ReportTest, CallsNobodyAfterItsEnd) {
    std::string rows = "[{}";
    for (int i = 0; i < 50; ++i) rows += ",{}";
    WriteRows(rows + "]");
    for (int i = 0; i < 200; ++i) {
        const auto canceller = VizOdiziv::CreateStandardCanceller();
        std::thread other([&, i] {
            std::this_thread::sleep_for(std::chrono::microseconds(i * 5));
            canceller->Cancel();
        });
        auto reader = std::make_unique<Reader>();
        auto report = MakeReport(MakeQuery(Por::Unit(Por::CompositeTag())), *reader);
        const Error result = Async::PerformSynchronously(*report, *canceller);
        report.reset();
        EXPECT_TRUE(result ? bool(result.FindByCode(kCanceled)) : reader->rows.size() == 51);
        reader.reset();
        other.join();
    }
}

TEST(Report, NeedsAPostOffice) {
    Reader reader;
    const Error error = ThrownError([&] {
        Report(CreateServiceHolder(nullptr, nullptr, nullptr), RequestOrigin(Common::Here()),
               Query(Por::ConstUnit(), Por::ConstUnit()), reader);
    });
    EXPECT_EQ(error.GetCode(), 0xFC0031u);
    EXPECT_EQ(error.GetMessage(), u"DML: Unproper use. Missing PostOffice.");
}

TEST(Report, KeepsWhatTheAgentUsesAsLongAsItsJob) {
    struct PostOfficeMock final : PostOffice {
        std::shared_ptr<Async::Job> Report(RequestOrigin origin, const Query& query,
                                           const std::shared_ptr<ReportReader>& reader,
                                           Async::ActionHandler&) override {
            EXPECT_EQ(origin.File, "tests/service/catalogue_report_test.cpp");
            EXPECT_EQ(Por::TextOf(*query.Options), "{}<Kept:1><Mask:nil>");
            reader->Read(Por::ConstUnit());
            kept_reader = reader;
            return nullptr;
        }
        std::weak_ptr<ReportReader> kept_reader;
    } post_office;

    const Query query(Por::ConstUnit(),
                      Por::ConstUnit(Por::With(Por::Composite(), "Kept", Por::Make(uint32_t{1}))));
    const Query masked = SetMask(query, Por::Make(), Por::Factory());
    EXPECT_EQ(Por::TextOf(*query.Options), "{}<Kept:1>");

    Reader reader;
    Async::WaitingHandler handler(true);
    auto holder = CreateServiceHolder(&post_office, nullptr, &Por::Factory());
    const std::weak_ptr<ServiceHolder> kept_holder = holder;
    auto job =
        Report(std::move(holder), RequestOrigin(Common::Here()), masked, reader)->Perform(handler);
    holder.reset();
    EXPECT_THAT(reader.rows, ElementsAre("null"));
    EXPECT_FALSE(post_office.kept_reader.expired() || kept_holder.expired());
    job.reset();
    EXPECT_TRUE(post_office.kept_reader.expired() && kept_holder.expired());
}

TEST(PostOffice, HasItsOperationWhereTheAgentHasIt) {
    EXPECT_EQ((std::bit_cast<std::array<intptr_t, 2>>(&PostOffice::Report)[0]),
              3 * intptr_t{sizeof(void*)} + 1);
}

}  // namespace
}  // namespace Dml
