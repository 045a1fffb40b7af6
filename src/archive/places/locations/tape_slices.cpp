#include "archive/places/locations/tape_slices.h"

#include <algorithm>

#include "archive/places/messages.h"
#include "core/common/tracing.h"
#include "core/uri/archive_uri.h"
#include "core/uri/uri.h"

namespace VizOdiziv {
namespace {

using Common::String;

// An archive of another agent is known here by the part that names it there.
String NormalizeName(const String& name) {
    if (name.empty() || Common::Uri(name).GetScheme() != u"bsp") return name;
    String place, archive;
    return Common::SplitArchiveUriFragment(name, place, archive) ? archive : name;
}

class SliceEnumerator final : public TapeSliceEnumerator {
public:
    SliceEnumerator(std::shared_ptr<Backup::BackupLocation> location, const String& password)
        : location_(std::move(location)),
          tape_(Backup::GetInterface<Backup::MultiFullArchiveFactory>(*location_)),
          password_(password) {}

    void GetSliceIds(const String& archive_name, std::vector<Common::Guid>& ids) override {
        const std::shared_ptr<Backup::ListedArchive> archive =
            tape_ ? tape_->OpenArchive(archive_name)
                  : location_->FindArchive(NormalizeName(archive_name), password_);
        if (!archive) throw Common::Error(Messages::BackupNotFound, archive_name);
        const auto slices = archive->EnumSlices();
        if (!slices) return;
        for (; slices->IsValid(); slices->MoveNext()) ids.push_back(slices->GetValue());
        std::ranges::sort(ids);
    }

private:
    const std::shared_ptr<Backup::BackupLocation> location_;
    const std::shared_ptr<Backup::MultiFullArchiveFactory> tape_;  // null for another kind
    const String password_;
};

}  // namespace

EnumeratingScope::EnumeratingScope(Backup::BackupLocation* location) : location_(location) {
    if (location_) old_value_ = Exchange(1);
}

EnumeratingScope::~EnumeratingScope() {
    if (location_) Common::TraceExceptionOf([&] { Exchange(old_value_); });
}

uint32_t EnumeratingScope::Exchange(uint32_t value) {
    Backup::BackupOptions options = location_->GetBackupOptions();
    std::swap(options.Enumeration, value);
    location_->SetBackupOptions(options);
    return value;
}

std::shared_ptr<TapeSliceEnumerator> CreateTapeSliceEnumerator(Backup::BackupLocation& location,
                                                               const String& password) {
    std::shared_ptr<Backup::BackupLocation> copy = location.Clone();
    Backup::BackupOptions options = copy->GetBackupOptions();
    options.Enumeration = 1;
    copy->SetBackupOptions(options);
    return std::make_shared<SliceEnumerator>(std::move(copy), password);
}

}  // namespace VizOdiziv
