#pragma once

#include "archive/format/archive.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/stream.h"

namespace ArchiveApi {

// An archive that is only read. Its items must not outlive it.
class InputArchiveImpl final : public Archive {
public:
    // Without a data file, items have only what lies in the metadata. Both streams must have their
    // key.
    InputArchiveImpl(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data);

    std::shared_ptr<Item> FindSubitem(uint64_t id) override;
    std::shared_ptr<ItemEnumerator> EnumSubitems() override;
    void Close() override {}
    ArchiveOptions& GetArchiveOptions() override { return *options_; }
    std::shared_ptr<Item> GetLastSubitem() override;
    std::shared_ptr<SliceEnumerator> EnumSlices() override;
    std::recursive_mutex& GetMutex() override { return input_.GetMutex(); }

private:
    const std::shared_ptr<Stream> metadata_, data_;
    const std::shared_ptr<ArchiveOptions> options_;
    OutputInvalidateSupp invalidation_;  // what is declared while the archive is read
    RiFilesInputArchive input_;
};

}  // namespace ArchiveApi
