#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "archive/places/backup_stream.h"

namespace VizOdiziv {

// A location in memory. Its writer can die or run out of space at any byte, and a power cut forgets
// what was not flushed:
//
//     for (uint64_t point = 0, was_reached = true; was_reached; ++point) {
//         const auto streams = std::make_shared<MemoryStreams>();
//         ...                         // an archive as it was before
//         streams->KillAfter(point);
//         ThrownError([&] { WriteBackup(streams); });
//         was_reached = streams->Restart();
//         streams->CutPower(point);   // here, or once the next writer was killed, too
//         ...                         // every earlier backup is there, and the next one succeeds
//     }
//
// Any thread may call it.
class MemoryStreams final : public BackupStreamAccessor,
                            public std::enable_shared_from_this<MemoryStreams> {
public:
    // Hears of every call before it is answered: "CreateStream site.qxfx", "Write site.qxfx 512",
    // "Read site.qxfx 512 at 0". It may keep a log, wait, or throw what the call is to fail with; a
    // file keeps that as its error. What a flush that failed should have saved is lost for good, as
    // on a disk: the next flush succeeds without it. Set it while nobody calls.
    std::function<void(const std::string& call)> OnCall;

    // Those of deleted streams, which some locations list for a while.
    std::set<Common::String> NamesStillListed;

    bool IgnoresCase = false;  // in names, as shares do

    // What the location tells as a stream's identifier, which it may not be able to.
    std::function<uint64_t(uint64_t identifier)> TellIdentifier = std::identity();

    bool PadsData = false;  // adds bytes of its own where a WpadIoctlRequest begins data

    // Of streams that are created from now on. Reads end with a volume, and fail in a deleted one.
    uint64_t VolumeSize = ~uint64_t{0};
    std::set<uint32_t> GetDeletedVolumes(const Common::String& name);

    // Lets so many bytes be written. The process is dead from there on: nothing changes a stream
    // any more. A flush, a cut, and a stream created, deleted or renamed count as one byte, too.
    void KillAfter(uint64_t bytes);

    // Lets so many bytes be written. The disk is full from there on: writes are short, all else
    // works.
    void FillAfter(uint64_t bytes);

    // Ends either fault and tells whether it came to that. All objects of the dead process must be
    // gone.
    bool Restart();

    // Of what was not flushed any pages are lost, and of the names that were not the newest ones;
    // all with the seed 0.
    void CutPower(unsigned seed = 0);

    std::string Load(const Common::String& name);
    void Store(const Common::String& name, std::string bytes);  // on the disk; makes the stream

    std::vector<Common::String> GetNames();

    // There are no folder archives, and so no mode 1.
    std::unique_ptr<BackupStream> OpenStream(const Common::String& name, uint32_t mode) override;
    std::shared_ptr<Common::rio_file> CreateStream(const Common::String& name, uint32_t mode,
                                                   Common::String& real_name) override;
    bool DoesStreamExist(const Common::String& name) override;
    void DeleteStream(const Common::String& name) override;
    void RenameStream(const Common::String& from, const Common::String& to) override;
    std::shared_ptr<DataEnumerator<std::shared_ptr<BackupStream>>> EnumStreams() override;
    Common::String GetUri() override { return u"file:///streams"; }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override { return nullptr; }

private:
    struct Bytes;
    class File;
    class Stream;
    using Names = std::map<Common::String, std::shared_ptr<Bytes>>;

    void Report(const char* call, const Common::String& name, const std::string& detail = {});
    std::shared_ptr<Bytes> Find(const Common::String& name);
    Common::String FindSpelling(const Common::String& name) const;  // as it lies there
    uint64_t Spend(uint64_t bytes, bool is_write);
    void Exchange(Names& changes);
    void Change(Names changes);

    std::mutex mutex_;
    Names names_;
    std::vector<Names> name_changes_;  // since names were flushed: what stood there before
    uint64_t last_identifier_ = 0;
    uint64_t bytes_left_ = ~uint64_t{0};
    bool is_disk_full_ = false, was_reached_ = false;  // what happens then, and whether it did
};

}  // namespace VizOdiziv
