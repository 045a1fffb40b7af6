#include "archive/sessions/resolve_uri.h"

#include <gmock/gmock.h>

#include "archive/sessions/messages.h"
#include "core/common/dynamic_caster.h"
#include "core/common/error_text.h"
#include "core/common/messages.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace ArchiveManagement;
using Common::Error;
using Common::String;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr char kPanel[] = "8F0372E1-9FED-42C3-8F8D-664FDD223C5E";
constexpr uint32_t kRefused = 0x40014;

// An agent that knows one archive with backups of the times 100, 200 and 300. It notes what it is
// asked, and fails at one of the questions.
class Agent final : public Core::ComponentContainer,
                    public Core::Component,
                    public Common::DynamicCasterImpl,
                    public ArchiveManagerInternal,
                    public BackupURIService,
                    public LocationManagement::LocationManager {
public:
    Agent() {
        RegisterInterface<ArchiveManagerInternal>(*this);
        RegisterInterface<BackupURIService>(*this);
        RegisterInterface<LocationManager>(*this);
    }

    uint32_t GetVersion() override { return version; }
    Core::Component* GetComponent(uint32_t id) override { return id == missing ? nullptr : this; }

    Error FindArchives(const std::vector<String>&, const Credentials&,
                       std::vector<ArchiveInfo>& archives) override {
        archives = {archive};
        return Answer("FindArchives");
    }
    Error GetSliceUris(const String&, const String&, const Credentials&, uint8_t, uint8_t,
                       std::vector<String>& uris) override {
        uris = {u"300", u"100", u"200"};
        return Answer("GetSliceUris");
    }
    Error GetSliceInfos(const std::vector<String>& uris, const String&, const Credentials&, uint8_t,
                        std::vector<SliceInfo>& slices) override {
        for (const String& uri : uris)
            slices.push_back({uri,
                              atoi(Common::Utf8FromUtf16(uri).c_str()),
                              {{"applications", Common::Utf16FromUtf8(kPanel)}}});
        return Answer("GetSliceInfos");
    }
    Error ResolveArchive(const String&, const String&, const Credentials&, ArchiveInfo&) override {
        return Answer("ResolveArchive");
    }
    Error GetSliceDetails(const String&, const String&, const Credentials&,
                          SliceDetails&) override {
        return Answer("GetSliceDetails");
    }

    Error GetSliceId(const String&, const Credentials&, String& id) override {
        id = u"00000005-0000-0000-0000-000000000000";
        return Answer("GetSliceId");
    }
    Error GetArchiveReference(const String&, const Credentials&, String&) override {
        return Answer("GetArchiveReference");
    }
    bool IsDirectArchiveUri(const String&) override { return is_direct; }
    Error ResolveArchiveBackupPath(const String&, const Credentials&, const String&, uint32_t,
                                   uint8_t, uint8_t, String& uri) override {
        uri = u"old format";
        return Answer("ResolveArchiveBackupPath");
    }
    Error ResolveArchive3BackupPath(const String&, const Credentials&, const String&, uint32_t,
                                    uint8_t, uint8_t, uint8_t, String& uri) override {
        uri = u"new format";
        return Answer("ResolveArchive3BackupPath");
    }
    Error ResolveBackupPath(const String&, const Credentials&, const String&,
                            String& uri) override {
        uri = path;
        return Answer("ResolveBackupPath");
    }
    int32_t GetUriType(const String&) override { return uri_type; }

    Error FindLocationByUri(const String&, const Credentials&, uint32_t,
                            LocationManagement::LocationInfo& found) override {
        found = location;
        return Answer("FindLocationByUri");
    }

    uint32_t version = 7;
    uint32_t missing = 0;
    std::string failing;
    int32_t uri_type = URI_SLICE;
    bool is_direct = false;
    ArchiveInfo archive{u"archive", 2, u"site.qxfx", {{u"archive3format", u"1"}}};
    LocationManagement::LocationInfo location{{1}, u"/store", u"/backups", true};
    String path = u"/backups/site.qxfx";
    std::vector<std::string> questions;

private:
    Error Answer(const std::string& question) {
        questions.push_back(question);
        return question == failing ? Error(kRefused) : Error();
    }
};

const SliceLocation kSlice{{}, u"smb://anna:secret@nas/backups/site.qxfx/1", {}, {}, {}};

SliceLocation AtArchive(const String& uri, std::optional<uint64_t> time = {}) {
    return {uri, {}, time, {}, {}};
}

