/*
 * Keeps named streams in memory and imitates what happens to them when a process is killed, the
 * disk fills up or the power fails. Reads and writes work on cached bytes, while a flush copies
 * them to those that survive a power cut. Changes of names go to an undo list until the flush of a
 * newly created stream or a rename settles them. Writes and other changes draw on one budget,
 * which KillAfter and FillAfter limit and Restart lifts. Callbacks run before the mutex is taken,
 * whereas Find, Exchange, Change and Spend expect their caller to hold it.
 */
#include "support/memory_streams.h"

#include <algorithm>
#include <random>

#include "archive/places/messages.h"
#include "archive/places/meta/volumes_info.h"
#include "backup/ioctl_requests.h"
#include "core/file/memory_file.h"
#include "core/file/posix_file.h"
#include "core/text/string_utils.h"
#include "io/enumerators.h"

namespace VizOdiziv {

using Common::Error;
using Common::String;

// The contents of a stream, shared by its name and its open files, so a file stays usable after
// its stream is deleted or renamed.
struct MemoryStreams::Bytes {
    void NoteChange(uint64_t offset) { changed_from = std::min(changed_from, offset); }

    void Flush() {
        // Replaces all from the first change on: with flushed "abcdef", cached "abXY" and
        // changed_from 2, "ab" is kept and "XY" added.
        flushed.resize(changed_from);
        flushed.append(cached, changed_from);
        changed_from = cached.size();
    }

    // Small pages, for ends of streams are small.
    void LoseChanges(std::mt19937& random, double probability) {
        constexpr uint64_t kPageSize = 64;
        std::bernoulli_distribution is_lost(probability);
        // A shrinking can get lost like any change, and the old tail then stays.
        if (cached.size() < flushed.size() && !is_lost(random)) flushed.resize(cached.size());
        for (uint64_t i = changed_from, size; i < cached.size(); i += size) {
            // Pieces end at page borders: changes from 100 to 150 are drawn as 28 bytes up to 128,
            // then 22.
            size = std::min(cached.size() - i, kPageSize - i % kPageSize);
            if (is_lost(random)) continue;
            // A kept page behind a lost one leaves zeros between if the flushed bytes ended before
            // it, like a hole in a file.
            flushed.resize(std::max(flushed.size(), i + size));
            flushed.replace(i, size, cached, i, size);
        }
        cached = flushed;
        changed_from = cached.size();
    }

    void BeginAnew(uint64_t new_volume_size) {
        // The flushed bytes stay, so a power cut before the next flush can bring the old contents
        // back. With changed_from at 0, that flush replaces them all.
        volume_size = new_volume_size;
        deleted_volumes.clear();
        cached.clear();
        changed_from = 0;
    }

    const uint64_t identifier;
    uint64_t volume_size = 0;
    std::set<uint32_t> deleted_volumes = {};
    std::string cached = {}, flushed = {};
    uint64_t changed_from = 0;  // since the last flush
};

// An open file with a position of its own. Failures are kept as its error state, and once there is
// one, further reads, writes and flushes do nothing.
class MemoryStreams::File final : public Common::memory_reader<Common::rio_file> {
public:
    File(std::shared_ptr<MemoryStreams> streams, String name, std::shared_ptr<Bytes> bytes,
         bool is_new)
        : streams_(std::move(streams)),
          name_(std::move(name)),
          bytes_(std::move(bytes)),
          is_new_(is_new) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (!Report("Read", std::to_string(size) + " at " + std::to_string(position_))) return;
        const std::lock_guard lock(streams_->mutex_);
        const uint64_t volume_size = bytes_->volume_size;
        if (bytes_->deleted_volumes.contains(position_ / volume_size))
            return SetError(Error(Messages::FileNotFound));
        // A read ends at the border of its volume: with volumes of 100 bytes, 30 bytes at position
        // 90 give at most 10, and the caller has to read on.
        memory_reader::Read(buffer, std::min(size, volume_size - position_ % volume_size), count);
    }

    void Write(const void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (!Report("Write", std::to_string(size))) return;
        const std::lock_guard lock(streams_->mutex_);
        // A write can be cut in the middle: with 10 bytes left, a write of 25 stores 10. After a
        // kill this is an error; on a full disk only the short count tells.
        count = streams_->Spend(size, true);
        std::string& cached = bytes_->cached;
        if (count != 0) {
            // A write behind the end fills the gap with zeros, so the change starts at the old end
            // rather than at the position.
            bytes_->NoteChange(std::min<uint64_t>(position_, cached.size()));
            cached.resize(std::max<uint64_t>(cached.size(), position_ + count));
            cached.replace(position_, count, static_cast<const char*>(buffer), count);
            position_ += count;
        }
        if (count != size && !streams_->is_disk_full_) SetError(Error(Messages::CannotWriteFile));
    }

