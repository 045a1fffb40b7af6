/*
 * Builds archives in the incremental format in memory: an incr_meta and an incr_blob stream for
 * each chain, then one list of the chain numbers. The meta stream holds the items below the
 * backups first, encrypted if there is a password, then the backups themselves, a table of bunches
 * and backups, and a footer followed by its length. Each record is appended after those it points
 * to, because it needs their offsets. Backups and bunches add up in the writer, so a later chain
 * also lists those of the chains before it, and the order of the chains matters.
 */
#pragma once

#include <algorithm>

#include "archive/items/item_encoding.h"
#include "archive/places/stream_names.h"
#include "archive/storages/chains.h"
#include "backup/crypt/encrypted_file.h"
#include "core/file/checked_operations.h"
#include "core/file/memory_file.h"
#include "support/item_tree.h"
#include "support/memory_place.h"
#include "support/place_backup.h"

// Writes the archives that are only read today.
namespace VizOdiziv {

// A MetaVersion below 3 leaves out ArchiveVersion and PropertyNames, whatever they hold. An empty
// Password means neither encryption nor an encrypted range in the footer.
struct IncrementalFormat {
    uint8_t Format = 3;
    uint8_t MetaVersion = 3;
    uint8_t ItemVersion = 2;
    uint32_t StringFlags = Serialization::Utf8Strings;
    uint32_t ArchiveVersion = 3;
    std::vector<std::string> PropertyNames = {};
    Common::String Password = {};  // encrypts what is below the backups
};

// Backups needs at least one element, as the times of its first and last one are taken unchecked
// for the table of bunches.
struct IncrementalChain {
    uint64_t Number = 0;
    std::vector<TreeItem> Backups;
};

class IncrementalArchiveWriter {
public:
    explicit IncrementalArchiveWriter(IncrementalFormat format) : format_(std::move(format)) {}

    // What the place gets of a bunch's meta stream in place of that.
    std::function<std::string(std::string)> ChangeMeta = [](std::string meta) { return meta; };

    void Write(ArchivePlace& place, const std::vector<IncrementalChain>& chains) {
        std::set<uint64_t> numbers;
        for (const IncrementalChain& chain : chains) {
            numbers.insert(chain.Number);
            WriteChain(chain);
            const auto write = [&](const Common::String& kind, const std::string& bytes) {
                WriteStream(
                    *place.OpenForWrite(GetBunchStreamName(chain.Number, kind), STREAM_OLD_FORMAT),
                    bytes);
            };
            // ChangeMeta gets the finished bytes, with the encryption done and the footer's length
            // at the end, so no offset or length is adapted to what it changes.
            write(u"incr_meta", ChangeMeta(meta_));
            write(u"incr_blob", blobs_);
        }
        WriteChainList(place, u"Incremental.chains", numbers);
    }

private:
    using Serializer = Serialization::FlatSerializer;

    struct Child {
        uint64_t Offset;
        int64_t Time;
        Common::String Name;
    };
    struct Backup {
        TreeItem Item;
        std::vector<Child> Children;
    };

    void WriteChain(const IncrementalChain& chain) {
        meta_ = "start";  // so that offsets differ from positions in the encrypted range
        blobs_ = "blobs";
        // Only the items below the backups are written here, so that they alone fall into the
        // range that is encrypted next. Their offsets are those of the plain text and stay as they
        // are when encryption changes its length.
        for (const TreeItem& backup : chain.Backups)
            backups_.push_back({backup, WriteChildren(backup)});
        const uint64_t start = 5;
        if (!format_.Password.empty()) meta_ = "start" + Encrypt(meta_.substr(start));
        const uint64_t end = meta_.size();

        // Backups of earlier chains are written again, with the offsets that their children got in
        // the meta stream of their own chain. If one chain has the times 10 and 11 and the next
        // has 12, the second stream gets three roots, but only the lower items of the last.
        std::vector<Child> roots;
        for (const Backup& backup : backups_)
            roots.push_back(WriteItem(backup.Item, backup.Children));

        const uint64_t meta_offset = meta_.size();
        Serializer to(format_.Format, format_.MetaVersion, format_.StringFlags);
        // These are the first and the last by position, not the least and the greatest time.
        bunches_.push_back({chain.Number, chain.Backups.front().Uid.BackupTime,
                            chain.Backups.back().Uid.BackupTime});
        to.WriteTag(1);
        to.WriteSizeField(bunches_.size());
        for (const auto& [number, first, last] : bunches_) {
            to.WriteTag(2);
            to.WriteUInt64(1, number);
            to.WritePodMarker4(2, first);
            to.WritePodMarker4(3, last);
        }
        to.WriteTag(2);
        to.WriteSizeField(roots.size());
        for (const Child& root : roots) {
            to.WriteTag(2);
            to.WriteTag(1);
            WriteDescriptor(to, root);
            to.WriteTag(2);
            to.WriteUInt64(1, 5);
            // Both values turn up in an archive with even and odd times: 10 gives 0, 11 gives
            // 1000.
            to.WriteUInt64(2, root.Time % 2 ? 1000 : 0);
            // The fields that older versions lack are the last of the record, so it can simply end
            // here.
            if (format_.MetaVersion < 3) continue;
            to.WriteUInt32(3, format_.ArchiveVersion);
            to.WriteTag(4);
            to.WriteSizeField(format_.PropertyNames.size());
            for (const std::string& name : format_.PropertyNames) to.Write(2, name);
        }
        Append(to);

        // An odd chain number sets the Headerless flag and an even one does not, so two
        // neighbouring chains cover both kinds of footer.
        Serializer footer(3, chain.Number % 2 * Serialization::Headerless);
        footer.WriteUInt64(1, meta_offset);
        footer.WriteTag(2);
        footer.WriteSizeField(format_.Password.empty() ? 0 : 1);
        if (!format_.Password.empty()) {
            footer.WriteTag(2);
            footer.WriteUInt64(1, start);
            footer.WriteUInt64(2, end);
        }
        // The length does not count its own 8 bytes, which are appended raw in the byte order of
        // the machine. From the end of the stream it leads to the footer, and that leads to
        // meta_offset.
        const uint64_t length = Append(footer);
        meta_.append(reinterpret_cast<const char*>(&length), sizeof length);
    }