TEST(ResolveUri, FindsTheArchiveOfABackup) {
    Agent agent;
    const auto resolver = CreateUriResolver(agent, kSlice);
    EXPECT_THAT(agent.questions, ElementsAre("GetSliceId", "FindArchives", "GetSliceInfos",
                                             "FindLocationByUri", "ResolveBackupPath"));
    EXPECT_EQ(resolver->GetUri(), kSlice.SliceUri);
    EXPECT_EQ(resolver->GetSliceUri(), kSlice.SliceUri);
    EXPECT_EQ(resolver->GetArchivePlaceUri(), u"/backups/");
    EXPECT_EQ(resolver->GetArchiveUri(), u"/backups/site.qxfx");
    EXPECT_EQ(resolver->GetArchiveName(), u"site.qxfx");
    EXPECT_EQ(resolver->GetArchiveFileName(), u"site");
    EXPECT_EQ(resolver->GetSliceSpecifier(), SliceSpecifier(Common::Guid{5}));
    EXPECT_TRUE(resolver->GetLocationFlag());
    EXPECT_TRUE(resolver->IsAaibArchive());
    EXPECT_TRUE(resolver->HasApplication(kPanel));
    EXPECT_FALSE(resolver->HasApplication(""));
    EXPECT_FALSE(resolver->IsArchive3Format()) << "that is for others";
    EXPECT_FALSE(resolver->IsRemoteArchive() || resolver->IsCloudArchive() ||
                 resolver->IsLegacyFormatArchive());
}

TEST(ResolveUri, FollowsTheKindOfLocation) {
    const struct {
        uint32_t type;
        String location, path;                    // as the agent gives them
        String place, archive, name, slice = {};  // what comes of them
        uint64_t offset = 0;
    } cases[] = {
        {2, u"", u"smb://nas/b/site.qxfx", u"smb://nas/b/", u"smb://nas/b/site.qxfx", u"site"},
        {2, u"", u"//nas/b/site.qxfx", u"//nas/b/", u"//nas/b/site.qxfx", u"site"},
        {2, u"", u"\\\\nas\\b\\site.qxfx", u"\\\\nas\\b\\", u"\\\\nas\\b\\site.qxfx", u"site"},
        {2, u"", u"smb://A\\b:c@nas/d%20/e.qxfx", u"smb://A\\b:c@nas/d%20/",
         u"smb://A\\b:c@nas/d%20/e.qxfx", u"e"},
        {1, u"", u"/b/a\\b.qxfx", u"/b/", u"/b/a\\b.qxfx", u"a\\b"},
        {5, u"/b", u"/x/site.qxfx", u"/b", u"/x/site.qxfx", u"site"},
        {6, u"/b", u"tape", u"tape", u"tape", u"tape"},
        {6, u"/b", u"", u"new format", u"new format", u"new format"},
        {7, u"bsp://nas/b#arl:/x", u"", u"bsp://nas/b", u"bsp://nas/b#archive", u"archive",
         u"archive"},
        {7, u"bsp://nas/b#x", u"", u"bsp://nas/b#x", u"bsp://nas/b#x#archive", u"archive",
         u"archive"},
        {7, u"/b", u"", u"bsp://localhost/store", u"bsp://localhost/store#archive", u"archive",
         u"archive"},
        {9, u"avfs:/online", u"avfs:/online?stream=a.b&slice_offset=70", u"avfs:/online",
         u"avfs:/online?stream=a.b&slice_offset=70", u"a", u"", 70},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        Agent agent;
        agent.uri_type = URI_ARCHIVE;
        agent.location.Descriptor.Type = c.type;
        agent.location.Uri = c.location;
        agent.path = c.path;
        const auto resolver = CreateUriResolver(agent, AtArchive(u"asked"));
        EXPECT_EQ(resolver->GetArchivePlaceUri(), c.place);
        EXPECT_EQ(resolver->GetArchiveUri(), c.archive);
        EXPECT_EQ(resolver->GetArchiveFileName(), c.name);
        EXPECT_EQ(resolver->GetSliceUri(), c.slice.empty() ? u"asked" : c.slice);
        EXPECT_EQ(resolver->GetSliceOffset(), c.offset);
        EXPECT_EQ(resolver->IsRemoteArchive(), c.type == 7);
        EXPECT_EQ(resolver->IsCloudArchive(), c.type == 9);
    }
}

TEST(ResolveUri, ChoosesTheNewestBackupAtATime) {
    Agent agent;
    agent.uri_type = URI_ARCHIVE;
    agent.location.Descriptor.Type = 7;
    const std::pair<uint64_t, const char16_t*> cases[] = {
        {50, u"archive"}, {200, u"200"}, {250, u"200"}, {400, u"300"}, {~0ull, u"300"}};
    for (const auto& [time, slice] : cases)
        EXPECT_EQ(CreateUriResolver(agent, AtArchive(u"asked", time))->GetSliceUri(), slice);
}

