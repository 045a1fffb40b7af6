#include "archive/places/locations/tape_stream_accessor.h"

#include "archive/items/messages.h"
#include "archive/places/locations/error_callbacks.h"
#include "archive/places/messages.h"
#include "archive/places/meta/archive_data.h"
#include "backup/tape_names.h"
#include "core/common/messages.h"
#include "core/uri/uri.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

using Backup::BackupOptions;
using Common::Error;
using Common::String;

constexpr uint32_t kArchiveId = 0xE323E42;  // of such archives among the agent's components

using StreamIds = std::shared_ptr<DataEnumerator<String>>;

String GetBackupTypeName(uint32_t type) {
    static constexpr const char16_t* kNames[] = {u"full", u"inc", u"diff"};
    if (type >= std::size(kNames)) throw Error(Messages::OperationNotSupported);
    return kNames[type];
}

class TapeStreamAccessor final : public BackupStreamAccessor {
public:
    TapeStreamAccessor(std::shared_ptr<Backup::BackupLocation> location,
                       std::shared_ptr<Backup::MultiFullArchiveFactory> tape,
                       const StreamWriteSettings& settings, const String& archive_name,
                       const ArchiveOpenParameters& parameters)
        : location_(std::move(location)),
          tape_(std::move(tape)),
          settings_(settings),
          archive_name_(archive_name) {
        if (!parameters.WriteOptions || !parameters.WriteOptions->TapeOptions) return;
        tape_set_pattern_ = parameters.WriteOptions->TapeOptions->TapeSetNamePattern;
        backup_type_ = parameters.WriteOptions->BackupType;
    }

    std::unique_ptr<BackupStream> OpenStream(const String& name, uint32_t mode) override {
        if (mode & 1) throw Error(Messages::StreamModeNotSupported, mode);
        ApplyTapeSetName();
        return Open(*location_, settings_, name);
    }

    // The name that was asked for is of no account.
    std::shared_ptr<Common::rio_file> CreateStream(const String&, uint32_t mode,
                                                   String& real_name) override {
        if (mode == FOLDER_ARCHIVE) throw Error(Messages::StreamModeNotSupported, mode);
        if (mode == NEW_FORMAT)
            ChangeOptions([](BackupOptions& options) { options.IsNewFormat = true; });
        ApplyTapeSetName();
        const auto data = location_->CreateArchiveData(archive_name_);
        if (const auto holder = data->GetCallbackHolder())
            holder->SetCallback(CreateArchiveCallback(holder->GetCallback()));
        auto file = data->Create(settings_);
        real_name = data->GetName();
        return file;
    }

    bool DoesStreamExist(const String& name) override {
        const auto archive = tape_->OpenArchive(archive_name_);
        if (!archive) return false;
        const StreamIds ids = ListStreams(*archive);
        // The tape finds it by the first one, and may know it in another spelling.
        if (name == archive_name_ || name == archive->GetName()) return ids->IsValid();
        const String wanted = Backup::Utils::SplitTapeLocation(Common::Uri(name)).Fragment;
        for (; ids->IsValid(); ids->MoveNext())
            if (ids->GetValue() == wanted) return true;
        return false;
    }

    void DeleteStream(const String& name) override { location_->OpenArchiveData(name)->Delete(0); }
    void RenameStream(const String&, const String&) override {
        throw Error(Messages::OperationNotSupported);
    }

    // Each is opened when it is asked for.
    std::shared_ptr<DataEnumerator<std::shared_ptr<BackupStream>>> EnumStreams() override {
        const auto archive = tape_->OpenArchive(archive_name_);
        if (!archive) return MakeEmptyEnumerator<std::shared_ptr<BackupStream>>();
        return MakeTransformingEnumerator(ListStreams(*archive),
                                          [location = location_, settings = settings_](
                                              const String& id) -> std::shared_ptr<BackupStream> {
                                              return Open(*location, settings, id);
                                          });
    }

    String GetUri() override { return location_->GetUri(); }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override { return nullptr; }

private:
    static std::unique_ptr<BackupStream> Open(Backup::BackupLocation& location,
                                              const StreamWriteSettings& settings,
                                              const String& name) {
        return CreateBackupStreamOverExistingArchiveData(location.OpenArchiveData(name), settings);
    }

    static StreamIds ListStreams(Backup::MultiFullArchive& archive) {
        auto ids = archive.EnumMultiFullArchiveStreamIDs();
        if (!ids) throw Error(Messages::ComponentLacksInterface, kArchiveId, u"stream ids");
        return ids;
    }

    void ChangeOptions(const auto& change) {
        BackupOptions options = location_->GetBackupOptions();
        change(options);
        location_->SetBackupOptions(options);
    }

    void ApplyTapeSetName() {
        if (tape_set_pattern_.empty()) return;
        Backup::Utils::TapeSetNameValues values;
        values.BackupType = GetBackupTypeName(backup_type_);
        if (const auto archive = tape_->OpenArchive(archive_name_)) {
            auto info = archive->GetArchiveInfo();
            values.ResourceName = info[u"resource-name"];
            values.ResourceType = info[u"instance-type"];
        }
        ChangeOptions([&](BackupOptions& options) {
            options.TapeSetName = Backup::Utils::FormatTapeSetName(tape_set_pattern_, values);
        });
    }

    const std::shared_ptr<Backup::BackupLocation> location_;
    const std::shared_ptr<Backup::MultiFullArchiveFactory> tape_;
    const StreamWriteSettings settings_;
    const String archive_name_;
    String tape_set_pattern_;  // empty: the location has its own name
    uint32_t backup_type_ = 0;
};

}  // namespace

std::unique_ptr<BackupStreamAccessor> CreateTapeStreamAccessor(
    std::shared_ptr<Backup::BackupLocation> location,
    std::shared_ptr<Backup::MultiFullArchiveFactory> tape, const StreamWriteSettings& settings,
    const String& archive_name, const ArchiveOpenParameters& parameters) {
    return std::make_unique<TapeStreamAccessor>(std::move(location), std::move(tape), settings,
                                                archive_name, parameters);
}

}  // namespace VizOdiziv