    // Goes depth first: the argument is complete before WriteItem runs, so the records of children
    // stand before that of their parent. References get no record here, as WriteItem only names
    // them by their uid.
    std::vector<Child> WriteChildren(const TreeItem& item) {
        std::vector<Child> children;
        for (const TreeItem& child : item.Children)
            if (!child.IsReference) children.push_back(WriteItem(child, WriteChildren(child)));
        return children;
    }

    // What is called "loop" is its own child, too.
    Child WriteItem(const TreeItem& item, std::vector<Child> children) {
        // The size before anything is appended is where this record will begin, so an item can
        // know its own offset while it is being written.
        const Child self{meta_.size(), item.Uid.BackupTime, item.Uid.FullPath};
        if (item.Uid.FullPath == u"loop") children.push_back(self);
        Serializer to(format_.Format, format_.ItemVersion, format_.StringFlags);
        to.WriteUInt32(1, item.Rank);
        to.WriteTag(2);
        WriteUid(to, item.Uid);
        to.WriteTag(3);
        WriteFields(to, item.Properties);
        to.WriteTag(4);
        to.WriteSizeField(item.Blobs.size());
        for (const BlobData& blob : item.Blobs) {
            to.WriteTag(2);
            to.WriteUInt8(1, blob.Tag.Tag);
            to.WriteTag(2);
            to.WriteUInt32(1, blob.Tag.Rank);
            to.WriteTag(2);
            // The position is taken before the bytes are appended. The first blob of a chain gets
            // 5, behind the word that blobs_ starts with.
            to.WriteUInt64(1, blobs_.size());
            to.WriteUInt64(2, blob.Data->GetDataSize());
            blobs_.append(reinterpret_cast<const char*>(blob.Data->GetData()),
                          blob.Data->GetDataSize());
        }
        to.WriteTag(5);
        to.WriteSizeField(
            std::ranges::count_if(item.Children, [](auto& child) { return child.IsReference; }));
        for (const TreeItem& child : item.Children) {
            if (!child.IsReference) continue;
            to.WriteTag(2);
            WriteUid(to, child.Uid);
        }
        to.WriteTag(6);
        to.WriteSizeField(children.size());
        for (const Child& child : children) {
            to.WriteTag(2);
            WriteDescriptor(to, child);
        }
        Append(to);
        return self;
    }

    static void WriteUid(Serializer& to, const ItemUid& uid) {
        to.Write(1, uid.FullPath);
        to.WriteUInt32(2, uid.ItemType);
        to.WritePodMarker4(3, uid.BackupTime);
    }
    static void WriteDescriptor(Serializer& to, const Child& child) {
        to.WriteUInt64(1, child.Offset);
        to.WritePodMarker4(2, child.Time);
        to.Write(3, child.Name);
    }

    size_t Append(Serializer& record) {
        const std::vector<uint8_t> bytes = record.TakeResult();
        meta_.append(bytes.begin(), bytes.end());
        return bytes.size();
    }
    // The size is taken only after the flush, since the encrypting file may hold bytes back until
    // then. It can differ from the size of the text.
    std::string Encrypt(const std::string& text) const {
        const auto file = std::make_shared<Common::MemoryFile>();
        const auto encrypted = CreateEncryptingOFile(file, format_.Password, 1);
        Common::CheckedWrite(*encrypted, text.data(), text.size());
        Common::CheckedFlush(*encrypted);
        std::string bytes(file->GetSize(), '\0');
        Common::CheckedSeek(*file, 0);
        Common::CheckedRead(*file, bytes.data(), bytes.size());
        return bytes;
    }

    IncrementalFormat format_;
    std::string meta_, blobs_;     // of the bunch that is being written
    std::vector<Backup> backups_;  // of all chains so far
    // Like backups_ this is never emptied, so a second call of Write goes on where the first one
    // ended.
    std::vector<std::tuple<uint64_t, int64_t, int64_t>> bunches_;
};

}  // namespace VizOdiziv
