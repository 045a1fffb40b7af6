/*
 * Shows files and directories of a backed-up machine as items. A Create function reads the entry's
 * times through the slice, opens the file or directory and hands both to a reader. A directory
 * opens its files through the creator it was given and its directories with that same creator, so
 * one choice between solid and split files holds for the whole tree. The chunks of a split file
 * share its one open file.
 */
#include "archive/storages/applications/file_item_readers.h"

#include "core/file/messages.h"
#include "core/text/number_text.h"
#include "io/enumerators.h"
#include "io/streams/positional_reader.h"

namespace VizOdiziv {
namespace {

using Common::EntryType;
using Common::String;

// Chunk numbers count in units of this size, so another value would make the same number name
// other bytes.
constexpr uint64_t kChunkSize = 256 * 1024;

// What all have in common: one set of properties, and a blob if there is a file.
class FileItemReader : public ItemReader {
public:
    // Without a file the item has no blob; a split file and a directory are built that way. The
    // range is the part of the file that the blob covers.
    explicit FileItemReader(FileItemReaderDescription item,
                            std::shared_ptr<PositionalReader> file = nullptr,
                            const BlockRange& range = {})
        : item_(std::move(item)), file_(std::move(file)), range_(range) {}

    std::vector<uint32_t> GetPropertyRanks() const override { return {item_.Rank}; }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        if (rank != item_.Rank) return ItemReader::ReadProperties(rank, properties);  // throws
        properties = item_.Properties;
    }
    std::vector<BlockInfo> GetBlobs() const override {
        if (!file_) return {};
        return {{item_.BlobTag, item_.Rank}};
    }
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override {
        if (!file_ || tag != item_.BlobTag) return ItemReader::ReadBlob(tag);  // throws
        return CreateStreamOverPositionalReader(file_, item_.Path, range_);
    }
    uint32_t GetRank() const override { return item_.Rank; }
    ItemUid GetUid() const override { return item_.Uid; }

protected:
    bool IsOtherBackup(const ItemUid& child) const {
        // A time of 0 asks for no particular backup and so fits; any other must equal the item's
        // own.
        return child.BackupTime != 0 && child.BackupTime != item_.Uid.BackupTime;
    }

    // Without the parent's own properties.
    FileItemReaderDescription DescribeChild(const String& name) const {
        // The uid holds the bare name, not the whole path. Path stays empty as well: a directory
        // fills it in, a chunk doesn't.
        return {.Uid = {.FullPath = name, .BackupTime = item_.Uid.BackupTime},
                .Rank = item_.Rank,
                .BlobTag = item_.BlobTag};
    }

    const FileItemReaderDescription item_;

private:
    const std::shared_ptr<PositionalReader> file_;
    const BlockRange range_;
};

class SplitFileReader final : public FileItemReader,
                              public std::enable_shared_from_this<SplitFileReader> {
public:
    // The file is kept here and not given to the base class, which would otherwise offer the whole
    // of it as a blob.
    SplitFileReader(FileItemReaderDescription item, std::shared_ptr<PositionalReader> chunks,
                    uint64_t size)
        : FileItemReader(std::move(item)), chunks_(std::move(chunks)), size_(size) {}

    static uint64_t GetChunkCount(uint64_t size) {
        // Rounds up without adding to the size first, which could overflow: 600 KiB gives 2 + 1 =
        // 3 chunks, 512 KiB gives 2 and an empty file none.
        return size / kChunkSize + (size % kChunkSize != 0);
    }

    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        uint64_t number;
        // The limit also keeps OpenChunk from an offset beyond the end, where size_ - offset would
        // wrap around. The number is written back as text and compared, so that a chunk has just
        // one name.
        const bool is_chunk = Common::TryParseDecimal(name.FullPath, number) &&
                              number < GetChunkCount(size_) &&
                              name.FullPath == Common::ToUtf16String(number);  // not "01"
        return is_chunk && !IsOtherBackup(name) ? OpenChunk(number) : nullptr;
    }

    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        // The function holds a shared pointer to the reader, so the enumerator can outlive the
        // caller's own. This needs a reader that a shared_ptr owns already.
        return MakeTransformingEnumerator(
            MakeContainerEnumerator(std::views::iota(uint64_t{0}, GetChunkCount(size_))),
            [file = shared_from_this()](uint64_t number) { return file->OpenChunk(number); });
    }

private:
    std::shared_ptr<ItemReader> OpenChunk(uint64_t number) const {
        const uint64_t offset = number * kChunkSize;
        FileItemReaderDescription chunk = DescribeChild(Common::ToUtf16String(number));
        chunk.Uid.ItemType = FileChunkItemType;
        chunk.Properties["ChunkNo"] = number;
        // In a file of 600 KiB, chunk 2 starts at 512 KiB and gets the 88 KiB that are left.
        return std::make_shared<FileItemReader>(
            std::move(chunk), chunks_, BlockRange{offset, std::min(kChunkSize, size_ - offset)});
    }

    const std::shared_ptr<PositionalReader> chunks_;
    const uint64_t size_;
};