TEST(ResolveUri, KnowsTheApplicationsOfSomeArchivesByTheirKind) {
    Agent agent;
    agent.archive.Kind = 7;
    const auto resolver = CreateUriResolver(agent, kSlice);
    EXPECT_TRUE(resolver->HasApplication("BC3DA61F-A909-4A22-852E-81B3D92A4B94"));
    EXPECT_FALSE(resolver->IsAaibArchive());
    EXPECT_TRUE(resolver->IsArchive3Format());

    agent.is_direct = true;
    agent.questions.clear();
    EXPECT_EQ(CreateUriResolver(agent, kSlice)->GetArchiveName(), u"site");
    EXPECT_THAT(agent.questions, ElementsAre("GetSliceId", "GetArchiveReference",
                                             "FindLocationByUri", "ResolveBackupPath"));
}

TEST(ResolveUri, StopsAtTheFirstFailure) {
    const std::pair<const char*, uint32_t> cases[] = {
        {"GetSliceId", Messages::CannotResolveBackupUri.code},
        {"FindArchives", Messages::CannotResolveArchiveUri.code},
        {"GetSliceInfos", Messages::CannotResolveBackupUri.code},
        {"FindLocationByUri", Messages::CannotResolveArchiveUri.code},
        {"ResolveBackupPath", Messages::CannotResolveArchiveUri.code},
    };
    for (const auto& [question, code] : cases) {
        Agent agent;
        agent.failing = question;
        const Error error = ThrownError([&] { CreateUriResolver(agent, kSlice); });
        EXPECT_EQ(error.GetCode(), code) << question;
        EXPECT_EQ(error.GetReason().GetCode(), kRefused);
        EXPECT_EQ(agent.questions.back(), question);
    }

    Agent agent;
    const auto fail = [&](const SliceLocation& location) {
        const Error error = ThrownError([&] { CreateUriResolver(agent, location); });
        EXPECT_THAT(Common::Utf8FromUtf16(Common::ErrorToText(error)), Not(HasSubstr("secret")));
        return error.GetCode();
    };
    for (const SliceLocation& unclear :
         {SliceLocation{}, AtArchive(u""), SliceLocation{u"a", u"a", {}, {}, {}}}) {
        agent.questions.clear();
        EXPECT_EQ(fail(unclear), Messages::CannotResolveArchiveUri.code);
        EXPECT_THAT(agent.questions, ElementsAre());
    }
    agent.path = u"smb://anna:secret@nas/";
    EXPECT_EQ(fail(kSlice), 0x15D0151u) << "it names no archive";
    agent.archive.Kind = 1;
    agent.location.Descriptor.Type = 8;
    EXPECT_EQ(fail(kSlice), Messages::LocationTypeNotSupported.code);
    agent.uri_type = 1;
    EXPECT_EQ(fail(kSlice), Messages::CannotResolveArchiveUri.code);
}

TEST(ResolveUri, TakesAPathWithoutTheAgentsManagers) {
    Agent agent;
    agent.missing = kArchiveBrowserId;
    const auto resolver = CreateUriResolver(agent, AtArchive(u"/backups/site.QXFX"));
    EXPECT_EQ(resolver->GetArchivePlaceUri(), u"/backups");
    EXPECT_EQ(resolver->GetArchiveName(), u"site.QXFX");
    EXPECT_EQ(resolver->GetArchiveFileName(), u"site.QXFX");
    EXPECT_TRUE(resolver->IsArchive3Format());
    EXPECT_EQ(CreateUriResolver(agent, AtArchive(u"C:\\b\\a"))->GetArchivePlaceUri(), u"C:\\b");

    const auto fail = [&](const SliceLocation& location) {
        return ThrownError([&] { CreateUriResolver(agent, location); }).GetCode();
    };
    for (const char16_t* uri : {u"a.qxf", u"/a.qxf", u"/backups/"})
        EXPECT_EQ(fail(AtArchive(uri)), Messages::CannotResolveArchiveUri.code);
    EXPECT_EQ(fail(kSlice), Messages::ComponentLacksInterface.code);

    agent.missing = LocationManagement::kLocationManagerId;
    EXPECT_EQ(fail(AtArchive(u"/backups/a")), Messages::CannotResolveArchiveUri.code)
        << "the agent knows it";

    // An agent of old has no service for URIs.
    agent.missing = 0;
    agent.version = 6;
    agent.archive.Kind = 1;
    EXPECT_EQ(CreateUriResolver(agent, AtArchive(u"asked"))->GetArchiveUri(),
              u"/backups/site.qxfx");
}

}  // namespace
}  // namespace VizOdiziv
