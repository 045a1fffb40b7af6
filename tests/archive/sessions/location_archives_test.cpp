/*
 * Checks access to the archives of a folder through the agent's components: which storages are
 * opened, and which files go when an archive is deleted. The fixture reaches an archive by folder
 * and name until TakeData swaps the strategy for one over data that is already open; OpenPlace and
 * Open use whichever is current. The deletion tests compare the names of all files left in the
 * folder, so a neighbour deleted by mistake shows as well as a file left behind.
 */
#include "archive/sessions/location_archives.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "archive/items/open_parameters.h"
#include "archive/storages/choose_storage.h"
#include "core/text/strict_utf8.h"
#include "platform/agent/folder_location.h"
#include "support/agent_data.h"
#include "support/storage_session.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

namespace fs = std::filesystem;
using Common::String;
using Names = std::set<std::string>;

constexpr uint32_t kNewFormat = MODE_FLAG_NEW_FORMAT;

class ComponentAccess : public testing::Test {
protected:
    std::unique_ptr<ArchivePlace> OpenPlace(uint32_t mode) {
        return strategy_->GetArchivePlaceAccessorFactory()->CreateAccessor()->Open(
            name_, mode, {}, nullptr, nullptr);
    }
    // Adds the new format flag for the place and the storage factory, but not for the session,
    // which works on the first storage alone.
    std::unique_ptr<StorageSession> Open(uint32_t mode) {
        const std::shared_ptr place = OpenPlace(mode | kNewFormat);
        const auto storages =
            strategy_->GetStorageFactory()->Create(place, name_, mode | kNewFormat, {});
        return std::make_unique<StorageSession>(place, mode, storages.at(0));
    }
    // Takes archive data that is open in place of the folder, under any name.
    void TakeData(const String& file) {
        name_ = u"mine";
        strategy_ = environment_->CreateArchivePlaceAccessStrategy(
            std::shared_ptr(OpenFolderLocation(archive_.Path())->OpenArchiveData(file)), true);
    }
    // The content is just the name, which is enough where only names are compared.
    void AddFile(const std::string& name) { std::ofstream(archive_.Path() / name) << name; }
    Names GetFiles() {
        Names names;
        for (const auto& entry : fs::directory_iterator(archive_.Path()))
            names.insert(entry.path().filename());
        return names;
    }

    // Declared before the strategy, so the folder exists when the strategy is made and outlives
    // it.
    const TemporaryFolder archive_;
    AgentData agent_data_;
    const std::shared_ptr<RawArchiveAccessEnvironment> environment_ =
        CreateRawArchiveAccessOverComponents(agent_data_.components, CreateStandardStorageFactory(),
                                             CreateDefaultMessengerFactory(),
                                             LockMode::ArchiveManager);
    String name_ = u"site";
    std::shared_ptr<ArchivePlaceAccessStrategy> strategy_ =
        environment_->CreateArchivePlaceAccessStrategy(Common::ConvertFromUtf8(archive_.Path()),
                                                       {});
};

TEST_F(ComponentAccess, OpensEachStorageOnce) {
    // The set alone would hide a storage that comes twice, hence the check of each insert.
    Names names;
    const std::shared_ptr<ArchivePlace> place = OpenPlace(MODE_APPEND);
    for (const ItemStorage& storage :
         strategy_->GetStorageFactory()->Create(place, u"site", MODE_APPEND, {}))
        EXPECT_TRUE(names.insert(Common::Utf8FromUtf16(storage.Name)).second) << *names.begin();
    EXPECT_EQ(names, (Names{"SqliteRanked", "Incremental"}));
}

TEST_F(ComponentAccess, DeletesWholeArchives) {
    // Names close to those of the archive's own files, which must survive its deletion.
    const Names others = {"site", "site.QXFX", "site.meta", "site1.qxf", "site1.qxf.meta"};
    for (const std::string& name : others) AddFile(name);
    // The pass without open data has to come first, as TakeData replaces the strategy for the rest
    // of the test.
    for (const bool is_data_open : {false, true}) {
        SCOPED_TRACE(is_data_open);
        const auto session = Open(MODE_APPEND);
        session->Write(MakeBackup(1));
        session->Commit();
        AddFile("site.qxf~.meta");  // of a deletion that broke off
        if (is_data_open) TakeData(u"site.qxf");
        {
            const auto session = Open(MODE_APPEND);
            session->Write(MakeBackup(2));
            session->Commit();
        }
        EXPECT_EQ(Open(MODE_READ)->Describe(), DescribeBackups(BackupTimes{1, 2}));
        EXPECT_TRUE(OpenPlace(MODE_MODIFY | kNewFormat)->DeleteAll());
        EXPECT_EQ(GetFiles(), others);
    }
}

TEST_F(ComponentAccess, LeavesArchivesThatItCannotOpen) {
    // The files stay for the next pass: the second time the folder holds site.qxf, site.qxfx and
    // site.QXFX, and all three must be left.
    for (const std::string name : {"site.qxfx", "site.QXFX"}) {
        SCOPED_TRACE(name);
        AddFile("site.qxf");
        AddFile(name);
        const Names files = GetFiles();
        TakeData(Common::ConvertFromUtf8(name));
        const auto place = OpenPlace(MODE_MODIFY);
        EXPECT_EQ(ThrownError([&] { place->DeleteAll(); }).GetCode(), 0x15E0028u);
        EXPECT_EQ(GetFiles(), files);
    }
}

// If .com were cut off like an extension, the archive would pass for site, and site.qxf and
// site.qxf.meta would be deleted.
TEST_F(ComponentAccess, TakesANameWithADotForWhatItIs) {
    const Names files = {"site.com", "site.qxf", "site.qxf.meta"};
    for (const std::string& name : files) AddFile(name);
    TakeData(u"site.com");
    OpenPlace(MODE_MODIFY | kNewFormat)->DeleteAll();
    EXPECT_EQ(GetFiles(), files);
}

}  // namespace
}  // namespace VizOdiziv