class DirectoryReader final : public FileItemReader,
                              public std::enable_shared_from_this<DirectoryReader> {
public:
    // The directory is opened with item_ and slice_, since the parameters have been moved from by
    // then. Both must therefore be initialized before directory_: the base class comes first, and
    // slice_ has to stay declared above it.
    DirectoryReader(FileItemReaderDescription item, std::shared_ptr<MetaSliceAccessor> slice,
                    FileItemReaderCreator open_file)
        : FileItemReader(std::move(item)),
          slice_(std::move(slice)),
          open_file_(std::move(open_file)),
          directory_(slice_->OpenDir(item_.Path)) {}

    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        const String& text = name.FullPath;
        if (text.empty() || text == u"." || text == u".." || text.find(u'/') != text.npos ||
            IsOtherBackup(name))
            return nullptr;
        const auto type = FindType(text);
        return type && IsShown(*type) ? Open({text, *type}) : nullptr;
    }

    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        // The entries are gathered first, under the mutex. Opening a child goes through the slice
        // and not through this iterator, so it doesn't take the mutex.
        std::vector<Entry> entries;
        const std::lock_guard guard(mutex_);
        for (const auto entry = directory_->GetIterator(); !entry->IsEnd(); entry->Next()) {
            const EntryType type = entry->FileType();
            if (IsShown(type)) entries.push_back({entry->FileName(), type});
        }
        return MakeTransformingEnumerator(MakeContainerEnumerator(std::move(entries)),
                                          [directory = shared_from_this()](const Entry& entry) {
                                              return directory->Open(entry);
                                          });
    }

private:
    struct Entry {
        String Name;
        EntryType Type;
    };

    static bool IsShown(EntryType type) {
        return type == EntryType::File || Common::IsListedDirectory(type);
    }

    std::optional<EntryType> FindType(const String& name) const {
        const std::lock_guard guard(mutex_);
        try {
            return directory_->GetIterator(name)->FileType();
        } catch (const Common::Error& error) {
            // Both codes count as there being no such name, which gives an empty result. Other
            // errors go on to the caller, so a directory that can't be read isn't taken for one
            // without the child.
            if (error.FindByCode(Messages::FileNotFound.code) ||
                error.FindByCode(Messages::EndOfFile.code))
                return {};
            throw;
        }
    }

    std::shared_ptr<ItemReader> Open(const Entry& entry) const {
        FileItemReaderDescription item = DescribeChild(entry.Name);
        item.Path = item_.Path + (item_.Path.ends_with(u'/') ? u"" : u"/") + entry.Name;
        return entry.Type == EntryType::File ? open_file_(slice_, item)
                                             : CreateAaibDirectoryReader(slice_, item, open_file_);
    }

    const std::shared_ptr<MetaSliceAccessor> slice_;
    const FileItemReaderCreator open_file_;
    mutable std::mutex mutex_;  // for the directory
    const std::unique_ptr<DirAdapter<Common::i_dir>> directory_;
};

// Adds what every file and directory has.
FileItemReaderDescription Complete(FileItemReaderDescription item, FileItemType type,
                                   MetaSliceAccessor& slice) {
    const auto entry = slice.GetIterator(item.Path);
    item.Uid.ItemType = type;
    item.Properties["Name"] = item.Path;
    item.Properties["CreationTime"] = static_cast<uint64_t>(entry->CreationTime());
    item.Properties["ModificationTime"] = static_cast<uint64_t>(entry->ModificationTime());
    return item;
}

struct OpenFileItem {
    OpenFileItem(const FileItemReaderDescription& description, FileItemType type,
                 MetaSliceAccessor& slice)
        : item(Complete(description, type, slice)),
          file(CreatePositionalReaderOverFile(slice.OpenFile(item.Path))),
          size(file->GetSize(item.Path)) {
        item.Properties["Size"] = size;
    }

    // Declared in the order in which the constructor needs them: the file is opened by the item's
    // path, and the size is read from the file.
    FileItemReaderDescription item;
    std::shared_ptr<PositionalReader> file;
    uint64_t size;
};

}  // namespace

std::shared_ptr<ItemReader> CreateAaibSolidFileReader(
    const std::shared_ptr<MetaSliceAccessor>& slice, const FileItemReaderDescription& description) {
    const OpenFileItem open(description, AaibSolidFileItemType, *slice);
    // An empty file still has a blob, of no bytes, whereas a split one has no chunks.
    return std::make_shared<FileItemReader>(open.item, open.file, BlockRange{0, open.size});
}

std::shared_ptr<ItemReader> CreateAaibSplitFileReader(
    const std::shared_ptr<MetaSliceAccessor>& slice, const FileItemReaderDescription& description) {
    OpenFileItem open(description, AaibSplitFileItemType, *slice);
    open.item.Properties["ChunkSize"] = kChunkSize;
    open.item.Properties["ChunkCount"] = SplitFileReader::GetChunkCount(open.size);
    return std::make_shared<SplitFileReader>(open.item, open.file, open.size);
}

std::shared_ptr<ItemReader> CreateAaibDirectoryReader(
    const std::shared_ptr<MetaSliceAccessor>& slice, const FileItemReaderDescription& description,
    FileItemReaderCreator open_file) {
    return std::make_shared<DirectoryReader>(Complete(description, AaibDirectoryItemType, *slice),
                                             slice, std::move(open_file));
}

}  // namespace VizOdiziv
