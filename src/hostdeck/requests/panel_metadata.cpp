#include "core/common/exception.h"
#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "core/file/file_checks.h"
#include "core/file/messages.h"
#include "core/file/read_all_text.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/cpanel_backup_reader.h"
#include "hostdeck/requests/messages.h"
#include "io/files/files_by_path.h"

// The document that a panel saved with its backup.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;

namespace {

constexpr size_t kLongestMetadata = 16 << 20;  // as it is sent: it comes from the customer

// JSON makes up to six bytes of one.
size_t GetSentSize(const std::string& text) {
    size_t size = 0;
    for (const unsigned char c : text) {
        const bool is_short = std::string_view("\"\\\b\f\n\r\t").find(c) != std::string_view::npos;
        size += is_short ? 2 : c < ' ' ? 6 : 1;
    }
    return size;
}

std::string ReadMetadata(FileSystem::RegularFile& item) {
    const auto file = item.Open();
    Error error = file ? Error() : item.GetError();
    std::string text;
    if (file) {
        text = Common::ReadAllBytes(*file, kLongestMetadata);
        error = file->TakeError();
        if (GetSentSize(text) > kLongestMetadata)
            error = Error(Messages::MetadataTooLarge, kLongestMetadata >> 20);
    }
    if (!file || error) throw Error(Messages::CannotReadMetadata, error.GetMessage());
    return text;
}

// Null when the volume has none.
std::shared_ptr<FileSystem::RegularFile> FindDocument(std::shared_ptr<Common::i_dir> volume) {
    const auto items =
        FileSystem::CreateArchivedItemsIterator({{u"/home/metadata.json"}}, std::move(volume));
    for (; items->IsValid(); items->Next())
        if (auto file = std::dynamic_pointer_cast<FileSystem::RegularFile>(items->GetCurrent()))
            return file;
    return nullptr;
}

// The first one that a volume of the backup has. While one of them has it, others may be damaged.
std::optional<std::string> FindMetadata(Common::i_dir& volumes) {
    Error failure;
    const auto volume = volumes.GetIterator();
    for (; volume && volume->IsOk(); volume->Next()) {
        std::shared_ptr<FileSystem::RegularFile> document;
        const Error error = Common::CatchError([&] {
            document =
                FindDocument(Common::EnsureOpenedFileObject(volumes.OpenDir(*volume), volumes));
        });
        if (document) return ReadMetadata(*document);
        if (!failure) failure = error;
    }
    const Error error = volume ? volume->TakeError() : volumes.TakeError();
    if (error.GetCode() != Messages::EndOfFile.code) throw error;
    Common::ThrowIfError(failure);
    return {};
}

// The reasons tell a backup that can't be read from one without the data.
HostdeckError ExplainToPanel(const Error& error) {
    HostdeckError answer(kSliceNotFound, error);
    for (Error reason = error.GetReason(); reason; reason = reason.GetReason())
        answer.Message += u' ' + HideSecretsInUris(reason.GetMessage());
    return answer;
}

void CheckSlice(const Error& error) {
    if (error) throw HostdeckError(kSliceNotFound, error);
}

// That of a container lies among its files.
std::optional<std::string> GetPanelMetaDataFromDisk(Core::ComponentContainer& components,
                                                    const OpenedBackup& backup) {
    std::unique_ptr<ArchiveManagement::BrowsedSlice> opened;
    CheckSlice(Common::GetComponentByType<ArchiveManagement::ArchiveBrowser>(
                   components, ArchiveManagement::kArchiveBrowserId)
                   .OpenSlice(backup.Uri, backup.Password, backup.Logon, opened));
    std::shared_ptr<Common::i_dir> volumes;
    CheckSlice(opened->GetView(volumes));
    try {
        return FindMetadata(*volumes);
    } catch (const Error& error) {
        throw ExplainToPanel(error);
    }
}

// That of the machine is data of its own in the backup; a file of that name may be a customer's.
std::string ReadPanelMetaDataFromSession(Core::ComponentContainer& components,
                                         const OpenedBackup& backup,
                                         const std::shared_ptr<Canceller>& canceller) {
    const auto& [user_name, password] = backup.Logon;
    HostdeckBackup::CPanelRestoreSession session(backup.Uri, backup.Password, {user_name, password},
                                                 components, canceller);
    if (const Error error = session.Open()) throw ExplainToPanel(error);
    return Common::Utf8FromUtf16(session.ReadPanelMetadata());
}

}  // namespace

void HostdeckAddon::GetPanelMetaData(const JsonRpcRequest& request,
                                     const HostdeckResource& resource, JsonRpcResponse& response) {
    const int64_t point = GetRecoveryPoint(request.GetParams());
    const SliceOptions options = ReadSliceOptions(request.GetParams());
    TraceTextAtLevel1(
        u"Hostdeck: GetPanelMetaData pit={0} id={1} container={2} sliceURI={3} resource={4}", point,
        request.GetId(), resource.Name, HideSecretsInUris(options.Uri), resource.InstanceId);

    std::optional<std::string> metadata;
    const auto read = [&](const OpenedBackup& backup) {
        metadata = backup.HasOneOwner
                       ? GetPanelMetaDataFromDisk(components_, backup)
                       : ReadPanelMetaDataFromSession(components_, backup, canceller_);
    };
    backups_.Use(resource, request.GetParams(), BackupUse::Read, read);
    TraceTextAtLevel1(u"Hostdeck: GetPanelMetaData: {0} bytes", metadata ? metadata->size() : 0);
    if (metadata) response.SetMetadata(*metadata);
}

}  // namespace VizOdiziv::Hostdeck
