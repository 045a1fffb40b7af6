#pragma once

#include "archive/items/item_writer.h"
#include "archive/items/property_name_encoder.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/storages/archive2/archive_accessor.h"
#include "archive/storages/archive2/attribute.h"

namespace VizOdiziv {

constexpr char kIsDirectoryProperty[] = "IsArchive2DirectoryItem";  // it has, or had, children

class PropertyNameEncodingSaver;

// What all writers below a root share. Everything but readers is used under the mutex, and readers
// are used without it: they have locks of their own, and may be waiting for it.
struct Archive2Writer {
    // An item that may be let go of on any thread.
    std::shared_ptr<ArchiveApi::Item> Hold(std::shared_ptr<ArchiveApi::Item> item) const;

    const std::shared_ptr<ArchiveApi::Item> Root;  // the archive
    const std::shared_ptr<LinkResolver> Links;
    const bool ExpandReferences;
    const ArchiveMutex Mutex;
    std::map<uint64_t, int64_t> BackupTimes = {};  // by the ids of the backups, once it is needed
    Common::Error NameError = {};                  // a name of a property that could not be saved
};

// Writes an item, and each thing at once. What was written before a failure stays.
class Archive2ItemWriter final : public ItemWriter {
public:
    // `names` saves those of properties while a backup is written; null for items below it.
    Archive2ItemWriter(std::shared_ptr<Archive2Writer> archive,
                       std::shared_ptr<ArchiveApi::Item> item, uint32_t rank, int64_t backup_time,
                       std::shared_ptr<PropertyNameEncodingSaver> names = nullptr);

    // Without effect for ranks that aren't stored.
    void WriteProperties(uint32_t rank, const PropertyTree& properties) override;
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override;
    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override;
    void AddChildReference(const ItemUid& uid) override;
    void RemoveChild(const Common::String&) override {}  // what is written stays
    void Close() override;

    // These throw OperationNotSupported.
    std::shared_ptr<PathBuilder> GetPath() override;
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank, const ItemUid& uid) override;

private:
    std::unique_lock<std::recursive_mutex> Lock(Common::Here here = {}) const;
    void MarkAsDirectory();

    // In references.cpp.
    void AddHardLink(const std::shared_ptr<ItemReader>& target, const ItemUid& name,
                     const ItemUid& uid, int level = 0);
    std::shared_ptr<ItemReader> FindLastVersion(ArchiveApi::Item& item, const ItemUid& uid);
    void AddReferenceItem(const ItemUid& name, const ItemUid& uid);
    void CopyProperties(ArchiveApi::Item& from);

    std::shared_ptr<Archive2Writer> archive_;  // null once the item is closed
    std::shared_ptr<ArchiveApi::Item> item_;
    const uint32_t rank_;
    const int64_t backup_time_;
    std::shared_ptr<PropertyNameEncodingSaver> names_;
    bool is_directory_ = false;
};

// For adding a backup. With `expand_references` what a reference names is copied.
std::shared_ptr<ItemWriter> CreateArchive2RootItemWriter(
    std::shared_ptr<ArchiveApi::Item> root, const std::shared_ptr<LinkResolver>& resolver,
    bool expand_references, const ArchiveMutex& mutex);

}  // namespace VizOdiziv
