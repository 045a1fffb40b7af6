#pragma once

#include <functional>

#include "archive/items/item_reader.h"
#include "archive/storages/applications/machine_files.h"

// Files in a backup of a machine, shown as items:
//
//     directory   "Name", "CreationTime", "ModificationTime"; its files and directories below it
//     solid file  also "Size"; its bytes are a blob
//     split file  also "ChunkSize" and "ChunkCount"; its bytes are items below it, "0" to "n"
//     chunk       "ChunkNo"; 256 KiB as a blob, or what is left of the file
//
// Links and devices are not shown. A file or directory that can't be opened throws at once.
//
// For the storages of applications whose items stand for files of the machine. That of cPanel, the
// only one here, has no such items. So nothing in this module calls these functions; the agent's
// others, which use the same code, may.
namespace VizOdiziv {

enum FileItemType : uint32_t {
    AaibDirectoryItemType = 0x10000001,
    AaibSolidFileItemType = 0x10000002,
    AaibSplitFileItemType = 0x10000003,
    FileChunkItemType = 12,
};

struct FileItemReaderDescription {
    Common::String Path = {};      // on the machine
    PropertyTree Properties = {};  // that the item has besides
    ItemUid Uid = {};              // its type follows from the reader
    uint32_t Rank = 3;             // of all that the item has, and of what is below it
    uint8_t BlobTag = 1;
};

using FileItemReaderCreator = std::function<std::shared_ptr<ItemReader>(
    const std::shared_ptr<MetaSliceAccessor>& slice, const FileItemReaderDescription& description)>;

std::shared_ptr<ItemReader> CreateAaibSolidFileReader(
    const std::shared_ptr<MetaSliceAccessor>& slice, const FileItemReaderDescription& description);
std::shared_ptr<ItemReader> CreateAaibSplitFileReader(
    const std::shared_ptr<MetaSliceAccessor>& slice, const FileItemReaderDescription& description);

// One of the other two opens the files.
std::shared_ptr<ItemReader> CreateAaibDirectoryReader(
    const std::shared_ptr<MetaSliceAccessor>& slice, const FileItemReaderDescription& description,
    FileItemReaderCreator open_file);

}  // namespace VizOdiziv
