/*
 * Tests how the snapshot of an instance is looked up in a backup and how its document is then
 * read. One Backup object plays the slice and all the readers it hands out: the data set leads to
 * the section instance-details, the section to a snapshot id, and the id to a document whose text
 * repeats it. The text thus shows which id was used.
 */
#include "archive/storages/applications/instance_details.h"

#include <gtest/gtest.h>

#include "core/file/memory_file.h"
#include "core/xml/xml_reader.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace ArchiveManagement;
using Common::Error;
using Common::String;

constexpr char kDataSet[] = "data set";
constexpr char kSnapshot[] = "8F0372E1-9FED-42C3-8F8D-664FDD223C5E";

// Its documents hold the id for which they were asked.
class Backup final : public SliceAccessor,
                     public BackupContents,
                     public SectionReader,
                     public DocumentReader {
public:
    std::shared_ptr<Common::i_dir> OpenRootDirectory() override { return nullptr; }
    std::vector<VolumeRecord> GetVolumes() override { return {}; }
    std::shared_ptr<BackupContents> GetBackup() override { return Share<BackupContents>(); }
    Error GetExtraFiles(const std::string&, std::shared_ptr<ExtraFiles>&) override { return {}; }
    // The reader is set even when the name is wrong, so the returned error alone tells that
    // opening failed.
    Error OpenDataSet(const std::string& name, std::shared_ptr<SectionReader>& reader) override {
        reader = Share<SectionReader>();
        return name == kDataSet ? Error() : Error(5);
    }
    Error GetDocumentReader(std::shared_ptr<DocumentReader>& reader) override {
        reader = Share<DocumentReader>();
        return {};
    }
    Error ReadSection(const std::string& name, std::shared_ptr<Common::xml_tag>& section) override {
        if (name != "instance-details") return Error(6);
        Common::MemoryFile file;
        Common::Write(file, details.data(), details.size());
        file.Rewind();
        std::unique_ptr<Common::xml_tag> root;
        uint32_t line, column;
        // Text that can't be loaded leaves section as it was and still returns no error, so the
        // caller has to look at the pointer itself.
        if (LoadXml(root, file, line, column)) section = std::move(root);
        return {};
    }
    Error ReadDocument(const Common::Guid& id, std::vector<uint8_t>& document) override {
        const std::string text = prefix + id.ToString();
        document.assign(text.begin(), text.end());
        return {};
    }

    std::string details;
    std::string prefix = "\xC3\xA9 ";

private:
    template <class Interface>
    std::shared_ptr<Interface> Share() {
        // The pointer owns nothing, so the Backup may live on the stack, but it must outlive each
        // pointer handed out.
        return {std::shared_ptr<void>(), this};
    }
};

TEST(InstanceDetails, LeadToTheSnapshotOfAnInstance) {
    // Element names keep their case, so neither other nor Instance counts for the id a. Instance
    // ids don't: strasse fits the entry with the sharp s, which stands before STRASSE and wins.
    const std::string list = std::string(R"(<instance-details><other instance-id="a"/>
        <Instance instance-id="a"/>
        <instance instance-id="Stra)") +
                             "\xC3\x9F" + R"(e" snapshot-id=")" + kSnapshot + R"("/>
        <instance instance-id="STRASSE" snapshot-id="second"/>
        <instance instance-id="bad" snapshot-id="no GUID"/><instance instance-id="none"/>
        </instance-details>)";
    const struct {
        std::string details;
        const char16_t* instance;
        uint32_t code;  // 0: it is found
    } cases[] = {
        {list, u"strasse", 0},
        {list, u"a", 0x1E2003B},
        {list, u"bad", 0xE60005},
        {list, u"none", 0xE60005},
        {"<Instance-details/>", u"strasse", 0x1E2003C},
        {"", u"strasse", 0x1E2003A},
    };
    Backup backup;
    for (const auto& c : cases) {
        backup.details = c.details;
        Common::Guid id;
        const Error error =
            ThrownError([&] { id = GetInstanceSnapshotId(backup, kDataSet, c.instance); });
        EXPECT_EQ(error.GetCode(), c.code) << Common::Utf8FromUtf16(c.instance);
        // After a failed lookup the id stays zero. GetBackupDocument doesn't fail then: it reads
        // the document of the zero id.
        const std::string expected = c.code ? Common::Guid().ToString() : kSnapshot;
        EXPECT_EQ(id.ToString(), expected);
        EXPECT_EQ(GetBackupDocument(backup, kDataSet, c.instance),
                  u"\u00E9 " + Common::Utf16FromUtf8(expected));
    }
    EXPECT_EQ(ThrownError([&] { GetInstanceSnapshotId(backup, "other", u"a"); }).GetCode(), 5u);
    // The byte 0xFF can't occur in UTF-8, so turning the document into UTF-16 fails.
    backup.prefix = "\xFF";
    EXPECT_EQ(ThrownError([&] { GetBackupDocument(backup, kDataSet, u"a"); }).GetCode(),
              0x15D0010u);
}

}  // namespace
}  // namespace VizOdiziv
