#include "hostdeck/exchange/json_rpc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "hostdeck/json.h"

using namespace VizOdiziv::Hostdeck;

namespace {

std::string Answer(const std::string& text) {
    return JsonRpcResponse(JsonRpcRequest(text)).Serialize();
}

template <class... Arguments, class Member>
std::string Result(Member writer, const Arguments&... arguments) {
    JsonRpcResponse response(
        JsonRpcRequest(R"({"id":1,"method":"mount","params":{"sliceURI":""}})"));
    (response.*writer)(arguments...);
    const std::string answer = response.Serialize();
    const std::string envelope = R"({"id":1,"jsonrpc":"2.0","result":)";
    return answer.substr(envelope.size(), answer.size() - envelope.size() - 2);
}

}  // namespace

TEST(JsonRpcRequest, SaysWhatIsWrong) {
    struct {
        const char* request;
        int32_t id, code;
        const char16_t* message;  // its beginning
    } cases[] = {
        {"", 0, -32700, u"Can not parse jsonrpc : "},
        {"[1", 0, -32700, u"Can not parse jsonrpc : [1"},
        {"[]", 0, -32600, u"Tag \"id\"  is absent. Details: []\n"},
        {"{\"method\":\"mount\"}", 0, -32600, u"Tag \"id\"  is absent."},
        {"{\"id\":2.9}", 2, -32600, u"Tag \"method\"  is absent."},
        {"{\"id\":true,\"method\":\"Mount\",\"params\":{}}", 1, -32601,
         u"Value \"method\"  is undefined."},
        {"{\"id\":null,\"method\":\"getBackupInfo\"}", 0, -32600, u"Tag \"params\"  is absent."},
        {"{\"id\":3,\"method\":\"getPanelMetaData\",\"params\":{}}", 3, -32600,
         u"Either tag \"recoveryPoint\" or \"sliceURI\" is absent."},
        {"{\"id\":3,\"method\":\"configureBackup\",\"params\":[]}", 3, -32600,
         u"Tag \"isEnabled\"  is absent."},
        {"{\"id\":3,\"method\":\"configureBackup\",\"params\":{\"isEnabled\":null}}", 3, -32600,
         u"Tag \"isEnabled\"  is absent."},
        {"{\"id\":3,\"method\":\"configureAAVBPlan\",\"params\":{\"isEnabled\":1}}", 3, -32600,
         u"Tag \"panelType\" is absent."},
        {"{\"id\":3,\"method\":\"editBackupPlan\",\"params\":{\"panelType\":1}}", 3, -32600,
         u"Tag \"searchByPrePost\" is absent."},
        {"// comment\n{\"id\":-4,\"method\":\"mount\",\"params\":{\"sliceURI\":\"x\"}}", -4, 0,
         u""},
    };
    for (const auto& c : cases) {
        const JsonRpcRequest request{std::string_view(c.request)};
        EXPECT_EQ(request.GetId(), c.id) << c.request;
        EXPECT_EQ(request.GetResult().Code, c.code) << c.request;
        EXPECT_TRUE(request.GetResult().Message.starts_with(c.message)) << c.request;
    }
    const std::string text_id = R"({"id":"a","method":"mount","params":{}})";
    EXPECT_THROW(JsonRpcRequest{text_id}, Json::Exception);
    const std::string number_as_method = R"({"id":1,"method":5,"params":{}})";
    EXPECT_THROW(JsonRpcRequest{number_as_method}, Json::Exception);
}

