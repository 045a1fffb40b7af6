#include "archive/storages/chains.h"

#include <algorithm>
#include <ranges>

#include "archive/storages/messages.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/file_error.h"
#include "core/file/messages.h"
#include "core/text/base64.h"
#include "serialization/flat_record.h"

namespace VizOdiziv {

using Common::Error;
using Common::String;

// ---- Lists of chains
//
// A list is a flat record of 64-bit numbers, in Base64.

std::set<uint64_t> ReadChainList(ArchivePlace& place, const String& property) {
    std::set<uint64_t> chains;
    if (const auto text = place.FindStorageProperty(property)) {
        // Any other text is no bytes, in which the reader misses the header.
        const std::vector<uint8_t> record =
            Common::Base64Decode(*text).value_or(std::vector<uint8_t>());
        Serialization::FlatDeserializer reader(record, Serialization::Utf8Strings);
        ReadFields(reader, chains);
    }
    return chains;
}

void WriteChainList(ArchivePlace& place, const String& property, const std::set<uint64_t>& chains) {
    Serialization::FlatSerializer writer(Serialization::kNewestFormat, Serialization::Utf8Strings);
    WriteFields(writer, chains);
    place.SetStorageProperty(property, Common::Base64Encode(writer.TakeResult()));
}

namespace {

// What is lost or damaged stays so. Anything else may pass, as a network error or a lock does.
bool MayPass(const Error& error) {
    return error && !error.FindByCode(Messages::FileNotFound.code) &&
           !error.FindByCode(Messages::FileCorrupted.code);
}

// It makes no difference whether the stream can't be opened or not be read.
Error CheckStream(ArchivePlace& place, const String& stream) try {
    return place.CheckDataIntegrity(stream);
} catch (const Error& error) {
    return error;
}

// Who isn't let in, as while somebody holds the file, would take an older backup for the last one.
Error CheckForReader(ArchivePlace& place, const String& stream) try {
    return place.CheckDataIntegrity(stream);
} catch (const Error& error) {
    if (MayPass(error) && !Common::MayBeBadSector(error)) throw;
    return error;
}

}  // namespace

Error FindDamage(ArchivePlace& place, const String& stream) {
    const Error error = CheckStream(place, stream);
    if (MayPass(error)) throw error;
    return error;
}

LastChains FindLastChain(ArchivePlace& place, const String& storage, uint32_t mode,
                         const ChainStreamName& get_stream_name,
                         const ChainStreamNames& get_other_streams,
                         const std::function<void(uint64_t chain)>& open) {
    const auto can_read = [&](const String& stream) {
        return place.DoesExist(stream) && !CheckStream(place, stream);
    };
    const auto check = [&](uint64_t chain, const String& stream) {
        if (IsReadMode(mode)) return CheckForReader(place, stream);
        Error error = CheckStream(place, stream);
        if (!MayPass(error) || open) return error;  // with `open`, nobody adds to the storage
        const bool can_read_others = IsOpenMode3(mode) && get_other_streams &&
                                     std::ranges::any_of(get_other_streams(chain), can_read);
        if (can_read_others) error = CheckStream(place, stream);
        if (!can_read_others || (MayPass(error) && !Common::MayBeBadSector(error))) throw error;
        return error;
    };
    const String corrupted_property = storage + u".chains.corrupted";
    std::set<uint64_t> corrupted = ReadChainList(place, corrupted_property);
    LastChains result;
    for (const uint64_t chain : ReadChainList(place, storage + u".chains") | std::views::reverse) {
        const String stream = get_stream_name(chain);
        if (!place.DoesExist(stream)) continue;
        // What was noted earlier doesn't count: a network error passes.
        Error damage = check(chain, stream);
        if (!damage && open) damage = Common::CatchError([&] { open(chain); });
        if (!damage) {
            result.Last = chain;
            break;
        }
        Common::TraceErrorAtLevel3(Error(Messages::LastChainCorrupted).AddReason(damage));
        corrupted.insert(chain);
    }
    result.Highest = result.Last;
    if (!corrupted.empty()) {
        WriteChainList(place, corrupted_property, corrupted);
        result.Highest = std::max(result.Highest, std::optional(*corrupted.rbegin()));
    }
    return result;
}

// ---- Where new backups go

namespace {

class StoragesCoordinator final : public ItemStorageCoordinator {
public:
    uint64_t GetSequenceNumber() override { return SequenceNumber; }

    uint64_t SequenceNumber = 0;
};

}  // namespace

void AgreeOnChain(const std::vector<ItemStorage>& storages, uint32_t mode) {
    const auto coordinator = std::make_shared<StoragesCoordinator>();
    uint64_t newest = 0;
    for (const ItemStorage& storage : storages)
        if (storage.Writer)
            newest = std::max(newest, storage.Writer->SetCoordinator(coordinator).value_or(0));
    coordinator->SequenceNumber = newest == 0 ? 1 : newest + IsOpenMode3(mode);
}

// ---- What is there

ActualChainRegistry::ActualChainRegistry(std::shared_ptr<ArchivePlace> place,
                                         std::set<uint64_t> listed_chains,
                                         ChainStreamName get_stream_name)
    : place_(std::move(place)),
      coordinator_(place_->GetDeletionCoordinator()),
      listed_chains_(std::move(listed_chains)),
      get_stream_name_(std::move(get_stream_name)) {}

bool ActualChainRegistry::IsActual(uint64_t chain) {
    return listed_chains_.contains(chain) &&
           (!coordinator_->IsMetadataUpdateRequired() || IsThere(chain));
}

bool ActualChainRegistry::IsThere(uint64_t chain) {
    {
        const std::lock_guard guard(mutex_);
        const auto found = known_.find(chain);
        if (found != known_.end()) return found->second;
    }
    // The location may take its time.
    const bool is_there = place_->DoesExist(get_stream_name_(chain));
    const std::lock_guard guard(mutex_);
    return known_[chain] = is_there;
}

// ---- Backups by their chains

DeletionPlan GroupByChain(const DeletionPlan& chains, const BackupTimes& backups) {
    DeletionPlan plan;
    for (const auto& [chain, times] : chains) {
        BackupTimes asked;
        std::ranges::set_intersection(times, backups, std::inserter(asked, asked.end()));
        if (!asked.empty()) plan.emplace(chain, std::move(asked));
    }
    return plan;
}

DeletionPlan KeepFullyCoveredChains(const DeletionPlan& chains, const DeletionPlan& plan) {
    DeletionPlan covered = plan;
    std::erase_if(covered, [&](const auto& entry) {
        const auto found = chains.find(entry.first);
        return found != chains.end() && !std::ranges::includes(entry.second, found->second);
    });
    return covered;
}

}  // namespace VizOdiziv
