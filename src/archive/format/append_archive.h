#pragma once

#include "archive/format/archive.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/archive_file.h"
#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {

// An archive to which sessions are appended. Items that are looked up are those that it has; new
// ones go into a session that begins with the first of them and ends with Save. Without Save it
// never was. After Save, items that were looked up before can still be read, and new ones only
// dropped.
class AppendArchiveImpl final : public Archive {
public:
    // Both streams must be writable and have their key. The files may be empty.
    AppendArchiveImpl(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                      uint32_t operation_value);

    std::shared_ptr<Item> CreateSubitem() override;
    std::shared_ptr<Item> CreateLinkedSubitem(uint64_t link_to) override;
    std::shared_ptr<Item> FindSubitem(uint64_t id) override;
    void InvalidateItem() override;  // begins the session, and invalidates nothing
    void Close() override { Save(); }

    bool HasLostData() override;
    ArchiveOptions& GetArchiveOptions() override { return *options_; }
    void Save() override;
    void SaveInvalidation() override { GetAppend().output->SaveInvalidation(); }
    void GiveUp() override;
    void MemorizeItem(Item& item) override;
    std::shared_ptr<Item> GetMemorizedItem(uint64_t id) override;

    uint64_t GetNonresidentDataSize();  // all ones when it can't be told

private:
    // Those of the archive, which know how it stands.
    class Options final : public ArchiveOptions {
    public:
        Options(AppendArchiveImpl& archive, const ArchiveOptions& stored)
            : ArchiveOptions(stored), archive_(archive) {}
        uint64_t GetCurrentSize() override { return archive_.GetNonresidentDataSize(); }
        void EnableLastSessionCheck() override;

    private:
        AppendArchiveImpl& archive_;
    };

    // The archive as it is, and the session that is being written.
    struct Append {
        Append(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
               std::shared_ptr<Options> options);
        ~Append() { EndOutput(); }
        void EndOutput();

        RiFilesInputArchive input;
        std::optional<OutputArchive> output;
    };
    Append& GetAppend();  // opened when it is needed
    RiFilesInputArchive& GetInput() override { return GetAppend().input; }

    const std::shared_ptr<Stream> metadata_, data_;
    const std::shared_ptr<Options> options_;
    std::recursive_mutex mutex_;  // of what follows
    std::unique_ptr<Append> append_;
    std::vector<std::unique_ptr<Append>> saved_;  // whose items may still be read
    std::optional<uint64_t> saved_size_;
};

}  // namespace ArchiveApi
