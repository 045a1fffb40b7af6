/*
 * Writes backups into a bunch. The root writer makes a LayoutItemWriter for each backup, and these
 * make further ones for the items below. Each collects properties, references and blob ranges in
 * an ItemHeader, which its Close posts to the bunch's buffer, while the bytes of blobs go straight
 * to the stream of their rank. So streams have to be closed before their item, and items before
 * the root. The root's Close finishes the buffer and only then notes blob ranks and times in the
 * main database.
 */
#include "archive/storages/ranked/item_writer.h"

#include "archive/items/item_writer_decorators.h"
#include "archive/items/messages.h"
#include "archive/places/stream_names.h"
#include "archive/storages/ranked/bunches.h"
#include "archive/storages/ranked/messages.h"
#include "core/common/tracing.h"
#include "io/streams/forward_only_streams.h"
#include "tasks/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

// What all writers below a root share.
struct BunchWriting : WritableBunchAccess {
    explicit BunchWriting(const WritableBunchAccess& access) : WritableBunchAccess(access) {}

    std::mutex Mutex;
    std::set<uint32_t> BlobRanks;  // under the mutex
};

// Collects an item in its header. Closing it hands the header over for being written.
class LayoutItemWriter final : public ItemWriter,
                               public std::enable_shared_from_this<LayoutItemWriter> {
public:
    LayoutItemWriter(std::shared_ptr<BunchWriting> bunch, std::shared_ptr<ItemHeader> header)
        : bunch_(std::move(bunch)), header_(std::move(header)) {}

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        EnsureOpen();
        if (properties.empty()) throw Error(Messages::ItemPropertiesEmpty);
        header_->AddProperties(rank, properties);
    }
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override;
    void AddBlob(const BlockInfo& blob, const BlockRange& range) {
        EnsureOpen();
        header_->AddBlob(blob, range);
    }

    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        EnsureOpen();
        return std::make_shared<LayoutItemWriter>(bunch_, header_->CreateChild(rank, uid));
    }
    void AddChildReference(const ItemUid& uid) override {
        EnsureOpen();
        // A reference may lead only to a backup that was found in the archive when the root was
        // made, or to one begun below this root. Others are refused here, before they get into the
        // header.
        if (!bunch_->ReferableBackups->Contain(uid.BackupTime))
            throw Error(Messages::ItemNotResolved, uid.FullPath);
        header_->AddChildReference(uid);
    }
    void RemoveChild(const String&) override {}  // what is written stays

    std::shared_ptr<PathBuilder> GetPath() override {
        throw Error(Messages::OperationNotSupported);
    }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t, const ItemUid&) override {
        throw Error(Messages::OperationNotSupported);
    }

    void Close() override {
        // The move leaves header_ null. That makes later calls throw in EnsureOpen, while a second
        // Close does nothing.
        if (header_) bunch_->ItemsBuffer->Post(std::move(header_));
    }

private:
    void EnsureOpen(Common::Here here = {}) const {
        if (!header_) throw Error(Common::RaisedText(Messages::ObjectInvalid, here));
    }

    const std::shared_ptr<BunchWriting> bunch_;
    std::shared_ptr<ItemHeader> header_;  // null once the item is closed
};

// Writes a blob at the end of its rank's stream, and tells the item where it lies. It begins where
// its first byte lands, so others may be written between its creation and that.
class BlobOutputStream final : public OutputStream {
public:
    BlobOutputStream(std::shared_ptr<LayoutItemWriter> item, std::shared_ptr<PositionalWriter> file,
                     const BlockInfo& blob)
        : item_(std::move(item)),
          file_(std::move(file)),
          stream_name_(GetRankBlobStreamName(blob.Rank)),
          blob_(blob) {}

    // Joins the pieces into one range. Pieces of 50 bytes at 100 and 30 at 150 make {100, 80}. If
    // another blob has got in between and the second piece lands at 170, it doesn't continue the
    // range, and this throws. An empty piece is no gap, wherever it lands.
    void Write(std::shared_ptr<Buffer> buffer) override {
        const BlockRange written = file_->WriteBlock(stream_name_, *buffer);
        if (range_.Size == 0)
            range_ = written;
        else if (written.Position == range_.Position + range_.Size)
            range_.Size += written.Size;
        else if (written.Size != 0)
            throw Error(Messages::BlobInterleavingNotSupported);
    }

