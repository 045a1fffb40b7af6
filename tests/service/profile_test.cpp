#include "service/profile.h"

#include <gmock/gmock.h>

#include <array>
#include <bit>

#include "core/common/find_component.h"
#include "service/protected_value.h"
#include "support/agent_data.h"
#include "support/thrown_error.h"

namespace AccessManagement {
namespace {

using Common::Error;
using Common::Guid;
using testing::ElementsAre;

const Guid kUser = Common::ParseGuidOrNull("11111111-2222-3333-4444-555555555555");
const Guid kOther = Common::ParseGuidOrNull("99999999-2222-3333-4444-555555555555");

// The agent's own store, with the given lines in its file.
class ProfileTest : public testing::Test {
protected:
    void Write(const std::string& lines, mode_t mode = 0600) {
        agent_.Write("profiles", lines, mode);
    }

    AgentData agent_;
    const ProfileAccess access_ = GetProfileAccess(agent_.components);
};

TEST_F(ProfileTest, FindsCredentialsByProfileKindAndKey) {
    const Facade::PersistentProfile user(kUser, access_);
    const Facade::SystemProfile system(access_);
    ProfileCredentials found{u"as", u"before"};
    EXPECT_FALSE(user.AccessUserProfile(5, u"smb://nas/a b", found)) << "there is no file yet";

    Write(kUser.ToString() + "\t5\tsmb://nas/a b\tJörg\ttwo words\n" +
          "system\t6\t_any_archive_\t\tsecret\n");
    EXPECT_FALSE(user.AccessUserProfile(6, u"smb://nas/a b", found));
    EXPECT_FALSE(user.AccessUserProfile(5, u"smb://nas/a", found));
    EXPECT_FALSE(user.AccessUserProfile(5, u"smb://nas/a b\tJörg", found)) << "not the password";
    EXPECT_FALSE(system.AccessUserProfile(5, u"smb://nas/a b", found));
    EXPECT_EQ(found.Password, u"before");
    ASSERT_TRUE(user.AccessUserProfile(5, u"smb://nas/a b", found));
    EXPECT_EQ(found.UserName, u"Jörg");
    EXPECT_EQ(found.Password, u"two words");
    EXPECT_EQ(system.AccessUserProfileOrDefault(6, u"_any_archive_", found).Password, u"secret");
    EXPECT_EQ(system.AccessUserProfileOrDefault(7, u"_any_archive_", found).UserName, u"Jörg");
}

TEST_F(ProfileTest, ReadsProtectedValues) {
    Write("protected\t14\tClient\tvalue\t1\n");
    EXPECT_EQ(CallWithProtectedStorageError(access_, 14, u"Client"), "value\t1");

    const Error error = ThrownError([&] { CallWithProtectedStorageError(access_, 15, u"Client"); });
    EXPECT_EQ(error.GetCode(), 0x276000Au);
    EXPECT_NE(error.GetReason().GetCode(), 0u);
}

TEST_F(ProfileTest, ResolvesLogonsThatStandForWhatTheAgentKeeps) {
    Write("system\t5\tnas\tanna\tsecret\n");
    auto& resolver =
        Common::GetComponent<CredentialsResolverManager>(agent_.components, kProfilesId);
    Common::Credentials found;
    EXPECT_FALSE(resolver.Resolve({u"\2nas", u""}, found));
    EXPECT_EQ(found, (Common::Credentials{u"anna", u"secret"}));
    EXPECT_FALSE(resolver.Resolve({u"nas", u"other"}, found));
    EXPECT_EQ(found, (Common::Credentials{u"nas", u"other"}));
    EXPECT_TRUE(resolver.Resolve({u"\2none", u""}, found));
}

TEST_F(ProfileTest, TrustsNoFileThatOthersCanRead) {
    Write("protected\t14\tClient\tvalue\n", 0640);
    ProfileCredentials found;
    const Error error = ThrownError(
        [&] { Facade::SystemProfile(access_).AccessUserProfile(6, u"_any_archive_", found); });
    EXPECT_EQ(error.GetCode(), 0x2760003u);
    EXPECT_THAT(Common::ToString(error.GetReason().GetMessage()),
                testing::HasSubstr(agent_.folder + "/profiles"));
    EXPECT_THROW(CallWithProtectedStorageError(access_, 14, u"Client"), Error);
}

TEST_F(ProfileTest, RefusesANullProfile) {
    const Error error = ThrownError([&] { Facade::PersistentProfile({}, access_); });
    EXPECT_EQ(error.GetCode(), 0x2760006u);
    EXPECT_THAT(Common::ToString(error.GetMessage()),
                testing::HasSubstr("'00000000-0000-0000-0000-000000000000'"));
}

// Tells what reached it.
class Agent final : public ProfileVault, public ProfileView {
public:
    Error Modify1(const CallerIdentity&, const ProfileKey& key, const void*,
                  ProfileRecord&) override {
        EXPECT_EQ(key.Key, kOther);
        calls.push_back("vault " + key.Profile.ToString().substr(0, 2));
        return vault_error;
    }
    void Modify1(const CallerIdentity&, const Guid& profile, const void* input,
                 ProfileRecord& result) override {
        calls.push_back("view " + profile.ToString().substr(0, 2));
        result.Text3 = static_cast<const char16_t*>(input);
    }
    void Modify1OfSystem(const CallerIdentity&, const void*, ProfileRecord&) override {
        calls.push_back("system");
    }
    void ReadProtectedValue(const CallerIdentity& caller, uint32_t, const Common::String&, uint8_t&,
                            std::string&) override {
        EXPECT_TRUE(caller.ExecutableFolder.ends_with(u'/'));
        EXPECT_EQ(caller.ModuleFolder, caller.ExecutableFolder) << "the tests link the module";
        location_id = caller.LocationId;
    }
    void Find(const CallerIdentity&, const Guid& profile, uint32_t, const Common::String&,
              bool& found, ProfileCredentials&) override {
        calls.push_back("find " + profile.ToString().substr(0, 2));
        found = true;
    }
    void FindBySecondaryId(const CallerIdentity&, const Guid& id, uint32_t,
                           const Common::String& key, bool& found, ProfileCredentials&) override {
        calls.push_back("find second " + id.ToString().substr(0, 2));
        found = key == u"second";
    }
    void FindOfSystem(const CallerIdentity&, uint32_t, const Common::String&, bool&,
                      ProfileCredentials&) override {
        calls.push_back("find system");
    }