    void Flush() override {
        if (HasError()) return;
        const bool is_successful = Report("Flush");
        const std::lock_guard lock(streams_->mutex_);
        if (!is_successful) {
            // A failed flush marks the changes as done without saving them. They can still be
            // read, but a later flush does not save them and a power cut loses them.
            bytes_->changed_from = bytes_->cached.size();
        } else if (streams_->Spend(1, false) == 0) {
            SetError(Error(Messages::CannotWriteFile));
        } else {
            bytes_->Flush();
            // Settles all name changes so far, also those of other streams, so a power cut no
            // longer undoes them.
            if (is_new_) streams_->name_changes_.clear();
        }
    }

    void Truncate(int64_t size) override {
        if (!Report("Truncate", std::to_string(size))) return;
        const std::lock_guard lock(streams_->mutex_);
        if (streams_->Spend(1, false) == 0) return SetError(Error(Messages::CannotWriteFile));
        // The smaller of both sizes is where old and new contents begin to differ, whether the
        // stream shrinks or grows.
        bytes_->NoteChange(std::min<uint64_t>(size, bytes_->cached.size()));
        bytes_->cached.resize(size);
    }

    uint64_t SeekEnd(int64_t distance) override {
        const std::lock_guard lock(streams_->mutex_);
        return memory_reader::SeekEnd(distance);
    }

    void IOCTL(Common::IoctlRequest& request) override {
        const uint64_t size = GetSize(), volume_size = bytes_->volume_size;
        // An empty stream still has volume 0. A size of 200 with volumes of 100 gives 199 / 100 =
        // 1 as the last one.
        const uint32_t last_volume = (std::max<uint64_t>(size, 1) - 1) / volume_size;
        if (request.tag == GvcnIoctlRequest().tag) {
            static_cast<GvcnIoctlRequest&>(request).count = last_volume + 1;
        } else if (request.tag == GvinIoctlRequest().tag) {
            auto& volume = static_cast<GvinIoctlRequest&>(request);
            // An offset past the end is taken to the last volume, while a number past it is an
            // error. With 250 bytes in volumes of 100, volume 2 starts at 200 and has 50.
            if (volume.query_offset != volume.kNoOffset)
                volume.volume_number =
                    std::min<uint64_t>(volume.query_offset / volume_size, last_volume);
            if (volume.volume_number > last_volume) return SetError(Error(Messages::EndOfFile));
            volume.volume_start = volume.volume_number * volume_size;
            volume.volume_size = std::min(volume_size, size - volume.volume_start);
        } else if (request.tag == WpadIoctlRequest().tag && streams_->PadsData) {
            size_t padding_size = 0;
            // Goes through Write, so the padding is reported and draws on the budget like other
            // data.
            Write("pad", 3, padding_size);
            static_cast<WpadIoctlRequest&>(request).padding_size += padding_size;
        } else if (request.tag == Common::IoctlRequest("SDAT").tag) {
            Free(static_cast<const Common::SdatIoctlRequest&>(request));
        } else if (request.tag != PrldIoctlRequest().tag) {  // nothing is far away
            SetNotSupported();
        }
    }

private:
    void Free(const Common::SdatIoctlRequest& hole) {
        if (!Report("Free", std::to_string(hole.length))) return;
        const std::lock_guard lock(streams_->mutex_);
        if (streams_->Spend(1, false) == 0) return SetError(Error(Messages::CannotWriteFile));
        // The hole must start within the stream. Its bytes become zeros and the size stays; a
        // length that runs past the end is cut there.
        bytes_->NoteChange(hole.offset);
        std::string& cached = bytes_->cached;
        std::fill_n(cached.begin() + hole.offset,
                    std::min(hole.length, cached.size() - hole.offset), '\0');
    }

    bool Report(const char* call, const std::string& detail = {}) {
        if (HasError()) return false;
        // The callback may throw an Error to make the call fail; it becomes the file's error
        // state. Other exceptions pass through.
        try {
            streams_->Report(call, name_, detail);
        } catch (const Error& error) {
            SetError(error);
        }
        return IsOk();
    }

    std::span<const char> GetBytes() const override { return bytes_->cached; }

    const std::shared_ptr<MemoryStreams> streams_;
    const String name_;
    const std::shared_ptr<Bytes> bytes_;
    const bool is_new_;  // its flush takes names to the disk, too
};

