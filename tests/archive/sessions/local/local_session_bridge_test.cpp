/*
 * Drives a local session bridge through opening, batches and closing, and compares what its
 * storages and its place are told with expected lists. The fixture is itself the accessor and the
 * storage factory that the bridge is given, so opening a bridge comes back to the fixture, which
 * hands out a memory place and the storages of storages_. Both note their calls in one journal,
 * which makes the order between them visible. Tests set storages_, is_tape_ and parameters_ before
 * they open a bridge, as these are read at that moment.
 */
#include "archive/sessions/local/local_session_bridge.h"

#include <gmock/gmock.h>

#include "archive/items/archive_session_info.h"
#include "archive/items/messages.h"
#include "archive/items/open_parameters.h"
#include "archive/places/messages.h"
#include "archive/sessions/local/messages.h"
#include "core/file/messages.h"
#include "support/chained_storage.h"
#include "support/memory_place.h"
#include "support/recording_storage.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using testing::ElementsAre;
using testing::ElementsAreArray;

// The code with which the bridge answers a broken precondition, such as a deletion before Open.
constexpr uint32_t kExpressionFailed = 0x15D001F;

// What the storages and the place of an archive are told, in its order.
struct Journal {
    std::function<void(const std::string& call)> OnCall;  // may throw what the call is to throw
    std::vector<std::string> Calls;

    // Records the call before OnCall may throw, so a call that fails is still in Calls.
    void Note(const std::string& call) {
        Calls.push_back(call);
        if (OnCall) OnCall(call);
    }
};

// Wraps a memory place but plays the deletion coordinator itself, so that metadata updates,
// commits and closing land in the journal.
class JournalPlace final : public ArchivePlaceDelegate, public DeletionCoordinator {
public:
    JournalPlace(std::shared_ptr<ArchivePlace> place, Journal& journal, bool is_tape)
        : ArchivePlaceDelegate(std::move(place)), journal_(journal), is_tape_(is_tape) {}

    std::shared_ptr<Backup::LocationTraits> GetLocationTraits() override {
        struct Tape final : Backup::LocationTraits {
            bool IsTape() override { return true; }
            bool IsNewFormatLocation() override { return false; }
            bool SupportsOnlyNewFormat() override { return false; }
        };
        return is_tape_ ? std::make_shared<Tape>() : nullptr;
    }
    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override { return nullptr; }
    std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() override {
        return Borrow<DeletionCoordinator>(*this);
    }
    bool IsMetadataUpdateRequired() override { return true; }
    void StartMetadataUpdate() override { journal_.Note("StartMetadataUpdate"); }
    // Spells the arguments into the entry: a session id adds " backup" and save == false adds "
    // unsaved", so Commit(std::nullopt, false) is noted as "Commit unsaved".
    void Commit(const std::optional<Common::Guid>& session_id, bool save) override {
        journal_.Note(std::string("Commit") + (session_id ? " backup" : "") +
                      (save ? "" : " unsaved"));
    }
    void Close() override { journal_.Note("Close place"); }

private:
    Journal& journal_;
    const bool is_tape_;
};

