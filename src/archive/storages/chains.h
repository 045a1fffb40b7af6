#pragma once

#include <functional>
#include <mutex>
#include <set>

#include "archive/items/item_storage.h"
#include "archive/places/archive_place.h"

// Storages with chains list the numbers of these in a property of the place, "NAME.chains". The
// greatest number is the newest chain.
namespace VizOdiziv {

std::set<uint64_t> ReadChainList(ArchivePlace& place, const Common::String& property);
void WriteChainList(ArchivePlace& place, const Common::String& property,
                    const std::set<uint64_t>& chains);

// Names the stream whose presence and state count for the whole chain.
using ChainStreamName = std::function<Common::String(uint64_t chain)>;
using ChainStreamNames = std::function<std::vector<Common::String>(uint64_t chain)>;

struct LastChains {
    std::optional<uint64_t> Last;     // the newest that is there and whole
    std::optional<uint64_t> Highest;  // the greatest number in use, by damaged ones too
};

// What is wrong with a stream, or that its file is gone. What may pass, as a network error does, is
// thrown.
Common::Error FindDamage(ArchivePlace& place, const Common::String& stream);

// Traces which chains are damaged, and notes them in "NAME.chains.corrupted". Readers make do with
// an older chain also where a newer one opens, but can't be read just now. For others that is an
// error: what they write would not know of its backups, ever. Only who begins a new chain does
// without one that fails again after other streams of it could be read: a bad sector would stop all
// backups. What can't be one, as denied access or somebody's lock, ends the search with its error,
// also for readers whom it keeps from opening the chain.
//
// `open` is for storages that are only read: it reads what a reader needs of the chain, and what it
// throws is damage, too. There a writer of the archive makes do with an older chain, whatever the
// error.
LastChains FindLastChain(ArchivePlace& place, const Common::String& storage, uint32_t mode,
                         const ChainStreamName& get_stream_name,
                         const ChainStreamNames& get_other_streams = {},
                         const std::function<void(uint64_t chain)>& open = {});

// Tells the writers of an archive to which chain a new backup belongs: to the newest that one of
// them has, or with MODE_APPEND_NEW to a new one.
void AgreeOnChain(const std::vector<ItemStorage>& storages, uint32_t mode);

// Tells chains that are there from those that others may have deleted since the list was read. Any
// thread may ask.
class ActualChainRegistry {
public:
    ActualChainRegistry(std::shared_ptr<ArchivePlace> place, std::set<uint64_t> listed_chains,
                        ChainStreamName get_stream_name);

    bool IsActual(uint64_t chain);

private:
    bool IsThere(uint64_t chain);

    const std::shared_ptr<ArchivePlace> place_;
    const std::shared_ptr<DeletionCoordinator> coordinator_;
    const std::set<uint64_t> listed_chains_;
    const ChainStreamName get_stream_name_;
    std::mutex mutex_;
    std::map<uint64_t, bool> known_;  // whether the stream was there
};

// What ItemStorageReader asks of a storage, by the backups in each of its chains.
DeletionPlan GroupByChain(const DeletionPlan& chains, const BackupTimes& backups);
DeletionPlan KeepFullyCoveredChains(const DeletionPlan& chains, const DeletionPlan& plan);

}  // namespace VizOdiziv