// Holds only a name and looks it up on each use, so after a deletion its methods throw
// FileNotFound, unlike a file that is already open.
class MemoryStreams::Stream final : public BackupStream {
public:
    Stream(std::shared_ptr<MemoryStreams> streams, String name)
        : streams_(std::move(streams)), name_(std::move(name)) {}

    std::shared_ptr<Common::ri_file> OpenForRead() override { return Open("OpenForRead"); }
    std::shared_ptr<Common::rio_file> OpenForWrite() override {
        const auto file = Open("OpenForWrite");
        // Writing goes on at the end of what is there.
        file->SeekEnd(0);
        return file;
    }
    uint64_t GetIdentifier() override {
        const std::lock_guard lock(streams_->mutex_);
        return streams_->TellIdentifier(streams_->Find(name_)->identifier);
    }
    String GetName() override { return name_; }
    uint64_t GetSize() override {
        const std::lock_guard lock(streams_->mutex_);
        return streams_->Find(name_)->cached.size();
    }
    void DeleteVolumes(const VolumeFilter& is_unused) override {
        // Done before locking, since opening the stream calls the callback and takes the mutex
        // itself.
        const std::vector<uint32_t> volumes = GetUnusedVolumes(*OpenForRead(), is_unused);
        const std::lock_guard lock(streams_->mutex_);
        // Changes no name, but spends from the budget and throws if the process counts as killed.
        streams_->Change({});
        // The volumes are only marked: their bytes and the stream's size stay, but reads in them
        // fail.
        streams_->Find(name_)->deleted_volumes.insert(volumes.begin(), volumes.end());
    }

private:
    std::shared_ptr<File> Open(const char* call) {
        streams_->Report(call, name_);
        const std::lock_guard lock(streams_->mutex_);
        return std::make_shared<File>(streams_, name_, streams_->Find(name_), false);
    }

    const std::shared_ptr<MemoryStreams> streams_;
    const String name_;
};

// ---- Faults

void MemoryStreams::KillAfter(uint64_t bytes) {
    const std::lock_guard lock(mutex_);
    bytes_left_ = bytes;
    is_disk_full_ = was_reached_ = false;
}

void MemoryStreams::FillAfter(uint64_t bytes) {
    KillAfter(bytes);
    // Has to follow KillAfter, which resets it.
    is_disk_full_ = true;
}

bool MemoryStreams::Restart() {
    const std::lock_guard lock(mutex_);
    bytes_left_ = ~uint64_t{0};
    // Tells whether the last limit was hit; false means that the work fitted into it.
    return was_reached_;
}

// How many of the bytes can be written, or whether the process lives to make another change.
uint64_t MemoryStreams::Spend(uint64_t bytes, bool is_write) {
    // A full disk stops only writes; flushes, deletions and renames still succeed.
    if (is_disk_full_ && !is_write) return bytes;
    const uint64_t spent = std::min(bytes, bytes_left_);
    bytes_left_ -= spent;
    // Needing exactly what is left does not count as reaching the limit; needing one byte more
    // does.
    was_reached_ |= spent != bytes;
    return spent;
}

void MemoryStreams::CutPower(unsigned seed) {
    const std::lock_guard lock(mutex_);
    std::mt19937 random(seed);
    // Seed 0 loses everything that is not settled. Other seeds lose each page with a chance of 0,
    // 1/4, 1/2, 3/4 or 1 and keep a random number of the oldest name changes.
    const double probability = seed == 0 ? 1 : random() % 5 / 4.0;
    for (size_t kept = seed == 0 ? 0 : random() % (name_changes_.size() + 1);
         name_changes_.size() > kept; name_changes_.pop_back())
        Exchange(name_changes_.back());
    name_changes_.clear();
    for (auto& [name, bytes] : names_) bytes->LoseChanges(random, probability);
}

// ---- Streams

void MemoryStreams::Report(const char* call, const String& name, const std::string& detail) {
    if (!OnCall) return;
    OnCall(call + (" " + Common::Utf8FromUtf16(name)) + (detail.empty() ? "" : " " + detail));
}

std::shared_ptr<MemoryStreams::Bytes> MemoryStreams::Find(const String& name) {
    const auto found = names_.find(FindSpelling(name));
    if (found == names_.end()) throw Error(Messages::FileNotFound).With("path", name);
    return found->second;
}

String MemoryStreams::FindSpelling(const String& name) const {
    // An exact match wins over one that differs in case. Without a match the name comes back as it
    // is, so it can serve for a new stream.
    if (IgnoresCase && !names_.contains(name))
        for (const auto& [spelling, bytes] : names_)
            if (Common::EqualsIgnoreCase(spelling, name)) return spelling;
    return name;
}

