/*
 * Keeps two hash indexes over the lists of live and deleted streams in the shared metadata, so
 * that a lookup needs no walk. The indexes hold list iterators, so whatever erases a row or moves
 * it to the other list must update them too. Public methods take the metadata's mutex; Find and
 * the move between the lists take no lock and rely on their caller to hold it.
 */
#include "archive/places/meta/stream_table.h"

#include "archive/places/messages.h"
#include "core/common/error.h"

namespace VizOdiziv {

using Common::Error;
using Common::MutexGuard;
using Common::String;

// Both lists must be filled before this runs: a row added to them later by other means is in no
// index.
ArchiveStreamsMeta::ArchiveStreamsMeta(std::shared_ptr<RawArchiveMeta> meta)
    : meta_(std::move(meta)) {
    for (Row row = meta_->Streams.begin(); row != meta_->Streams.end(); ++row)
        streams_.emplace(row->Name, row);
    for (Row row = meta_->DeletedStreams.begin(); row != meta_->DeletedStreams.end(); ++row)
        deleted_streams_.emplace(row->RealName, row);
}

ArchiveStreamsMeta::Row ArchiveStreamsMeta::Find(const String& name, Common::Here here) const {
    const auto found = streams_.find(name);
    if (found == streams_.end())
        throw Error(Common::RaisedText(Messages::StreamNotFound, here), name);
    return found->second;
}

void ArchiveStreamsMeta::Create(const ArchiveStreamMetaEntry& stream) {
    const MutexGuard guard(&meta_->Mutex);
    // The name is claimed first with an empty iterator, so that a known one is refused before the
    // list changes.
    const auto [entry, is_new] = streams_.try_emplace(stream.Name);
    if (!is_new) throw Error(Messages::StreamExists, stream.Name);
    entry->second = meta_->Streams.insert(meta_->Streams.end(), stream);
}

void ArchiveStreamsMeta::UpdateStream(const ArchiveStreamMetaEntry& stream) {
    const MutexGuard guard(&meta_->Mutex);
    *Find(stream.Name, {}) = stream;
}

std::optional<ArchiveStreamMetaEntry> ArchiveStreamsMeta::FindStream(const String& name) const {
    const MutexGuard guard(&meta_->Mutex);
    const auto found = streams_.find(name);
    if (found == streams_.end()) return {};
    // Copied under the lock, so the caller holds nothing that another thread may move or erase.
    return *found->second;
}

ArchiveStreamMetaEntry ArchiveStreamsMeta::GetStreamByName(const String& name,
                                                           Common::Here here) const {
    const MutexGuard guard(&meta_->Mutex);
    return *Find(name, here);
}

std::vector<ArchiveStreamMetaEntry> ArchiveStreamsMeta::GetStreams() const {
    const MutexGuard guard(&meta_->Mutex);
    return {meta_->Streams.begin(), meta_->Streams.end()};
}

// Leaves streams_ alone, which the callers clean up. The splice relinks the node without a copy,
// so the iterator just stored stays valid and now belongs to the deleted list.
void ArchiveStreamsMeta::MoveToDeleted(Row row) {
    auto& deleted = meta_->DeletedStreams;
    deleted_streams_.emplace(row->RealName, row);
    deleted.splice(deleted.end(), meta_->Streams, row);
}

void ArchiveStreamsMeta::MarkDeleted(const String& name) {
    const MutexGuard guard(&meta_->Mutex);
    MoveToDeleted(Find(name, {}));
    streams_.erase(name);
}

void ArchiveStreamsMeta::MarkAllDeleted() {
    const MutexGuard guard(&meta_->Mutex);
    streams_.clear();
    while (!meta_->Streams.empty()) MoveToDeleted(meta_->Streams.begin());
}

std::vector<ArchiveStreamMetaEntry> ArchiveStreamsMeta::GetDeletedStreams() const {
    const MutexGuard guard(&meta_->Mutex);
    return {meta_->DeletedStreams.begin(), meta_->DeletedStreams.end()};
}

void ArchiveStreamsMeta::RemoveDeletedStream(const String& real_name) {
    const MutexGuard guard(&meta_->Mutex);
    const auto [begin, end] = deleted_streams_.equal_range(real_name);
    if (begin == end) throw Error(Messages::StreamNotFound, real_name);
    // Several rows may share a real name, and one call removes them all. The rows go first, since
    // the iterators to them are in the index entries.
    for (auto entry = begin; entry != end; ++entry) meta_->DeletedStreams.erase(entry->second);
    deleted_streams_.erase(begin, end);
}

}  // namespace VizOdiziv
