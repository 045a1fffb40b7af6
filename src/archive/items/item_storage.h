#pragma once

#include <map>

#include "archive/items/item_writer.h"

namespace VizOdiziv {

class ArchivePlace;
class BatchQueryProcessor;
class LinkResolver;
class PropertyNameEncoder;
struct ArchiveOpenParameters;

// Backups that can only be deleted together are a chain, with a number that all storages of an
// archive share. A plan says which backups go from which chain.
using DeletionPlan = std::map<uint64_t, BackupTimes>;

// What the storages of one archive learn about each other.
class ItemStorageCoordinator {
public:
    virtual uint64_t GetSequenceNumber() = 0;  // of the chain to which a new backup belongs
    virtual ~ItemStorageCoordinator() = default;
};

// The reading side of a storage. Only OpenRoot has to be there; one that can't delete backups,
// answer queries or check itself overrides nothing else.
class ItemStorageReader {
public:
    // The storage's root, whose children are the backups; null when there is none. The resolver
    // finds what references name, and carries the names of encoded properties.
    virtual std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) = 0;

    // The chains that hold these backups, and of a plan those that it covers wholly. No other
    // backups can be deleted: a storage without chains puts all that it holds into one.
    virtual DeletionPlan GroupByChain(const BackupTimes&) { return {}; }
    virtual DeletionPlan KeepFullyCoveredChains(const DeletionPlan& plan) { return plan; }

    // A processor that answers queries faster than a walk over the items can; null without one.
    virtual std::shared_ptr<BatchQueryProcessor> CreateBatchQueryProcessor() { return nullptr; }

    // That of the stored data. An archive with a newer one than the client knows isn't opened.
    virtual std::optional<uint32_t> GetArchiveVersion(const std::shared_ptr<LinkResolver>&) {
        return {};
    }

    // These throw OperationNotSupported where the storage can't do it.
    virtual void CheckItems(const DeletionPlan& items);
    virtual void Check();
    virtual void ReplicateItems(const std::vector<ItemUid>& items);

    // The limits of what else is written while the storage is read.
    virtual void SetWriteSpeed(uint32_t) {}
    virtual void SetWriteSpeedPercent(uint32_t) {}

    // Whatever the storage has for those who know it; mostly null.
    virtual std::shared_ptr<void> GetAuxiliaryObject() { return nullptr; }

    virtual ~ItemStorageReader() = default;
};

class ItemStorageWriter {
public:
    // The root, below which a backup is created.
    virtual std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree& options,
                                                 const std::shared_ptr<LinkResolver>& resolver) = 0;

    virtual void DeleteBackups(const DeletionPlan& plan,
                               const std::shared_ptr<PropertyNameEncoder>& encoder) = 0;

    // Brings what was written to the archive's place. The backup exists once the place is
    // committed.
    virtual void Save() = 0;

    // Comes after Save. Stores what lists the backups, like the main database of the ranked
    // storage, and ends the writer. True: it changed the storage.
    virtual bool Close(bool update_metadata) = 0;

    // Comes once all storages of the archive are open. Gives the greatest number of a chain where
    // the storage has chains.
    virtual std::optional<uint64_t> SetCoordinator(const std::shared_ptr<ItemStorageCoordinator>&) {
        return {};
    }

    virtual void SetWriteSpeed(uint32_t) {}
    virtual void SetWriteSpeedPercent(uint32_t) {}
    virtual void DeleteArchive();  // throws OperationNotSupported where the storage can't do it

    virtual ~ItemStorageWriter() = default;
};

// The bases of storages that change some operations of another one.
class ItemStorageReaderDelegate : public ItemStorageReader {
public:
    explicit ItemStorageReaderDelegate(std::shared_ptr<ItemStorageReader> reader)
        : reader_(std::move(reader)) {}

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) override {
        return reader_->OpenRoot(resolver);
    }
    DeletionPlan GroupByChain(const BackupTimes& backups) override {
        return reader_->GroupByChain(backups);
    }
    DeletionPlan KeepFullyCoveredChains(const DeletionPlan& plan) override {
        return reader_->KeepFullyCoveredChains(plan);
    }
    std::shared_ptr<BatchQueryProcessor> CreateBatchQueryProcessor() override {
        return reader_->CreateBatchQueryProcessor();
    }
    std::optional<uint32_t> GetArchiveVersion(
        const std::shared_ptr<LinkResolver>& resolver) override {
        return reader_->GetArchiveVersion(resolver);
    }
    void CheckItems(const DeletionPlan& items) override { reader_->CheckItems(items); }
    void Check() override { reader_->Check(); }
    void ReplicateItems(const std::vector<ItemUid>& items) override {
        reader_->ReplicateItems(items);
    }
    void SetWriteSpeed(uint32_t speed) override { reader_->SetWriteSpeed(speed); }
    void SetWriteSpeedPercent(uint32_t percent) override { reader_->SetWriteSpeedPercent(percent); }
    std::shared_ptr<void> GetAuxiliaryObject() override { return reader_->GetAuxiliaryObject(); }

protected:
    const std::shared_ptr<ItemStorageReader> reader_;
};

class ItemStorageWriterDelegate : public ItemStorageWriter {
public:
    explicit ItemStorageWriterDelegate(std::shared_ptr<ItemStorageWriter> writer)
        : writer_(std::move(writer)) {}

    std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree& options,
                                         const std::shared_ptr<LinkResolver>& resolver) override {
        return writer_->OpenRoot(options, resolver);
    }
    void DeleteBackups(const DeletionPlan& plan,
                       const std::shared_ptr<PropertyNameEncoder>& encoder) override {
        writer_->DeleteBackups(plan, encoder);
    }
    void Save() override { writer_->Save(); }
    bool Close(bool update_metadata) override { return writer_->Close(update_metadata); }
    std::optional<uint64_t> SetCoordinator(
        const std::shared_ptr<ItemStorageCoordinator>& coordinator) override {
        return writer_->SetCoordinator(coordinator);
    }
    void SetWriteSpeed(uint32_t speed) override { writer_->SetWriteSpeed(speed); }
    void SetWriteSpeedPercent(uint32_t percent) override { writer_->SetWriteSpeedPercent(percent); }
    void DeleteArchive() override { writer_->DeleteArchive(); }

protected:
    const std::shared_ptr<ItemStorageWriter> writer_;
};

struct StorageProperties {
    bool PostponeClosingWhileBlobsOpen = false;  // an item can't end beside an open blob
    bool TracksDirtyState = false;               // it tells unfinished backups itself
    // A reference gives the new backup an item of its own, with the old blobs. They are read as
    // those that the new backup has written.
    bool SharesBlobs = false;
    bool CheckSupported = false;
    bool ReplicationSupported = false;
};

// A storage of an open archive.
struct ItemStorage {
    Common::String Name;
    std::shared_ptr<ItemStorageReader> Reader;  // null when it can't be read
    std::shared_ptr<ItemStorageWriter> Writer;  // null unless it was opened for writing
    StorageProperties Properties;
};

// Opens the storages that an archive has.
class StorageFactory {
public:
    virtual std::vector<ItemStorage> Create(const std::shared_ptr<ArchivePlace>& place,
                                            const Common::String& archive_name, uint32_t mode,
                                            const ArchiveOpenParameters& parameters) = 0;
    virtual ~StorageFactory() = default;
};

}  // namespace VizOdiziv