TEST(JsonRpcRequest, BoundsAndHidesWhatItShows) {
    const JsonRpcRequest deep(std::string(9'000, '[') + std::string(991'000, ' '));
    EXPECT_EQ(deep.GetResult().Code, -32700);
    EXPECT_LT(deep.GetResult().Message.size(), 70'000u);
    EXPECT_EQ(deep.GetTraceText(), "1000000 bytes");

    const JsonRpcRequest request(std::string(
        R"({"id":1,"method":"x","params":{"Password":"s3cret","a":[{"accessToken":"s3cret"}],)"
        R"("uri":"smb://me:s3cret@nas/share"}})"));
    EXPECT_EQ(request.GetTraceText().find("s3cret"), std::string::npos);
    EXPECT_EQ(request.GetResult().Message.find(u"s3cret"), Common::String::npos);
    EXPECT_NE(request.GetTraceText().find("smb://<hidden>@nas/share"), std::string::npos);
}

TEST(JsonRpcRequest, SaysWhenItIsTooLarge) {
    for (const std::string& text : {std::string((1 << 20) + 1, ' '), std::string(10'001, ',')}) {
        const HostdeckError result = JsonRpcRequest(text).GetResult();
        EXPECT_EQ(result.Code, -32700);
        EXPECT_EQ(result.Message,
                  u"Can not parse jsonrpc : it has more than 1048576 bytes or 10000 values");
    }
}

// Many customers may send the largest one at once.
TEST(JsonRpcRequest, TakesLittleTimeAndMemory) {
    std::string values, uris;
    while (values.size() < 1'000'000) values += "0,";
    while (uris.size() < 1'000'000) uris += "://a:b@://";
    const auto start = std::chrono::steady_clock::now();
    const JsonRpcRequest list(R"({"id":1,"method":"mount","params":[)" + values + "0]}");
    EXPECT_EQ(list.GetResult().Code, -32700);
    const JsonRpcRequest text(R"({"id":1,"method":"mount","params":")" + uris + "\"}");
    EXPECT_LT(text.GetTraceText().size(), 2'000u);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(JsonRpcResponse, HasEitherAResultOrAnError) {
    EXPECT_EQ(Answer(R"({"id":7,"method":"runBackup","params":null})"),
              "{\"id\":7,\"jsonrpc\":\"2.0\",\"result\":{}}\n");
    EXPECT_EQ(Answer(""),
              "{\"error\":{\"code\":-32700,\"message\":\"Can not parse jsonrpc : \"},\"id\":0,"
              "\"jsonrpc\":\"2.0\"}\n");
}

TEST(JsonRpcResponse, HidesSecretsInAllOfAnError) {
    JsonRpcResponse response(JsonRpcRequest{std::string_view()});
    const std::string long_text(2000, 'x');
    response.SetError({kNoPlan, "No " + long_text + " at smb://me:s3cret@nas/a"});
    EXPECT_EQ(response.Serialize(),
              R"({"error":{"code":-32000,"message":"No )" + long_text +
                  " at smb://<hidden>@nas/a\"},\"id\":0,\"jsonrpc\":\"2.0\"}\n");
}

TEST(JsonRpcResponse, WritesTheResultOfEachMethod) {
    RecoveryPointLocations locations;
    locations.AddRecoveryPoint(u"b", 3);
    locations.AddRecoveryPoint(u"a", 2);
    locations.AddRecoveryPoint(u"b", 1);
    locations.SetLocation(u"b", u"caf\u00E9", u"/backups");
    EXPECT_EQ(Result(&JsonRpcResponse::SetRecoveryPoints, locations),
              "{\"locations\":[{\"id\":\"a\",\"name\":\"\",\"recoveryPoints\":[2],\"type\":\"\"},"
              "{\"id\":\"b\",\"name\":\"caf\u00E9\",\"recoveryPoints\":[3,1],"
              "\"type\":\"local_folder\"}],\"recoveryPoints\":[2,3,1]}");
    EXPECT_EQ(Result(&JsonRpcResponse::SetRecoveryPoints, RecoveryPointLocations()),
              R"({"locations":[],"recoveryPoints":[]})");
    EXPECT_EQ(Result(&JsonRpcResponse::SetMountPaths, std::vector<std::string>{"/a", "\xE9"}),
              "{\"pathes\":[\"/a\",\"\u00E9\"]}");
    EXPECT_EQ(Result(&JsonRpcResponse::SetBackupInfo, BackupInfo(), true, -1),
              R"({"backupProgress":null,"isEnabled":true,"lastBackup":null,"name":"",)"
              R"("nextBackup":null,"status":null})");
    EXPECT_EQ(
        Result(&JsonRpcResponse::SetCloudGroupInfo, std::string("{\"a\":1}"), std::string("")),
        R"({"privileges":{},"usage":{"a":1}})");
    EXPECT_EQ(Result(&JsonRpcResponse::SetPermissions, true, false),
              R"({"backup":{"configure":false,"run":true}})");
}

TEST(JsonRpcResponse, DoesNotKeepSmallOnesWaitingForLargeOnes) {
    using Clock = std::chrono::steady_clock;
    const std::string odd_bytes(4 << 20, '\xE9');
    std::atomic<bool> is_written = false;
    std::thread customer([&] {
        Result(&JsonRpcResponse::SetMetadata, odd_bytes);
        is_written = true;
    });
    const auto start = Clock::now();
    Clock::duration longest{};
    while (!is_written) {
        const auto asked = Clock::now();
        Result(&JsonRpcResponse::SetMetadata, std::string("small"));
        longest = std::max(longest, Clock::now() - asked);
    }
    EXPECT_LT(longest, (Clock::now() - start) / 2);
    customer.join();
}

TEST(RequestRecords, TakeParametersOfAnyType) {
    Json::Value params;
    ASSERT_TRUE(
        ParseJson(R"({"isEnabled":"yes","searchByPrePost":"False","privileged":null})", params));
    EXPECT_TRUE(GetIsEnabled(params));
    EXPECT_FALSE(GetSearchByPrePost(params));
    EXPECT_EQ(GetRecoveryPoint(params), 0);
    EXPECT_EQ(ParseCloudUserInfo(params).Privileged, -1000);
    EXPECT_EQ(ParseCloudUserInfo(Json::Value("text")).Privileged, -1000);
    params["sliceURI"] = 5;
    EXPECT_THROW(ReadSliceOptions(params), Common::Error);

    BackupPlanRequest plan;
    ASSERT_TRUE(ParseJson(R"({"options":{"archiveProtection":{"usePassword":true}}})", plan.Plan));
    EXPECT_FALSE(plan.UsesPassword());
    ASSERT_TRUE(
        ParseJson(R"({"options":{"archiveProtection":{"value":{"usePassword":1}}}})", plan.Plan));
    EXPECT_TRUE(plan.UsesPassword());
}

TEST(Locations, AreToldByTheirTexts) {
    const Common::String online = u"avfs:/online?account=A&computer=C&stream=S";
    struct {
        Common::String location;
        bool known;
        const char* kind;
        Common::String mount_path;
    } cases[] = {
        {online, true, "online", u"/C/S"},
        {u"/backups", true, "local_folder", u"/backups"},
        {u"nfs://s/f", true, "unknown", u"nfs://s/f"},
        {u"\\\\nas\\share", true, "unknown", u"smb://nas\\share"},
        {u"//nas/share", true, "unknown", u"smb://nas/share"},
        {u"", false, "unknown", u""},
        {u"a b", false, "unknown", u"a b"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(IsKnownLocation(c.location), c.known);
        EXPECT_STREQ(GetLocationKind(c.location), c.kind);
        EXPECT_EQ(LocationToMountPath(c.location), c.mount_path);
    }
    struct {
        Common::String location, path;
        bool inside;
    } paths[] = {
        {u"smb://nas/share", u"//NAS/Share/a", true}, {u"smb://nas/share", u"\\\\nas\\share", true},
        {u"//nas", u"//nas.evil/share", false},       {u"/Backups", u"/backups/a", false},
        {u"/backups", u"/backups/a", true},           {u"", u"/backups/a", false},
    };
    for (const auto& p : paths) EXPECT_EQ(IsPathInLocation(p.location, p.path), p.inside);

    EXPECT_EQ(SliceNameToAccountName(online), u"A");
    EXPECT_THROW(SliceNameToAccountName(online + u"&authProtoVersion=2"), Common::Error);
    EXPECT_THROW(SliceNameToAccountName(u"avfs:/online?account=..%2FA"), Common::Error);
}