// An archive in memory, and all that a session needs to open it.
class LocalSessionBridge : public testing::Test,
                           public ArchivePlaceAccessor,
                           public StorageFactory {
protected:
    LocalSessionBridge() {
        const auto storage = std::make_shared<RecordingStorage>();
        storage->OnCall = [this](const std::string& call) { journal_.Note(call); };
        storages_ = {{u"store", nullptr, storage, {}}};
    }

    // Builds a bridge that is not open yet. CreateAccessor has to give away a unique_ptr, which
    // would delete the fixture if it pointed there, so it gives a Forwarder that merely refers to
    // the fixture.
    std::shared_ptr<ArchiveSessionBridge> Create() {
        struct Factory final : ArchivePlaceAccessorFactory {
            explicit Factory(ArchivePlaceAccessor& accessor) : Accessor(accessor) {}
            std::unique_ptr<ArchivePlaceAccessor> CreateAccessor() override {
                struct Forwarder final : ArchivePlaceAccessor {
                    explicit Forwarder(ArchivePlaceAccessor& accessor) : Accessor(accessor) {}
                    std::unique_ptr<ArchivePlace> Open(
                        const String& name, uint32_t mode, const ArchiveOpenParameters& parameters,
                        const std::shared_ptr<Canceller>& canceller,
                        const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>& deleter)
                        override {
                        return Accessor.Open(name, mode, parameters, canceller, deleter);
                    }
                    ArchivePlaceAccessor& Accessor;
                };
                return std::make_unique<Forwarder>(Accessor);
            }
            ArchivePlaceAccessor& Accessor;
        };
        return CreateLocalArchiveSessionBridge(CreateTrivialArchivePlaceAccessEnvironment(
            std::make_shared<Factory>(*this), Borrow<StorageFactory>(*this)));
    }
    std::shared_ptr<ArchiveSessionBridge> Open(uint32_t mode) {
        const auto bridge = Create();
        bridge->Open(u"site", mode, parameters_);
        return bridge;
    }
    // Gives the code of the error, or 0 if the archive opens.
    uint32_t GetOpenFailure(uint32_t mode = MODE_APPEND) {
        return ThrownError([&] { Open(mode); }).GetCode();
    }

    // Called through the environment when a bridge opens. Gives a new memory place each time,
    // opened for appending whatever mode was asked for, and keeps the deleter so that a test can
    // request deletions itself.
    std::unique_ptr<ArchivePlace> Open(
        const String&, uint32_t, const ArchiveOpenParameters&, const std::shared_ptr<Canceller>&,
        const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>& deleter) override {
        deleter_ = deleter;
        return std::make_unique<JournalPlace>(
            OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND), journal_, is_tape_);
    }
    // Gives out copies of storages_ in which each writer is a new shared_ptr that does not own its
    // object. Its deleter runs when the last user lets go of the writer and merely notes "storage
    // goes"; the object still belongs to storages_ and can be inspected by the test.
    std::vector<ItemStorage> Create(const std::shared_ptr<ArchivePlace>&, const String&, uint32_t,
                                    const ArchiveOpenParameters&) override {
        std::vector<ItemStorage> storages = storages_;
        // The deleter writes to Calls directly, since Note may throw and a deleter must not.
        for (ItemStorage& storage : storages)
            if (storage.Writer)
                storage.Writer = {storage.Writer.get(),
                                  [this](auto*) { journal_.Calls.push_back("storage goes"); }};
        return storages;
    }

    Journal journal_;
    std::vector<ItemStorage> storages_;
    bool is_tape_ = false;
    ArchiveOpenParameters parameters_;
    std::shared_ptr<ArchiveManagement::RealArchiveDeleter> deleter_;
};

