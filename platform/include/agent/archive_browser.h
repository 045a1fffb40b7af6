#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "agent/access_management.h"
#include "core/file/dir.h"
#include "core/xml/xml_tag.h"

// What the agent shows of an opened backup: its files, and what lies beside them.
namespace ArchiveManagement {

constexpr uint32_t kArchiveBrowserId = 365;

// A volume of the machine that was backed up.
struct VolumeRecord {
    Common::String VolumeId;
    std::vector<Common::String> MountPoints;
    bool PathsUntranslated = false;  // the backup shows its paths as the machine had them
    bool SectorBySector = false;
};

// The files that an application left in a backup.
class ExtraFiles {
public:
    virtual ~ExtraFiles() = default;
    virtual Common::Error OpenFile(const Common::String& name,
                                   std::unique_ptr<Common::ri_file>& file) = 0;
};

// A part of a backup that is XML.
class SectionReader {
public:
    virtual ~SectionReader() = default;
    virtual void Reserved2() {}
    virtual Common::Error ReadSection(const std::string& name,
                                      std::shared_ptr<Common::xml_tag>& section) = 0;
};

class DocumentReader {
public:
    virtual ~DocumentReader() = default;
    virtual Common::Error ReadDocument(const Common::Guid& snapshot_id,
                                       std::vector<uint8_t>& document) = 0;  // UTF-8
};

// What a backup holds beside the files of its volumes.
class BackupContents {
public:
    virtual ~BackupContents() = default;
    virtual Common::Error GetExtraFiles(const std::string& application_id,
                                        std::shared_ptr<ExtraFiles>& files) = 0;
    virtual Common::Error OpenDataSet(const std::string& name,
                                      std::shared_ptr<SectionReader>& reader) = 0;
    virtual Common::Error GetDocumentReader(std::shared_ptr<DocumentReader>& reader) = 0;
};

// An opened backup.
class BrowsedSlice {
public:
    virtual ~BrowsedSlice() = default;

    // Its files: a directory with one for each volume.
    virtual Common::Error GetView(std::shared_ptr<Common::i_dir>& view) = 0;
    virtual Common::Error GetBackup(std::shared_ptr<BackupContents>& backup) = 0;
    virtual Common::Error GetVolumes(std::vector<VolumeRecord>& volumes) = 0;
};

class ArchiveBrowser {
public:
    virtual ~ArchiveBrowser() = default;
    virtual Common::Error OpenSlice(const Common::String& uri, const Common::String& password,
                                    const AccessManagement::ProfileCredentials& credentials,
                                    std::unique_ptr<BrowsedSlice>& slice) = 0;

    // The same for the backup itself, where it is reached through something that stands for it.
    virtual Common::Error OpenRealSlice(const Common::String& uri, const Common::String& password,
                                        const AccessManagement::ProfileCredentials& credentials,
                                        std::unique_ptr<BrowsedSlice>& slice) = 0;
};

}  // namespace ArchiveManagement
