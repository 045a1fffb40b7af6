#pragma once

#include "archive/format/archive.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/archive_file.h"

namespace ArchiveApi {

// An archive that is only read. Its items must not outlive it.
class InputArchiveImpl final : public Archive {
public:
    // Without a data file, items have only what lies in the metadata. Both streams must have their
    // key.
    InputArchiveImpl(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data);

    // The root has neither versions nor attributes.
    std::shared_ptr<Item> GetLinkedItem() override { return nullptr; }
    std::shared_ptr<Item> GetRootLinkedItem() override { return nullptr; }
    std::shared_ptr<ItemEnumerator> EnumLinkedFromItems(uint64_t largest_id) override;
    std::shared_ptr<ItemEnumerator> EnumLinkedToItems() override;
    std::shared_ptr<AttributeEnumerator> EnumAttributes(uint32_t kind) override;

    std::shared_ptr<Item> FindSubitem(uint64_t id) override;
    void Close() override {}
    ArchiveOptions& GetArchiveOptions() override { return *options_; }

    uint16_t GetArchiveVersion() const { return input_.GetArchiveVersion(); }
    void RaiseArchiveVersion(uint16_t version) { input_.RaiseArchiveVersion(version); }
    uint64_t GetNonresidentDataSize() { return input_.GetDataSize(TYPE_DATA_NON_RESIDENT); }

private:
    RiFilesInputArchive& GetInput() override { return input_; }

    const std::shared_ptr<Stream> metadata_, data_;
    const std::shared_ptr<ArchiveOptions> options_;
    OutputInvalidateSupp invalidation_;  // what is declared while the archive is read
    RiFilesInputArchive input_;
};

}  // namespace ArchiveApi
