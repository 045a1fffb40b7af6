/*
 * Covers the helpers that derive settings from archive parameters and build those parameters from
 * other structures. Some answer from the optional write options or from a tree of named options,
 * with a fallback where nothing is set. Others assemble a location, asking a resolver for its
 * credentials, or gather what reading needs from the access settings.
 */
#include "archive/items/open_parameters.h"

#include <gtest/gtest.h>

#include "agent/access_management.h"
#include "dto/restore_request.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

TEST(ArchiveOpenParameters, TellHowDataIsCompressed) {
    // With version 8, levels 0, 1 and 2 become 1, 2 and 4. Level 0 becomes 0 for version 1, while
    // level 3 gives 10 even there. An unknown level such as 7 is treated like level 1, and
    // IsUncompressed overrides the level with 0.
    const struct {
        uint32_t level, archive_version;
        bool is_uncompressed;
        uint32_t expected;
    } cases[] = {{0, 8, false, 1}, {0, 2, false, 1},  {0, 1, false, 0}, {1, 8, false, 2},
                 {2, 8, false, 4}, {3, 1, false, 10}, {7, 8, false, 2}, {3, 8, true, 0}};
    for (const auto& c : cases) {
        ArchiveOpenParameters parameters;
        WriteOptions& options = parameters.WriteOptions.emplace();
        options.CompressionLevel.Level = c.level;
        options.IsUncompressed = c.is_uncompressed;
        parameters.ArchiveVersion = c.archive_version;
        EXPECT_EQ(GetWriteCompressionLevel(parameters), c.expected)
            << c.level << ' ' << c.archive_version;
    }
    // Without write options the result is the same as for level 1.
    EXPECT_EQ(GetWriteCompressionLevel({}), 2u);
}

TEST(ArchiveOpenParameters, HaveNamedOptions) {
    PropertyTree options;
    // An empty tree yields the defaults; 8388608 is 8 * 1024 * 1024.
    EXPECT_EQ(GetRestoreItemsFrameSize(options), 1000u);
    EXPECT_EQ(GetBackupBatchQueueLimit(options), 16u);
    EXPECT_EQ(GetBackupBatchSizeLimit(options), 8388608u);
    EXPECT_FALSE(GetOpenRealSlice(options));

    options["RestoreItemsFrameSize"] = String(u"250");
    // A guid has no numeric form. An option that is present but unusable must raise an error, not
    // fall back to the default of 16.
    options["BackupBatchQueueLimit"] = Common::Guid();
    // 2^32 is the first value that doesn't fit in 32 bits, so the limit has to stay 64 bits wide
    // on its way in and out.
    SetBackupBatchSizeLimit(options, uint64_t{1} << 32);
    SetOpenRealSlice(options, true);
    SetApplicationID(options, "é");
    EXPECT_EQ(GetRestoreItemsFrameSize(options), 250u);
    EXPECT_EQ(ThrownError([&] { GetBackupBatchQueueLimit(options); }).GetCode(), 0x15E0002u);
    EXPECT_EQ(GetBackupBatchSizeLimit(options), uint64_t{1} << 32);
    EXPECT_TRUE(GetOpenRealSlice(options));
    EXPECT_EQ(options["ApplicationID"], PropertyValueType(String(u"é")));
}

TEST(ArchiveOpenParameters, TellProtectionAndId) {
    ArchiveOpenParameters parameters;
    EXPECT_FALSE(IsArchivePasswordProtected(parameters));
    EXPECT_FALSE(GetBackupId(parameters));

    WriteOptions& options = parameters.WriteOptions.emplace();
    // Write options whose BackupId was not set still count as having no id.
    EXPECT_FALSE(GetBackupId(parameters));
    options.Backup.BackupId = {1};
    EXPECT_EQ(GetBackupId(parameters), Common::Guid{1});

    EXPECT_FALSE(IsArchivePasswordProtected(parameters));
    options.ArchiveProtection.UsePassword = true;
    EXPECT_TRUE(IsArchivePasswordProtected(parameters));
    // The password flag alone isn't enough: with algorithm 0 the archive counts as unprotected
    // although UsePassword is still true.
    options.ArchiveProtection.Algorithm = 0;
    EXPECT_FALSE(IsArchivePasswordProtected(parameters));
}

struct Resolver final : AccessManagement::CredentialsResolverManager {
    Error Resolve(const AccessManagement::Logon& logon, Common::Credentials& credentials) override {
        // Failure is reported by the return value, with the credentials left as they were.
        // MakeArchiveLocation has to turn it into an exception with the same code.
        if (logon.UserName != u"2anna") return Error(0x40014);
        credentials = {u"anna", u"secret"};
        return Error();
    }
};

TEST(MakeArchiveLocation, AsksTheAgentForCredentials) {
    Resolver resolver;
    Vuva::Restore::SliceAccess access;
    access.SetUri(u"file:/backups/site?slice=1");
    access.SetPassword(u"open");
    // No location credentials are set, so the result is empty and no error arises, although this
    // resolver refuses any name but u"2anna".
    EXPECT_EQ(MakeArchiveLocation(access, resolver).LocationCredentials, Common::Credentials());

    access.SetLocationCredentials({u"2anna", u""});
    const SliceLocation location = MakeArchiveLocation(access, resolver);
    EXPECT_EQ(location.SliceUri, u"file:/backups/site?slice=1");
    // The URI is taken whole as the slice's, query part included; the archive's URI and the slice
    // time stay unset.
    EXPECT_FALSE(location.ArchiveUri || location.SliceTime);
    EXPECT_EQ(location.Password, u"open");
    EXPECT_EQ(location.LocationCredentials, (Common::Credentials{u"anna", u"secret"}));

    access.SetLocationCredentials({u"2bob", u""});
    EXPECT_EQ(ThrownError([&] { MakeArchiveLocation(access, resolver); }).GetCode(), 0x40014u);
}

TEST(MakeReadParameters, TakesWhatReadingNeeds) {
    ArchiveAccessSettings settings;
    settings.Location.Password = u"open";
    settings.Configuration.ErrorHandling.ReattemptsCount = 7;
    settings.Configuration.Additional.FtpConfiguration.ServerCommandPort = 2121;
    // The flag and the offset 5 come back as OpenFlag and SliceOffset. WriteOptions must stay
    // empty, since other helpers take their presence into account.
    const ArchiveOpenParameters parameters = MakeReadParameters(settings, true, 5);
    EXPECT_TRUE(parameters.OpenFlag);
    EXPECT_FALSE(parameters.WriteOptions);
    const ReadOptions& options = parameters.ReadOptions.value();
    EXPECT_EQ(options.Password, u"open");
    EXPECT_EQ(options.ErrorHandling.ReattemptsCount, 7u);
    EXPECT_EQ(options.FtpConnection.value().ServerCommandPort, 2121u);
    EXPECT_EQ(options.SliceOffset, 5u);
}

TEST(IsArchive3Format, ReadsANumber) {
    // Text that is empty or no number means false here and must not throw.
    for (const auto& [value, expected] :
         std::map<String, bool>{{u"1", true}, {u"0", false}, {u"", false}, {u"yes", false}})
        EXPECT_EQ(IsArchive3Format({{u"archive3format", value}}), expected);
    EXPECT_FALSE(IsArchive3Format({}));
}

}  // namespace
}  // namespace VizOdiziv
