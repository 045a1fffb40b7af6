/*
 * Fetches the document of one instance of an application from a backup. The instance's id is
 * looked up in an XML section of a data set, which gives the id of a snapshot, and the document is
 * read by that. A failed lookup throws from GetInstanceSnapshotId but not from GetBackupDocument,
 * which goes on with a null GUID.
 */
#include "archive/storages/applications/instance_details.h"

#include "archive/storages/applications/messages.h"
#include "core/common/exception.h"
#include "core/text/strict_utf8.h"
#include "core/text/string_utils.h"
#include "core/text/to_guid.h"

namespace VizOdiziv {

using Common::Error;
using Common::String;
using Common::ThrowIfError;

namespace {

constexpr char kInstanceDetails[] = "instance-details";

Common::Guid FindSnapshotId(SliceAccessor& slice, const std::string& data_set_name,
                            const String& instance_id) {
    try {
        return GetInstanceSnapshotId(slice, data_set_name, instance_id);
    } catch (const Error&) {
        // Covers each Common::Error of the lookup, so a data set that can't be opened ends in the
        // null GUID just as an unlisted instance does.
        return {};
    }
}

}  // namespace

Common::Guid GetInstanceSnapshotId(SliceAccessor& slice, const std::string& data_set_name,
                                   const String& instance_id) {
    std::shared_ptr<ArchiveManagement::SectionReader> data_set;
    ThrowIfError(slice.GetBackup()->OpenDataSet(data_set_name, data_set));
    std::shared_ptr<Common::xml_tag> details;
    ThrowIfError(data_set->ReadSection(kInstanceDetails, details));
    // Checked apart from the result of ReadSection, since the next line already uses the pointer.
    if (!details) throw Error(Messages::InstanceDetailsTagInvalid);
    if (details->Name != kInstanceDetails) throw Error(Messages::InstanceDetailsRootInvalid);

    // If an id is listed twice, the first instance counts.
    for (const auto& instance : details->Children)
        if (instance->Name == "instance" &&
            Common::EqualsIgnoreCase(instance->GetAttribute("instance-id"), instance_id))
            return Common::ToGuid(instance->GetAttribute("snapshot-id"));
    throw Error(Messages::InstanceDetailsNotFound);
}

String GetBackupDocument(SliceAccessor& slice, const std::string& data_set_name,
                         const String& instance_id) {
    std::shared_ptr<ArchiveManagement::DocumentReader> documents;
    ThrowIfError(slice.GetBackup()->GetDocumentReader(documents));
    std::vector<uint8_t> document;
    ThrowIfError(
        documents->ReadDocument(FindSnapshotId(slice, data_set_name, instance_id), document));
    return ConvertFromUtf8({document.begin(), document.end()});
}

}  // namespace VizOdiziv
