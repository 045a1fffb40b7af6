/*
 * Puts one lock around an accessor and the streams opened through it. Each call goes through
 * GetGuard to the wrapped object. The accessor passes its mutex on to the streams that OpenStream
 * wraps, so that a call on one excludes calls on the others.
 */
#include "archive/places/thread_safe_streams.h"

#include "tasks/thread_safe_base.h"

namespace VizOdiziv {
namespace {

using Common::String;

class ThreadSafeBackupStream final : public BackupStream, ThreadSafeBase<BackupStream> {
public:
    using ThreadSafeBase::ThreadSafeBase;

    std::shared_ptr<Common::ri_file> OpenForRead() override { return GetGuard()->OpenForRead(); }
    std::shared_ptr<Common::rio_file> OpenForWrite() override { return GetGuard()->OpenForWrite(); }
    uint64_t GetIdentifier() override { return GetGuard()->GetIdentifier(); }
    String GetName() override { return GetGuard()->GetName(); }
    uint64_t GetSize() override { return GetGuard()->GetSize(); }
    // The filter may run while the lock is held, so it must not wait for another thread that needs
    // the accessor.
    void DeleteVolumes(const VolumeFilter& is_unused) override {
        GetGuard()->DeleteVolumes(is_unused);
    }
};

class ThreadSafeBackupStreamAccessor final : public BackupStreamAccessor,
                                             ThreadSafeBase<BackupStreamAccessor> {
public:
    using ThreadSafeBase::ThreadSafeBase;

    std::unique_ptr<BackupStream> OpenStream(const String& name, uint32_t mode) override {
        return std::make_unique<ThreadSafeBackupStream>(GetGuard()->OpenStream(name, mode), mutex_);
    }
    std::shared_ptr<Common::rio_file> CreateStream(const String& name, uint32_t mode,
                                                   String& real_name) override {
        return GetGuard()->CreateStream(name, mode, real_name);
    }
    // The lock covers a single call: between this answer and a DeleteStream that relies on it,
    // another thread may change the stream.
    bool DoesStreamExist(const String& name) override { return GetGuard()->DoesStreamExist(name); }
    void DeleteStream(const String& name) override { GetGuard()->DeleteStream(name); }
    void RenameStream(const String& from, const String& to) override {
        GetGuard()->RenameStream(from, to);
    }
    std::shared_ptr<DataEnumerator<std::shared_ptr<BackupStream>>> EnumStreams() override {
        return GetGuard()->EnumStreams();
    }
    String GetUri() override { return GetGuard()->GetUri(); }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override {
        return GetGuard()->GetLocationDirectory();
    }
};

}  // namespace

std::unique_ptr<BackupStreamAccessor> CreateThreadSafeBackupStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor) {
    // The one mutex for all is made here. It is shared, so a stream that outlives the accessor
    // still has it.
    return std::make_unique<ThreadSafeBackupStreamAccessor>(std::move(accessor),
                                                            std::make_shared<Common::Mutex>());
}

}  // namespace VizOdiziv
