/*
 * Reads the two streams of a bunch, one with its index and item records, the other with blob data.
 * BunchCache keeps one reader per bunch number for each. That of the index stream reads the footer
 * when it is made, and finds the index and the encrypted ranges by it. An item record is then read
 * at its offset, from the stream itself or from a decrypted range. Each read of the index stream
 * has its own clone of the file, so threads don't move each other's position.
 */
#include "archive/storages/incremental/bunch_cache.h"

#include <algorithm>

#include "archive/places/messages.h"
#include "archive/places/meta/trailing_record.h"
#include "archive/places/stream_names.h"
#include "backup/crypt/encrypted_file.h"
#include "core/file/checked_operations.h"
#include "io/files/file_delegate.h"
#include "io/files/limited_ri_file.h"
#include "io/files/shared_file.h"
#include "serialization/messages.h"

namespace VizOdiziv::Incremental {

using Common::ri_file;
using Common::String;
using Serialization::FlatDeserializer;

namespace {

String GetBlobStreamName(uint64_t bunch) { return GetBunchStreamName(bunch, u"incr_blob"); }

// A file that several threads read at once.
class SharedFile {
public:
    explicit SharedFile(std::shared_ptr<ri_file> file)
        : clones_(CreateRiFileCloneGenerator(std::make_unique<RIFileDelegate>(std::move(file)))) {}

    std::unique_ptr<ri_file> Open(uint64_t position = 0) const {
        std::unique_ptr<ri_file> clone;
        clones_->Generate(clone);
        Common::CheckedSeek(*clone, position);
        return clone;
    }

private:
    const std::unique_ptr<ValueGenerator<std::unique_ptr<ri_file>>> clones_;
};

BunchFooter ReadBunchFooter(ri_file& stream) {
    const std::vector<uint8_t> record = ReadFooter(stream);
    FlatDeserializer from(record, Serialization::Headerless | Serialization::Utf8Strings);
    BunchFooter footer;
    ReadFields(from, footer);
    return footer;
}

ItemHeader ReadItemHeader(ri_file& file) {
    FlatDeserializer from(file, Serialization::Utf8Strings);
    // Checked before the fields are read, since a newer layout need not match them.
    if (from.GetContentVersion() > kItemHeaderVersion)
        throw Common::Error(Messages::UnsupportedFormat, from.GetContentVersion(),
                            kItemHeaderVersion);
    ItemHeader header;
    ReadFields(from, header);
    return header;
}

}  // namespace

class BunchMetaReader {
public:
    // stream_ must be declared before footer_, which is read through it. The password is kept as a
    // view, so its text must outlive this reader: BunchCache declares password_ before its readers
    // and so destroys it after them.
    BunchMetaReader(std::shared_ptr<ri_file> stream, std::u16string_view password)
        : stream_(std::move(stream)),
          footer_(ReadBunchFooter(*stream_.Open())),
          decrypted_ranges_([this, password](size_t range) { return Decrypt(range, password); }) {}

    Metadata ReadMeta() const {
        const auto file = stream_.Open(footer_.MetaOffset);
        FlatDeserializer from(*file, Serialization::Utf8Strings);
        Metadata meta;
        ReadFields(from, meta);
        return meta;
    }

    ItemHeader ReadItem(uint64_t offset) const {
        const auto& ranges = footer_.EncryptedRanges;
        // Finds the first range that ends after the offset; this needs ascending ranges without
        // overlaps. With 100 to 200 and 300 to 400, offset 350 gives the second range and position
        // 50 in it. Offset 200 gives the second too, but lies before its start and is read as
        // plain.
        const auto range = std::ranges::partition_point(
            ranges, [=](const EncryptedRange& range) { return range.End <= offset; });
        if (range == ranges.end() || offset < range->Start)
            return ReadItemHeader(*stream_.Open(offset));
        const auto decrypted = decrypted_ranges_.Get(range - ranges.begin());
        return ReadItemHeader(*decrypted->Open(offset - range->Start));
    }

private:
    // Once for all items in the range: making the key out of the password takes long.
    std::shared_ptr<const SharedFile> Decrypt(size_t index, std::u16string_view password) const {
        // Checked here and not in the constructor, so that the index and plain records can be read
        // without a password.
        if (password.empty()) throw Common::Error(Messages::PasswordRequired);
        const auto& [start, end] = footer_.EncryptedRanges[index];
        return std::make_shared<SharedFile>(CreateDecryptingRIFile(
            CreateLimitedRiFile(stream_.Open(), start, end - start), password));
    }

    const SharedFile stream_;
    const BunchFooter footer_;
    const CachingRegistry<size_t, std::shared_ptr<const SharedFile>> decrypted_ranges_;
};

String GetMetaStreamName(uint64_t bunch) { return GetBunchStreamName(bunch, u"incr_meta"); }

BunchCache::BunchCache(std::shared_ptr<ArchivePlace> place, std::u16string_view password)
    : place_(std::move(place)),
      password_(password),
      sizes_([this](uint64_t bunch) {
          uint64_t size = 0;
          for (const String& name : {GetMetaStreamName(bunch), GetBlobStreamName(bunch)}) {
              // A bunch without a blob stream counts its index alone. Without an index stream the
              // size is 0.
              if (!place_->DoesExist(name)) break;
              size += place_->GetSize(name);
          }
          return size;
      }),
      meta_readers_([this](uint64_t bunch) {
          return std::make_shared<const BunchMetaReader>(
              place_->OpenForRead(GetMetaStreamName(bunch),
                                  STREAM_OLD_FORMAT | STREAM_CACHED | STREAM_COMMITTED),
              password_);
      }),
      blob_readers_([this](uint64_t bunch) {
          return CreatePositionalReaderOverFile(
              place_->OpenForRead(GetBlobStreamName(bunch), STREAM_OLD_FORMAT));
      }) {}

// The reader is kept, but the index is parsed anew at each call.
Metadata BunchCache::ReadMeta(uint64_t bunch) const { return meta_readers_.Get(bunch)->ReadMeta(); }

ItemHeader BunchCache::ReadItem(uint64_t bunch, uint64_t record_offset) const {
    return meta_readers_.Get(bunch)->ReadItem(record_offset);
}

std::shared_ptr<RandomAccessInputStream> BunchCache::OpenBlob(uint64_t bunch,
                                                              const BlockRange& range) const {
    return CreateStreamOverPositionalReader(blob_readers_.Get(bunch), {}, range);
}

}  // namespace VizOdiziv::Incremental