// Lets the names stand for these bytes, or for none, and gives what they stood for.
void MemoryStreams::Exchange(Names& changes) {
    for (auto& [name, bytes] : changes) {
        // The swap leaves the former bytes in the argument, so a second call with it undoes the
        // first. Creating "a" leaves "a" with null there, and undoing that erases the name.
        std::swap(names_[name], bytes);
        if (!names_[name]) names_.erase(name);
    }
}

void MemoryStreams::Change(Names changes) {
    // Comes first, so that a killed process changes no name.
    if (Spend(1, false) == 0) throw Error(Messages::CannotWriteFile);
    Exchange(changes);
    name_changes_.push_back(std::move(changes));
}

std::string MemoryStreams::Load(const String& name) {
    const std::lock_guard lock(mutex_);
    return Find(name)->cached;
}

void MemoryStreams::Store(const String& name, std::string bytes) {
    const std::lock_guard lock(mutex_);
    auto& stored = names_[name];
    if (!stored) stored = std::make_shared<Bytes>(++last_identifier_);
    // Goes past callback, budget and undo list. The identifier of an existing stream stays, and
    // since BeginAnew sets changed_from to 0, the flush below saves all the bytes.
    stored->BeginAnew(VolumeSize);
    stored->cached = std::move(bytes);
    stored->Flush();
}

std::set<uint32_t> MemoryStreams::GetDeletedVolumes(const String& name) {
    const std::lock_guard lock(mutex_);
    return Find(name)->deleted_volumes;
}

std::vector<String> MemoryStreams::GetNames() {
    const std::lock_guard lock(mutex_);
    const auto names = std::views::keys(names_);
    return {names.begin(), names.end()};
}

std::unique_ptr<BackupStream> MemoryStreams::OpenStream(const String& name, uint32_t mode) {
    Report("OpenStream", name);
    if (mode != 0) throw Error(Messages::StreamModeNotSupported, mode);
    const std::lock_guard lock(mutex_);
    // Called for its exception alone, so a missing stream fails here and not at its first use.
    Find(name);
    return std::make_unique<Stream>(shared_from_this(), name);
}

std::shared_ptr<Common::rio_file> MemoryStreams::CreateStream(const String& name, uint32_t mode,
                                                              String& real_name) {
    Report("CreateStream", name);
    if (mode == FOLDER_ARCHIVE) throw Error(Messages::NotSupported);
    const std::lock_guard lock(mutex_);
    real_name = name;
    const auto old = names_.find(FindSpelling(name));
    auto bytes = old == names_.end() ? std::make_shared<Bytes>(++last_identifier_) : old->second;
    // Precedes BeginAnew, so the old contents stay if this throws. An existing stream keeps its
    // spelling, identifier and bytes object, so files already open on it see the new contents.
    Change({{old == names_.end() ? name : old->first, bytes}});
    bytes->BeginAnew(VolumeSize);
    return std::make_shared<File>(shared_from_this(), name, std::move(bytes), true);
}

bool MemoryStreams::DoesStreamExist(const String& name) {
    Report("DoesStreamExist", name);
    const std::lock_guard lock(mutex_);
    // Names in NamesStillListed count as existing even without a stream.
    return names_.contains(FindSpelling(name)) || NamesStillListed.contains(name);
}

void MemoryStreams::DeleteStream(const String& name) {
    Report("DeleteStream", name);
    const std::lock_guard lock(mutex_);
    Find(name);
    Change({{FindSpelling(name), nullptr}});
}

void MemoryStreams::RenameStream(const String& from, const String& to) {
    Report("RenameStream", from, Common::Utf8FromUtf16(to));
    const std::lock_guard lock(mutex_);
    // Both names change in one entry, and a stream that had the new name is replaced.
    Change({{to, Find(from)}, {FindSpelling(from), nullptr}});
    // A rename is settled at once together with all earlier name changes, but unflushed bytes can
    // still be lost.
    name_changes_.clear();
}

std::shared_ptr<DataEnumerator<std::shared_ptr<BackupStream>>> MemoryStreams::EnumStreams() {
    std::vector<std::shared_ptr<BackupStream>> streams;
    // Works on a copy of the names, so the list can give streams that have been deleted since.
    for (const String& name : GetNames())
        streams.push_back(std::make_shared<Stream>(shared_from_this(), name));
    return MakeContainerEnumerator(std::move(streams));
}

}  // namespace VizOdiziv