// Whatever fails, the storage is released before the place is closed, and each of the two happens
// exactly once.
TEST_F(LocalSessionBridge, ClosesThePlaceWhateverHappens) {
    const Error full(Messages::DiskFull), damage(Messages::CannotWriteFile);
    const std::vector<std::string> committed{
        "Save",          "StartMetadataUpdate", "Close, updating metadata",
        "Commit backup", "storage goes",        "Close place"};
    // For a backup, an error of Save or of the commit is thrown, but an error of closing the place
    // after the commit is not; without a commit it is. A deletion commits without a session id and
    // copes with a full disk: if StartMetadataUpdate fails, the storage closes without updating
    // metadata and the place commits unsaved; if Commit fails, it is repeated unsaved. Damage
    // while the storage closes is thrown, and nothing is committed.
    const struct {
        const char* what;
        uint32_t mode;
        bool is_committed;
        // Compared with the whole entry, so "Commit" does not match "Commit unsaved" and the
        // second attempt goes through.
        std::string failing_call;
        Error failure;
        uint32_t expected_error;
        std::vector<std::string> expected;
    } cases[] = {
        {"commit", MODE_APPEND, true, "", {}, 0, committed},
        {"roll-back", MODE_APPEND, false, "", {}, 0, {"storage goes", "Close place"}},
        {"reading", MODE_READ, true, "", {}, 0, {"storage goes", "Close place"}},
        {"an error of a storage",
         MODE_APPEND,
         true,
         "Save",
         damage,
         damage.GetCode(),
         {"Save", "storage goes", "Close place"}},
        {"an error of the commit", MODE_APPEND, true, "Commit backup", full, full.GetCode(),
         committed},
        {"one behind it", MODE_APPEND, true, "Close place", damage, 0, committed},
        {"one without a commit",
         MODE_APPEND,
         false,
         "Close place",
         damage,
         damage.GetCode(),
         {"storage goes", "Close place"}},
        {"a deletion",
         MODE_MODIFY,
         true,
         "",
         {},
         0,
         {"Save", "StartMetadataUpdate", "Close, updating metadata", "Commit", "storage goes",
          "Close place"}},
        {"one on a full disk",
         MODE_MODIFY,
         true,
         "StartMetadataUpdate",
         full,
         0,
         {"Save", "StartMetadataUpdate", "Close", "Commit unsaved", "storage goes", "Close place"}},
        {"one that fills it",
         MODE_MODIFY,
         true,
         "Commit",
         full,
         0,
         {"Save", "StartMetadataUpdate", "Close, updating metadata", "Commit", "Commit unsaved",
          "storage goes", "Close place"}},
        {"one that fails",
         MODE_MODIFY,
         true,
         "Close, updating metadata",
         damage,
         damage.GetCode(),
         {"Save", "StartMetadataUpdate", "Close, updating metadata", "storage goes",
          "Close place"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Drops the calls and the hook of the previous case, whose bridge is gone by now and can
        // add nothing more.
        journal_ = {};
        journal_.OnCall = [&](const std::string& call) {
            if (call == c.failing_call) throw Error(c.failure);
        };
        const auto bridge = Open(c.mode);
        EXPECT_EQ(ThrownError([&] { bridge->Close(c.is_committed); }).GetCode(), c.expected_error);
        EXPECT_THAT(journal_.Calls, ElementsAreArray(c.expected));
        EXPECT_FALSE(ThrownError([&] { bridge->Close(true); })) << "there is nothing to close";
    }
}

TEST_F(LocalSessionBridge, CommitsNothingAfterAFailureOrACancel) {
    const auto batch = std::make_shared<WriteOperationsBatch>();
    batch->Kinds = {WriteOperationKind::CloseItem};
    // No item has the handle 7. The failure is expected from Close rather than from PostBatch, and
    // Save is then left out.
    batch->CloseItems = {{7, true}};
    auto bridge = Open(MODE_APPEND);
    bridge->PostBatch(batch);
    EXPECT_TRUE(ThrownError([&] { bridge->Close(true); }).FindByCode(kExpressionFailed));
    EXPECT_THAT(journal_.Calls, ElementsAre("storage goes", "Close place"));

    journal_ = {};
    bridge = Open(MODE_APPEND);
    // A cancel takes effect later than a failed batch: the storage still gets Save, but no
    // metadata update starts.
    bridge->Cancel();
    EXPECT_EQ(ThrownError([&] { bridge->Close(true); }).GetCode(), Messages::Canceled.code);
    EXPECT_THAT(journal_.Calls, ElementsAre("Save", "storage goes", "Close place"));

    journal_ = {};
    bridge = Open(MODE_APPEND);
    // Dropping the bridge without Close has the effect of a roll-back.
    bridge.reset();
    EXPECT_THAT(journal_.Calls, ElementsAre("storage goes", "Close place"));
}

// From the version on, each step removes the cause of the failure before it, so the changes to
// parameters_ build on one another.
TEST_F(LocalSessionBridge, SaysWhyItDoesNotOpenAnArchive) {
    const auto bridge = Open(MODE_APPEND);
    const auto open_again = [&] { bridge->Open(u"site", MODE_APPEND, parameters_); };
    EXPECT_EQ(ThrownError(open_again).GetCode(), Messages::ArchiveAlreadyOpen.code);
    EXPECT_EQ(ThrownError([&] { Create()->Open(u"", MODE_APPEND, parameters_); }).GetCode(),
              Messages::ArchiveNameEmpty.code);

    parameters_.ArchiveVersion = 9;
    EXPECT_EQ(GetOpenFailure(), Messages::ArchiveVersionNotSupported.code);
    parameters_.ArchiveVersion = 1;
    // Appending with version 1 needs a BackupId, unlike the default version with which the first
    // bridge opened. Reading needs none.
    EXPECT_EQ(GetOpenFailure(), kExpressionFailed) << "the backup has no id";
    EXPECT_EQ(GetOpenFailure(MODE_READ), 0u);
    parameters_.WriteOptions.emplace().Backup.BackupId = Common::Guid{7};
    EXPECT_EQ(GetOpenFailure(), 0u);
    storages_.front().Writer = nullptr;
    EXPECT_EQ(GetOpenFailure(), Messages::DataStoresNotOpened.code);
}

// Deletions need MODE_MODIFY, replication needs MODE_READ, and Check goes through in MODE_READ and
// MODE_APPEND. CheckItems answers an empty list with false in all three modes. The store has no
// reader, and only MODE_APPEND opens an item of it.
TEST_F(LocalSessionBridge, RefusesWhatTheModeDoesNotAllow) {
    const auto code = [](auto call) { return ThrownError(call).GetCode(); };
    const uint32_t not_permitted = Messages::ArchiveOperationNotPermitted.code;
    for (const uint32_t mode : {MODE_READ, MODE_APPEND, MODE_MODIFY}) {
        SCOPED_TRACE(mode);
        const auto bridge = Open(mode);
        const bool is_modified = mode == MODE_MODIFY;
        EXPECT_EQ(code([&] { bridge->DeleteItems({}); }), is_modified ? 0 : not_permitted);
        EXPECT_EQ(code([&] { bridge->DeleteRoots(1, 2); }), is_modified ? 0 : not_permitted);
        EXPECT_EQ(code([&] { bridge->Check(); }), is_modified ? not_permitted : 0);
        EXPECT_FALSE(bridge->CheckItems({}));
        EXPECT_EQ(code([&] { bridge->ReplicateItems({{}}); }),
                  mode == MODE_READ ? 0 : not_permitted);
        EXPECT_EQ(code([&] { bridge->OpenStorageItem(u"store", 1, nullptr); }),
                  mode == MODE_APPEND ? 0 : Messages::DataStoreNotOpened.code);
    }
    // Before Open, Check and GetStorageExtension come back empty-handed, while the calls that need
    // an open session fail.
    const auto bridge = Create();
    EXPECT_FALSE(bridge->Check());
    EXPECT_EQ(bridge->GetStorageExtension(), nullptr);
    EXPECT_EQ(code([&] { bridge->DeleteItems({}); }), kExpressionFailed);
    EXPECT_EQ(code([&] { bridge->CloseView(1); }), kExpressionFailed);
    EXPECT_EQ(code([&] { bridge->PostBatch(nullptr); }), kExpressionFailed);
}

// The new session 200 refers to Session/a of the earlier session 100. A link is expected if the
// storage does not share blobs, or if the new session is uncompressed too, by its options or by
// its own info. Otherwise the child is created anew, and on a tape Close fails instead.
TEST_F(LocalSessionBridge, CopiesItemsWhoseBlobsALinkWouldShowWrongly) {
    const ArchiveSessionInfo info;  // of a backup that is not compressed
    storages_[0].Reader = std::make_shared<ItemTree>(TreeItem{
        .Children = {{.Uid = {kSessionItemName, kSessionItemType, 100},
                      .Properties = {{0, {{"ArchiveSessionInfo", EncodeArchiveSessionInfo(info)}}}},
                      .Children = {{.Uid = {u"a", 0, 100}}}}}});
    const std::string link = "AddChildReference Session Session/a";
    const struct {
        bool shares_blobs, is_uncompressed, is_tape;
        // The journal entry to look for, or empty if Close is to fail with ItemNotResolved.
        std::string expected;
        bool has_info = false;  // that it is not compressed, whatever the options say
    } cases[] = {{true, true, true, link},
                 {true, false, false, "CreateChild Session/a"},
                 {true, false, true, ""},
                 {true, false, true, link, true},
                 {false, false, true, link}};
    for (const auto& c : cases) {
        journal_ = {};
        storages_[0].Properties.SharesBlobs = c.shares_blobs;
        is_tape_ = c.is_tape;
        parameters_.WriteOptions.emplace().IsUncompressed = c.is_uncompressed;
        const auto bridge = Open(MODE_APPEND);
        bridge->OpenStorageItem(storages_[0].Name, 1, nullptr);
        const auto batch = std::make_shared<WriteOperationsBatch>();
        batch->Add(CreateItemOperation{2, 1, 0, {kSessionItemName, kSessionItemType, 200}});
        UpdateItemOperation update{.Handle = 2, .References = {{u"Session/a", 0, 100}}};
        if (c.has_info)
            update.Properties = {{0, {{"ArchiveSessionInfo", EncodeArchiveSessionInfo(info)}}}};
        batch->Add(update);
        for (const uint64_t item : {2, 1}) batch->Add(CloseItemOperation{item, true});
        bridge->PostBatch(batch);
        // Errors of the batch come out here, not at PostBatch.
        const Error error = ThrownError([&] { bridge->Close(true); });
        if (c.expected.empty())
            EXPECT_TRUE(error.FindByCode(Messages::ItemNotResolved.code));
        else
            EXPECT_THAT(journal_.Calls, testing::Contains(c.expected));
    }
}

// Answers with the number of its newest chain.
struct ChainWriter final : DeletionRecorder {
    explicit ChainWriter(std::optional<uint64_t> newest) : Newest(newest) {}
    // Keeps the coordinator so that the test can ask it for the number.
    std::optional<uint64_t> SetCoordinator(
        const std::shared_ptr<ItemStorageCoordinator>& coordinator) override {
        Coordinator = coordinator;
        return Newest;
    }
    const std::optional<uint64_t> Newest;
    std::shared_ptr<ItemStorageCoordinator> Coordinator;
};

// The number follows the highest chain of all storages: 5 and 7 give 7 for MODE_APPEND, while 7
// and 5 give 7 + 1 = 8 for MODE_APPEND_NEW. Without any chain both modes start at 1.
TEST_F(LocalSessionBridge, GivesAllStoragesOneNumberForTheNewChain) {
    const struct {
        std::optional<uint64_t> first, second;
        uint32_t mode;
        uint64_t expected;
    } cases[] = {{5, 7, MODE_APPEND, 7},
                 {7, 5, MODE_APPEND_NEW, 8},
                 {{}, {}, MODE_APPEND, 1},
                 {{}, {}, MODE_APPEND_NEW, 1}};
    for (const auto& c : cases) {
        // Only the first writer is asked. In the first case it reports 5 and still gets 7, the
        // number of the other storage.
        const auto writer = std::make_shared<ChainWriter>(c.first);
        storages_ = {{u"b", nullptr, writer, {}},
                     {u"a", nullptr, std::make_shared<ChainWriter>(c.second), {}}};
        const auto bridge = Open(c.mode);
        EXPECT_EQ(writer->Coordinator->GetSequenceNumber(), c.expected);
    }
}

// A deletion requested by backup id reaches the writer as a plan by chain: id 7 belongs to the
// session 100 in the tree, which the reader places in chain 1, hence {1, {100}}.
TEST_F(LocalSessionBridge, DeletesBackupsForTheLocation) {
    const auto writer = std::make_shared<DeletionRecorder>();
    const auto tree = std::make_shared<ItemTree>(
        TreeItem{.Children = {{.Uid = {kSessionItemName, kSessionItemType, 100},
                               .Properties = {{0, {{"BackupId", Common::Guid{7}}}}}}}});
    storages_ = {
        {u"a", std::make_shared<ChainedStorageReader>(tree, DeletionPlan{{1, {100}}}), writer, {}}};
    const auto bridge = Open(MODE_APPEND);
    deleter_->DeleteSlices({Common::Guid{7}});
    EXPECT_THAT(writer->Deleted, ElementsAre(DeletionPlan{{1, {100}}}));
    bridge->Close(true);
    // The fixture still holds the deleter, but after Close it passes nothing on to the writer.
    deleter_->DeleteSlices({Common::Guid{7}});
    EXPECT_EQ(writer->Deleted.size(), 1u);
}

}  // namespace
}  // namespace VizOdiziv
