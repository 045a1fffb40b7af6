/*
 * Takes archive locks through the archive manager's synchronization component. The factory turns
 * an archive name into a URI when it creates a lock, and the lock then requests one kind at a time
 * for that URI. Lock and TryLock both go through Acquire, which drops the old handle before it
 * asks for a new one and reports a refusal as ArchiveLocked. The factory and its locks keep plain
 * references to the components, which must therefore outlive them.
 */
#include "archive/places/archive_manager_lock.h"

#include "agent/archive_manager.h"
#include "archive/places/messages.h"
#include "core/common/exception.h"
#include "core/common/find_component.h"
#include "core/file/messages.h"
#include "core/uri/hide_secrets.h"

namespace VizOdiziv {
namespace {

using namespace ArchiveManagement;
using Common::Error;
using Common::String;

class ArchiveManagerLock final : public ArchiveLock {
public:
    ArchiveManagerLock(ArchiveSynchronization& synchronization, const String& archive_uri,
                       const Credentials& credentials, bool flag)
        : synchronization_(synchronization),
          archive_uri_(archive_uri),
          credentials_(credentials),
          flag_(flag) {}

    void Lock(uint32_t kind) override { Acquire(kind, true); }

    // Only ArchiveLocked becomes false; an unsupported kind and other failures still throw.
    // `refusal` may be null and is written only when the result is false. After a refusal nothing
    // is held, even if another kind was held before the call.
    bool TryLock(uint32_t kind, Error* refusal) override {
        try {
            Acquire(kind, false);
            return true;
        } catch (const Error& error) {
            if (!error.FindByCode(Messages::ArchiveLocked.code)) throw;
            if (refusal) *refusal = error;
            return false;
        }
    }

private:
    void Acquire(uint32_t kind, bool waits) {
        // A repeated request for the held kind keeps the present handle and doesn't reach the
        // archive manager.
        if (kind == kind_) return;
        // This comes before the release below, so an unsupported kind leaves the current lock as
        // it is.
        if (kind > EXCLUSIVE_LOCK) throw Error(Messages::ArchiveLockTypeNotSupported, kind);
        // A change of kind is a release and then a new request: going from READ_LOCK to
        // WRITE_LOCK, another user may get the archive in between. Both members are cleared
        // together, so that they still agree when a line below throws.
        handle_.reset();
        kind_ = NO_LOCK;
        if (kind == NO_LOCK) return;

        // READ_LOCK has slot 0. The lock object stays in its slot, so a later request of the same
        // kind uses it again.
        auto& lock = locks_[kind - READ_LOCK];
        if (!lock) lock = CreateLockObject(kind);
        // The flag goes only with the call that waits.
        auto handle = waits ? lock->Lock(archive_uri_, flag_) : lock->TryLock(archive_uri_);
        // The handle is still a local here: if this throws, it is dropped and the members go on
        // saying that nothing is held.
        EnsureLockObtained(*handle);
        handle_ = std::move(handle);
        kind_ = kind;
    }

    // Acquire has already returned for NO_LOCK and thrown for what lies above EXCLUSIVE_LOCK, so
    // the default case serves the exclusive kind.
    std::unique_ptr<ArchiveLockObject> CreateLockObject(uint32_t kind) const {
        switch (kind) {
            case READ_LOCK:
                return synchronization_.CreateReadLock(archive_uri_, credentials_);
            case WRITE_LOCK:
                return synchronization_.CreateWriteLock(archive_uri_, credentials_);
            default:
                return synchronization_.CreateExclusiveLock(archive_uri_, credentials_);
        }
    }

    // Both failures leave as ArchiveLocked with the cause as its reason, so TryLock answers false
    // to either. Cancellation is asked about first: a canceled handle is reported as such, whether
    // or not it is locked.
    void EnsureLockObtained(ArchiveLockHandle& handle) const {
        Error reason;
        if (handle.IsCanceled())
            reason = Error(Messages::ArchiveLockingCanceled).AddReason(Error(Messages::Canceled));
        else if (!handle.IsLocked())
            reason = Error(Messages::ArchiveAlreadyLocked);
        else
            return;
        reason.With("archiveUri", Common::HideSecretsInUris(archive_uri_));
        throw Error(Messages::ArchiveLocked).AddReason(reason);
    }

    ArchiveSynchronization& synchronization_;
    const String archive_uri_;
    const Credentials credentials_;
    const bool flag_;
    std::unique_ptr<ArchiveLockObject> locks_[EXCLUSIVE_LOCK];  // made when they are needed first
    // Declared after locks_, so it is destroyed before the lock object that gave it.
    std::unique_ptr<ArchiveLockHandle> handle_;
    uint32_t kind_ = NO_LOCK;  // that is held
};

class ArchiveManagerLockFactory final : public AppArchiveLockFactory {
public:
    ArchiveManagerLockFactory(Core::ComponentContainer& components,
                              std::shared_ptr<const ArchiveNameResolver> resolver,
                              const String& place_uri, const Credentials& credentials, bool flag)
        : manager_(Common::GetComponent<ArchiveManagerInternal>(components, kArchiveBrowserId,
                                                                kArchiveManagerVersion)),
          synchronization_(Common::GetComponent<ArchiveSynchronization>(
              components, kArchiveBrowserId, kArchiveManagerVersion)),
          resolver_(std::move(resolver)),
          place_uri_(place_uri),
          credentials_(credentials),
          flag_(flag) {}

    // The resolver translates the name first, and the manager finds the archive's URI by the
    // result. A failure to resolve throws here, before there is a lock. The new object holds
    // nothing until Lock or TryLock is called.
    std::unique_ptr<ArchiveLock> CreateLock(const String& archive_name) override {
        ArchiveInfo archive;
        Common::ThrowIfError(manager_.ResolveArchive(
            place_uri_, resolver_->ResolveName(archive_name), credentials_, archive));
        return std::make_unique<ArchiveManagerLock>(synchronization_, archive.Uri, credentials_,
                                                    flag_);
    }

private:
    ArchiveManagerInternal& manager_;
    ArchiveSynchronization& synchronization_;
    const std::shared_ptr<const ArchiveNameResolver> resolver_;
    const String place_uri_;
    const Credentials credentials_;
    const bool flag_;
};

}  // namespace

std::shared_ptr<AppArchiveLockFactory> CreateArchiveManagerLockFactory(
    Core::ComponentContainer& components, std::shared_ptr<const ArchiveNameResolver> resolver,
    const String& place_uri, const Common::Credentials& credentials, bool flag) {
    return std::make_shared<ArchiveManagerLockFactory>(components, std::move(resolver), place_uri,
                                                       credentials, flag);
}

// Modes other than None use the archive manager: ArchiveManager passes false as the flag,
// ArchiveManagerWithFlag passes true. With None, the other arguments are not used.
std::shared_ptr<AppArchiveLockFactory> CreateArchiveLockFactory(
    LockMode mode, Core::ComponentContainer& components,
    std::shared_ptr<const ArchiveNameResolver> resolver, const String& place_uri,
    const Common::Credentials& credentials) {
    if (mode == LockMode::None) return CreateArchiveNullLockFactory();
    return CreateArchiveManagerLockFactory(components, std::move(resolver), place_uri, credentials,
                                           mode == LockMode::ArchiveManagerWithFlag);
}

}  // namespace VizOdiziv
