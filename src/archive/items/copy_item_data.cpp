/*
 * Copies an item from a reader to a writer in two independent steps, its properties rank by rank
 * and its blobs one by one. Properties that describe deduplicated blocks are dropped on the way,
 * since they refer to how the source's blobs were stored.
 */
#include "archive/items/copy_item_data.h"

#include "io/streams/copy_stream.h"
#include "serialization/flat_record.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kSecondDeduplicatedRank = 0x10001;
constexpr uint64_t kBlockSize = 1 << 20;

// "DeduplicatedBlobs" lists the tags of the blobs that have a property "BlockHashes<tag>".
void RemoveDeduplicationProperties(PropertyTree& properties) {
    const auto record = FindTreeProperty<std::vector<uint8_t>>(properties, "DeduplicatedBlobs");
    if (!record) return;
    // The tags have to be read before the list is erased, as they alone tell which other
    // properties belong to it. Tags 1 and 3 remove BlockHashes1 and BlockHashes3.
    Serialization::FlatDeserializer from(*record, Serialization::Utf8Strings);
    std::set<uint8_t> tags;
    Serialization::ReadField(from, 1, tags);

    properties.erase("DeduplicatedBlobs");
    for (const uint8_t tag : tags) properties.erase("BlockHashes" + std::to_string(tag));
}

}  // namespace

void CopyItemProperties(const DataReader& from, DataWriter& to) {
    for (const uint32_t rank : from.GetPropertyRanks()) {
        if (rank > kLastStoredRank && rank != kSecondDeduplicatedRank) continue;
        PropertyTree properties = ReadItemProperties(from, rank);
        // Of the ranks that get this far, only the last stored one and 0x10001 meet the condition;
        // lower ranks are copied unchanged.
        if (rank >= kLastStoredRank) RemoveDeduplicationProperties(properties);
        // A rank that held nothing but deduplication properties is empty by now and is not created
        // in the copy.
        if (!properties.empty()) to.WriteProperties(rank, properties);
    }
}

void CopyBlobs(const DataReader& from, DataWriter& to) {
    for (const BlockInfo& blob : from.GetBlobs()) {
        const auto output = to.CreateBlob(blob);
        CopyStream(*from.ReadBlob(blob.Tag), *output, kBlockSize);
        // Reached only when the whole blob was copied; an exception from the copying leaves the
        // output without this call.
        output->Close();
    }
}

}  // namespace VizOdiziv
