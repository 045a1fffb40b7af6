#include "archive/places/archive_manager_lock.h"

#include <gtest/gtest.h>

#include "core/common/find_component.h"
#include "support/agent_data.h"
#include "support/blocked_call.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace ArchiveManagement;
using Common::Error;

constexpr uint32_t kArchiveLocked = 0x1650008, kAlreadyLocked = 0xA10033;

class ArchiveManagerLockTest : public testing::Test {
protected:
    std::unique_ptr<ArchiveLock> CreateLock(const Common::String& name = u"site") {
        return CreateArchiveManagerLockFactory(agent_.components, resolver_, u"/backups", {}, false)
            ->CreateLock(name);
    }

    AgentData agent_;
    const std::shared_ptr<ArchiveNameResolver> resolver_ = std::make_shared<ArchiveNameResolver>();
};

TEST_F(ArchiveManagerLockTest, ExcludesOthers) {
    const struct {
        uint32_t held, wanted;
        bool is_granted;
    } cases[] = {
        {READ_LOCK, READ_LOCK, true},       {READ_LOCK, WRITE_LOCK, true},
        {READ_LOCK, EXCLUSIVE_LOCK, false}, {WRITE_LOCK, READ_LOCK, true},
        {WRITE_LOCK, WRITE_LOCK, false},    {WRITE_LOCK, EXCLUSIVE_LOCK, false},
        {EXCLUSIVE_LOCK, READ_LOCK, false}, {EXCLUSIVE_LOCK, WRITE_LOCK, false},
    };
    for (const auto& [held, wanted, is_granted] : cases) {
        const auto first = CreateLock(), second = CreateLock();
        first->Lock(held);
        EXPECT_EQ(second->TryLock(wanted), is_granted) << held << " " << wanted;
        EXPECT_TRUE(CreateLock(u"site2")->TryLock(EXCLUSIVE_LOCK));
    }
    EXPECT_TRUE(CreateLock()->TryLock(EXCLUSIVE_LOCK)) << "all others are gone";
}

TEST_F(ArchiveManagerLockTest, HoldsOneKindOrNone) {
    const auto lock = CreateLock(), other = CreateLock(), third = CreateLock();
    other->Lock(READ_LOCK);
    lock->Lock(READ_LOCK);
    lock->Lock(READ_LOCK);
    EXPECT_EQ(ThrownError([&] { lock->Lock(4); }).GetCode(), 0x165000Eu);
    EXPECT_FALSE(lock->TryLock(EXCLUSIVE_LOCK));
    EXPECT_TRUE(other->TryLock(EXCLUSIVE_LOCK)) << "the refused one holds nothing";

    auto waiting = BlockedCall([&] { lock->Lock(WRITE_LOCK); });
    EXPECT_TRUE(IsBlocked(waiting));
    other->Lock(NO_LOCK);
    waiting.get();
    EXPECT_FALSE(third->TryLock(WRITE_LOCK));
}

TEST_F(ArchiveManagerLockTest, UsesTheNameThatTheAgentKnows) {
    resolver_->RegisterName(u"hostdeck-1.qxfx", u"site");
    const auto lock = CreateLock();
    lock->Lock(EXCLUSIVE_LOCK);
    EXPECT_FALSE(CreateLock(u"hostdeck-1.qxfx")->TryLock(READ_LOCK));
}

// Refuses every lock, if it does not cancel it.
struct NoLocks final : Core::ComponentContainer,
                       Core::Component,
                       Common::DynamicCasterImpl,
                       ArchiveSynchronization {
    struct Refusal final : ArchiveLockObject, ArchiveLockHandle {
        explicit Refusal(bool canceled) : is_canceled(canceled) {}
        std::unique_ptr<ArchiveLockHandle> Lock(const Common::String&, bool) override {
            return std::make_unique<Refusal>(is_canceled);
        }
        std::unique_ptr<ArchiveLockHandle> TryLock(const Common::String&) override {
            return std::make_unique<Refusal>(is_canceled);
        }
        bool IsLocked() override { return is_canceled; }
        bool IsCanceled() override { return is_canceled; }

        const bool is_canceled;
    };

    explicit NoLocks(Core::ComponentContainer& agent) {
        RegisterInterface<ArchiveSynchronization>(*this);
        RegisterInterface<ArchiveManagerInternal>(
            Common::GetComponent<ArchiveManagerInternal>(agent, kArchiveBrowserId));
    }
    Core::Component* GetComponent(uint32_t) override { return this; }
    uint32_t GetVersion() override { return kArchiveManagerVersion; }
    std::unique_ptr<ArchiveLockObject> CreateReadLock(const Common::String&,
                                                      const Credentials&) override {
        return std::make_unique<Refusal>(true);
    }
    std::unique_ptr<ArchiveLockObject> CreateWriteLock(const Common::String&,
                                                       const Credentials&) override {
        return std::make_unique<Refusal>(false);
    }
    std::unique_ptr<ArchiveLockObject> CreateExclusiveLock(const Common::String&,
                                                           const Credentials&) override {
        throw Error(1, "The archive is gone.");
    }
};

TEST_F(ArchiveManagerLockTest, TellsWhyItWasRefusedWithoutSecrets) {
    NoLocks locks(agent_.components);
    const auto lock = CreateArchiveManagerLockFactory(locks, resolver_,
                                                      u"sftp://anna:secret@nas/backups", {}, false)
                          ->CreateLock(u"site");
    const Error canceled = ThrownError([&] { lock->Lock(READ_LOCK); });
    EXPECT_EQ(canceled.GetCode(), kArchiveLocked);
    EXPECT_EQ(canceled.GetReason().GetCode(), 0xA10035u);
    EXPECT_EQ(canceled.GetReason().GetWideParameter("archiveUri"),
              Common::String(u"sftp://<hidden>@nas/backups/site"));
    EXPECT_EQ(canceled.GetReason().GetReason().GetCode(), 0x4000Fu);

    const Error refused = ThrownError([&] { lock->Lock(WRITE_LOCK); });
    EXPECT_EQ(refused.GetCode(), kArchiveLocked);
    EXPECT_EQ(refused.GetReason().GetCode(), kAlreadyLocked);
    EXPECT_FALSE(lock->TryLock(READ_LOCK));
    EXPECT_EQ(ThrownError([&] { lock->TryLock(EXCLUSIVE_LOCK); }).GetCode(), 1u);
}

}  // namespace
}  // namespace VizOdiziv