    // The item learns of its blob only here, so a stream that is dropped without Close leaves
    // nothing in the header. A blob without bytes is recorded, too, with size 0.
    void Close() override {
        if (range_.Size == 0) Write(CreateEmptyBuffer());  // for the position
        item_->AddBlob(blob_, range_);
    }

private:
    const std::shared_ptr<LayoutItemWriter> item_;
    const std::shared_ptr<PositionalWriter> file_;
    const String stream_name_;
    const BlockInfo blob_;
    BlockRange range_;
};

std::shared_ptr<RandomAccessOutputStream> LayoutItemWriter::CreateBlob(const BlockInfo& blob) {
    EnsureOpen();
    {
        // Items on several threads share the set. A rank is noted as soon as a blob is begun, even
        // if nothing is written to it later.
        const std::lock_guard guard(bunch_->Mutex);
        bunch_->BlobRanks.insert(blob.Rank);
    }
    // The stream holds the item through shared_from_this, as its Close calls AddBlob. That works
    // only because each LayoutItemWriter is made by make_shared.
    return CreateRandomAccessOutputStreamStub(
        std::make_unique<BlobOutputStream>(shared_from_this(), bunch_->BlobWriter, blob));
}

class SqliteRankedRootWriter final : public InvalidItemWriter {
public:
    SqliteRankedRootWriter(const WritableBunchAccess& access, const Data::Database& main_database,
                           uint64_t bunch, const std::shared_ptr<LinkResolver>& resolver,
                           uint32_t archive_version)
        : bunch_(std::make_shared<BunchWriting>(access)),
          main_database_(main_database),
          bunch_number_(bunch),
          resolver_(resolver),
          archive_version_(archive_version) {
        const auto archive = resolver_->GetRoot();
        if (!archive) return;
        Common::TraceExceptionOf([&] {  // a backup without references needs none of them
            for (const auto item = archive->GetChildren(); item->IsValid(); item->MoveNext())
                bunch_->ReferableBackups->Add(item->GetValue()->GetUid().BackupTime);
        });
    }

    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        if (is_closed_) throw Error(Messages::ObjectInvalid);
        backup_times_.insert(uid.BackupTime);
        // Added before anything is written below, so items of this backup may refer to others of
        // the same backup.
        bunch_->ReferableBackups->Add(uid.BackupTime);
        const auto databases = std::make_shared<ItemWritingDatabaseProvider>(
            bunch_->Databases, resolver_->GetPropertyNameEncoder(), archive_version_);
        return std::make_shared<LayoutItemWriter>(
            bunch_, std::make_shared<ItemHeader>(rank, uid, databases));
    }

    void Close() override {
        if (std::exchange(is_closed_, true)) throw Error(Messages::ObjectInvalid);
        // Comes first: if it throws, the main database gets neither ranks nor times from this
        // Close. The set of ranks is read below without the mutex, so no blob may be begun any
        // more.
        bunch_->ItemsBuffer->Finish();
        AddBlobRanks(main_database_, bunch_number_, bunch_->BlobRanks);
        if (!backup_times_.empty())
            UpdateBunchTimes(main_database_, bunch_number_, *backup_times_.begin(),
                             *backup_times_.rbegin());
    }

private:
    const std::shared_ptr<BunchWriting> bunch_;
    const Data::Database main_database_;
    const uint64_t bunch_number_;
    const std::shared_ptr<LinkResolver> resolver_;
    const uint32_t archive_version_;
    BackupTimes backup_times_;
    bool is_closed_ = false;
};

}  // namespace

std::shared_ptr<ItemWriter> CreateSqliteRankedRootWriter(
    const WritableBunchAccess& access, const Data::Database& main_database, uint64_t bunch,
    const std::shared_ptr<LinkResolver>& resolver, uint32_t archive_version) {
    return std::make_shared<SqliteRankedRootWriter>(access, main_database, bunch, resolver,
                                                    archive_version);
}

}  // namespace VizOdiziv