    std::vector<std::string> calls;
    uint64_t location_id = 0;
    Error vault_error;
};

TEST(UserProfile, AsksThoseWhoKeepTheEntry) {
    Agent agent;
    const ProfileAccess access{agent, agent};
    const Facade::UserProfile none({}, {}, access), both(kUser, kOther, access),
        user(kUser, {}, access), system(kSystemProfileId, {}, access);
    const auto calls = [&] { return std::exchange(agent.calls, {}); };

    ProfileCredentials found;
    EXPECT_FALSE(none.AccessUserProfile(5, u"second", found));
    EXPECT_THAT(calls(), ElementsAre());
    EXPECT_TRUE(both.AccessUserProfile(5, u"second", found));
    EXPECT_THAT(calls(), ElementsAre("find second 99"));
    EXPECT_TRUE(both.AccessUserProfile(5, u"first", found));
    EXPECT_THAT(calls(), ElementsAre("find second 99", "find 11"));
    EXPECT_FALSE(Facade::SystemProfile(access).AccessUserProfile(5, u"first", found));
    EXPECT_THAT(calls(), ElementsAre("find system"));

    EXPECT_EQ(user.ModifyOperation1(u"input", {}).Text3, u"input");
    user.ModifyOperation1(u"", kOther);
    system.ModifyOperation1(u"", {});
    system.ModifyOperation1(u"", kOther);
    EXPECT_THAT(calls(), ElementsAre("view 11", "vault 11", "system", "vault 23"));

    agent.vault_error = Error(7);
    const Error refused = ThrownError([&] { user.ModifyOperation1(u"", kOther); });
    EXPECT_EQ(refused.GetCode(), 0x2760002u);
    EXPECT_EQ(refused.GetReason().GetCode(), 7u);
    const Error unsupported = ThrownError([&] { user.ModifyOperation4(u"", kOther); });
    EXPECT_EQ(unsupported.GetCode(), 0x2760007u) << "without a secondary id";

    EXPECT_EQ(user.GetScopedId(kOther).ToString(), "88888888-0000-0000-0000-000000000000");
    EXPECT_EQ(system.GetScopedId(kOther), kSystemProfileId);

    const Common::Here here;
    CallWithProtectedStorageError(access, 14, u"", here);
    EXPECT_EQ(agent.location_id, Common::SourceLocation(here).id);
}

// The agent calls by position.
template <class Function>
intptr_t PositionOf(Function function) {
    return std::bit_cast<std::array<intptr_t, 2>>(function)[0] / sizeof(void*);
}

TEST(ProfileView, HasItsOperationsWhereTheAgentHasThem) {
    EXPECT_EQ(PositionOf(&ProfileView::Find), 6);
    EXPECT_EQ(PositionOf(&ProfileView::Find2OfSystem), 10);
    EXPECT_EQ(PositionOf(&ProfileView::Modify1), 17);
    EXPECT_EQ(PositionOf(&ProfileView::Modify3), 20);
    EXPECT_EQ(PositionOf(&ProfileView::Modify1OfSystem), 22);
    EXPECT_EQ(PositionOf(&ProfileView::Modify3OfSystem), 25);
    EXPECT_EQ(PositionOf(&ProfileView::Modify4), 27);
    EXPECT_EQ(PositionOf(&ProfileView::Modify5), 29);
    EXPECT_EQ(PositionOf(&ProfileVault::Modify3), 5);
    EXPECT_EQ(PositionOf(&ProfileVault::Modify5), 9);
}

}  // namespace
}  // namespace AccessManagement
