#include "archive/places/guarded_place.h"

#include "core/threads/mutex.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using Common::ri_file;
using Common::rio_file;
using Common::String;

// Each call makes a guard of the subject first, which goes when the call has ended.
template <class Guard, class Subject>
class GuardedArchivePlace : public ArchivePlaceDelegate {
public:
    GuardedArchivePlace(std::shared_ptr<ArchivePlace> place, std::shared_ptr<Subject> subject)
        : ArchivePlaceDelegate(std::move(place)), subject_(std::move(subject)) {}

    std::shared_ptr<ri_file> OpenForRead(const String& name, uint32_t flags) override {
        return GetPlace()->OpenForRead(name, flags);
    }
    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t flags) override {
        return GetPlace()->OpenForWrite(name, flags);
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t flags) override {
        return GetPlace()->OpenForReadWrite(name, flags);
    }
    void Rename(const String& from, const String& to) override { GetPlace()->Rename(from, to); }
    Common::Error CheckDataIntegrity(const String& name) override {
        return GetPlace()->CheckDataIntegrity(name);
    }
    bool DoesExist(const String& name) override { return GetPlace()->DoesExist(name); }
    void Delete(const String& name) override { GetPlace()->Delete(name); }
    bool DeleteAll() override { return GetPlace()->DeleteAll(); }
    uint64_t GetSize() override { return GetPlace()->GetSize(); }
    uint64_t GetSize(const String& name) override { return GetPlace()->GetSize(name); }
    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override {
        return GetPlace()->GetBackupsAccessor();
    }
    std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() override {
        return GetPlace()->GetDeletionCoordinator();
    }
    void SetStorageProperty(const String& name, const String& value) override {
        GetPlace()->SetStorageProperty(name, value);
    }
    std::optional<String> FindStorageProperty(const String& name) override {
        return GetPlace()->FindStorageProperty(name);
    }
    void RemoveStorageProperty(const String& name) override {
        GetPlace()->RemoveStorageProperty(name);
    }
    void Commit(const std::optional<Common::Guid>& session_id, bool save) override {
        GetPlace()->Commit(session_id, save);
    }
    void Close() override { GetPlace()->Close(); }

protected:
    const std::shared_ptr<Subject> subject_;

private:
    struct GuardedCall {
        ArchivePlace* operator->() const { return &place; }

        const Guard guard;
        ArchivePlace& place;
    };
    GuardedCall GetPlace() const { return {Guard(*subject_), *place_}; }
};

using ThreadSafeArchivePlace = GuardedArchivePlace<Common::MutexGuard, Common::Mutex>;

struct CancelCheck {
    explicit CancelCheck(Canceller& canceller) { canceller.ThrowIfCanceled(); }
};

template <class FileDelegate>
class CancelCheckingReadFile final : public FileDelegate {
public:
    template <class File>
    CancelCheckingReadFile(std::shared_ptr<File> file, std::shared_ptr<Canceller> canceller)
        : FileDelegate(std::move(file)), canceller_(std::move(canceller)) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        try {
            canceller_->ThrowIfCanceled();
            FileDelegate::Read(buffer, size, count);
        } catch (const Common::Error& error) {
            this->SetError(error);
        }
    }

private:
    const std::shared_ptr<Canceller> canceller_;
};

class CancelCheckingArchivePlace final : public GuardedArchivePlace<CancelCheck, Canceller> {
public:
    using GuardedArchivePlace::GuardedArchivePlace;

    std::shared_ptr<ri_file> OpenForRead(const String& name, uint32_t flags) override {
        return Wrap<RIFileDelegate>(GuardedArchivePlace::OpenForRead(name, flags));
    }
    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t flags) override {
        return Wrap<RioFileDelegate>(GuardedArchivePlace::OpenForWrite(name, flags));
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t flags) override {
        return Wrap<RioFileDelegate>(GuardedArchivePlace::OpenForReadWrite(name, flags));
    }

private:
    template <class FileDelegate, class File>
    std::shared_ptr<File> Wrap(std::shared_ptr<File> file) const {
        return std::make_shared<CancelCheckingReadFile<FileDelegate>>(std::move(file), subject_);
    }
};

}  // namespace

std::unique_ptr<ArchivePlace> CreateThreadSafeArchivePlace(std::shared_ptr<ArchivePlace> place) {
    return std::make_unique<ThreadSafeArchivePlace>(std::move(place),
                                                    std::make_shared<Common::Mutex>());
}

std::unique_ptr<ArchivePlace> CreateCancelCheckingArchivePlace(
    std::shared_ptr<ArchivePlace> place, std::shared_ptr<Canceller> canceller) {
    return std::make_unique<CancelCheckingArchivePlace>(std::move(place), std::move(canceller));
}

}  // namespace VizOdiziv
