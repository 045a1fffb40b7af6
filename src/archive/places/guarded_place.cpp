#include "archive/places/guarded_place.h"

#include "core/file/file_checks.h"
#include "core/threads/mutex.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using Common::ri_file;
using Common::rio_file;
using Common::String;

class ThreadSafeArchivePlace final : public ArchivePlaceDelegate {
public:
    using ArchivePlaceDelegate::ArchivePlaceDelegate;

private:
    std::shared_ptr<ArchivePlace> BeginCall() override {
        mutex_.Lock();
        return {place_.get(), [this](ArchivePlace*) { mutex_.Unlock(); }};
    }

    Common::Mutex mutex_;
};

template <class FileDelegate>
class CancelCheckingReadFile final : public FileDelegate {
public:
    template <class File>
    CancelCheckingReadFile(std::shared_ptr<File> file, std::shared_ptr<Canceller> canceller)
        : FileDelegate(std::move(file)), canceller_(std::move(canceller)) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        Common::KeepErrorOf(*this, [&] {
            canceller_->ThrowIfCanceled();
            FileDelegate::Read(buffer, size, count);
        });
    }

private:
    const std::shared_ptr<Canceller> canceller_;
};

class CancelCheckingArchivePlace final : public ArchivePlaceDelegate {
public:
    CancelCheckingArchivePlace(std::shared_ptr<ArchivePlace> place,
                               std::shared_ptr<Canceller> canceller)
        : ArchivePlaceDelegate(std::move(place)), canceller_(std::move(canceller)) {}

    std::shared_ptr<ri_file> OpenForRead(const String& name, uint32_t flags) override {
        return Wrap<RIFileDelegate>(ArchivePlaceDelegate::OpenForRead(name, flags));
    }
    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t flags) override {
        return Wrap<RioFileDelegate>(ArchivePlaceDelegate::OpenForWrite(name, flags));
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t flags) override {
        return Wrap<RioFileDelegate>(ArchivePlaceDelegate::OpenForReadWrite(name, flags));
    }

private:
    std::shared_ptr<ArchivePlace> BeginCall() override {
        canceller_->ThrowIfCanceled();
        return place_;
    }

    template <class FileDelegate, class File>
    std::shared_ptr<File> Wrap(std::shared_ptr<File> file) const {
        return std::make_shared<CancelCheckingReadFile<FileDelegate>>(std::move(file), canceller_);
    }

    const std::shared_ptr<Canceller> canceller_;
};

}  // namespace

std::unique_ptr<ArchivePlace> CreateThreadSafeArchivePlace(std::shared_ptr<ArchivePlace> place) {
    return std::make_unique<ThreadSafeArchivePlace>(std::move(place));
}

std::unique_ptr<ArchivePlace> CreateCancelCheckingArchivePlace(
    std::shared_ptr<ArchivePlace> place, std::shared_ptr<Canceller> canceller) {
    return std::make_unique<CancelCheckingArchivePlace>(std::move(place), std::move(canceller));
}

}  // namespace VizOdiziv
