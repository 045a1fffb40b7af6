#include "backup/volume_header.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <set>

#include "backup/messages.h"
#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"
#include "io/files/file_delegate.h"

namespace backupmedia {
namespace {

using namespace Common;
using VizOdiziv::RIFileDelegate;

template <class... Numbers>
std::string Bytes(Numbers... numbers) {
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
    return bytes;
}

std::string ShortHeader(uint32_t magic, uint32_t archive, uint32_t volume) {
    return Bytes(magic, archive, volume);
}

struct LongHeader {
    uint16_t size = 36;
    uint16_t flags = 0;
    uint64_t archive = 0x123456789;
    uint32_t tag = 7;
    uint32_t volume = 3;

    std::string ToBytes() const {
        const auto with_checksum = [this](uint32_t checksum) {
            const std::string bytes = Bytes(0xA2B924CE, size, flags, archive, tag, volume, checksum,
                                            uint32_t{0}, uint32_t{5});
            return bytes.substr(0, size);
        };
        const std::string summed = with_checksum(0);
        return with_checksum(adler32(1, reinterpret_cast<const Bytef*>(summed.data()), size));
    }
};

std::string DiskFooter(uint32_t volumes) {
    return std::string(8 * volumes, 'D') + Bytes(0x179631B4);
}

std::string TapeFooter(const LongHeader& header) {
    std::string copy = header.ToBytes();
    std::reverse(copy.begin(), copy.end());
    return std::string(12 * header.volume, 'T') + copy;
}

// What reading the header and then the end of a volume gives.
uint32_t Examine(const std::string& volume, VolumeHeader& header) {
    buf_ifile file(volume.data(), volume.size());
    Error error = ReadVolumeHeader(file, header);
    if (!error) error = CheckLastVolume(file, header);
    EXPECT_TRUE(file.IsOk());
    return error.GetCode();
}

uint32_t Examine(const std::string& volume) {
    VolumeHeader header;
    return Examine(volume, header);
}

constexpr uint32_t kCorrupted = Messages::FileCorrupted.code;
constexpr uint32_t kNotLast = Messages::NotLastVolume.code;
constexpr uint32_t kCut = Messages::EndOfFile.code;

TEST(ArchiveReader, TellsVolumesByHeaderAndFooter) {
    const std::string short_header = ShortHeader(0x8F5C36C6, 9, 3);
    const LongHeader tape;
    const std::string data(50, 'x');
    const struct {
        const char* what;
        std::string volume;
        uint32_t result;
    } cases[] = {
        {"a middle volume", short_header + data, kNotLast},
        {"a header alone", short_header, kNotLast},
        {"the last volume", short_header + data + DiskFooter(3), 0},
        {"no data", short_header + DiskFooter(3), 0},
        {"a table that begins in the header", short_header + DiskFooter(3).substr(1), kCorrupted},
        {"a middle volume with a long header", tape.ToBytes() + data, kNotLast},
        {"a long header on disk", tape.ToBytes() + data + DiskFooter(3), 0},
        {"a tape", tape.ToBytes() + data + TapeFooter(tape), 0},
        {"without a checksum", LongHeader{.size = 24}.ToBytes() + TapeFooter({.size = 24}), 0},
        {"with one", LongHeader{.size = 28}.ToBytes() + TapeFooter({.size = 32}), 0},
        {"too short a header", LongHeader{.size = 23}.ToBytes() + data, kCorrupted},
        {"too long a header", LongHeader{.size = 37}.ToBytes() + data, kCorrupted},
        {"too short a copy", tape.ToBytes() + TapeFooter({.size = 23}), kCorrupted},
        {"another archive", tape.ToBytes() + TapeFooter({.archive = 1}), kCorrupted},
        {"another tag", tape.ToBytes() + TapeFooter({.tag = 1}), kCorrupted},
        {"another volume", tape.ToBytes() + TapeFooter({.volume = 4}), kCorrupted},
        {"volume 0", ShortHeader(0x8F5C36C6, 9, 0) + data, kCorrupted},
        {"archive 0", ShortHeader(0x44686EB4, 0, 1) + data, kCorrupted},
        {"another magic", ShortHeader(0x8F5C36C7, 9, 1) + data, kCorrupted},
        {"nothing", "", kCut},
    };
    for (const auto& c : cases) EXPECT_EQ(Examine(c.volume), c.result) << c.what;
}

TEST(ArchiveReader, BelievesNoTableThatTheFileCannotHold) {
    const std::string disk = ShortHeader(0x8F5C36C6, 9, 1'000'001) + DiskFooter(3);
    EXPECT_EQ(Examine(disk), kCorrupted);
    // On tape the copy in the footer makes the same claim.
    const std::string header = LongHeader{.volume = ~0u}.ToBytes();
    EXPECT_EQ(Examine(header + std::string(header.rbegin(), header.rend())), kCorrupted);
}

// With a checksum nothing wrong in a header may pass. Data and tables are for others to check.
TEST(ArchiveReader, SurvivesAnyCutAndAnyFlippedBit) {
    const LongHeader tape;
    const std::string header = tape.ToBytes();
    const std::string volumes[] = {
        ShortHeader(0x44686EB4, 9, 3) + "data" + DiskFooter(3),
        header + "data" + DiskFooter(3),
        header + "data" + TapeFooter(tape),
    };
    for (const std::string& volume : volumes) {
        ASSERT_EQ(Examine(volume), 0u);
        const bool is_short = &volume == volumes;
        const size_t header_size = is_short ? 12 : 36;
        for (size_t size = 0; size < volume.size(); ++size)
            EXPECT_EQ(Examine(volume.substr(0, size)), size < header_size ? kCut : kNotLast)
                << size;

        for (size_t bit = 0; bit < 8 * volume.size(); ++bit) {
            std::string damaged = volume;
            damaged[bit / 8] ^= 1 << bit % 8;
            VolumeHeader read;
            const uint32_t result = Examine(damaged, read);
            const bool is_in_header = bit / 8 < header_size;
            EXPECT_TRUE((std::set{0u, kCorrupted, kNotLast, kCut}.contains(result))) << bit;
            EXPECT_TRUE(is_in_header || read.VolumeNumber == 3) << bit;
            EXPECT_TRUE(!is_in_header || is_short || result == kCorrupted) << bit;
        }
    }
}

// Refuses to be read without a lock.
class LockedFile final : public RIFileDelegate {
public:
    using RIFileDelegate::RIFileDelegate;
    void Read(void* buffer, size_t size, size_t& count) override {
        if (SeekRel(0) >= 4 && !is_locked) return SetError(Error(Messages::CannotLockFile));
        RIFileDelegate::Read(buffer, size, count);
    }
    void LockShared(uint64_t start, uint64_t length, bool wait) override {
        is_locked = start == 0 && length == 36 && wait;
    }
    void Unlock(uint64_t, uint64_t) override { is_locked = false; }

    bool is_locked = false;
};

TEST(ArchiveReader, WaitsForAHeaderThatIsLocked) {
    const std::string volume = ShortHeader(0x44686EB4, 9, 3);
    LockedFile file(std::make_shared<buf_ifile>(volume.data(), volume.size()));
    VolumeHeader header;
    EXPECT_FALSE(ReadVolumeHeader(file, header));
    EXPECT_EQ(header.VolumeNumber, 3u);
    EXPECT_FALSE(file.is_locked);
}

class ArchiveVolume : public PosixFolder {
protected:
    void Save(const std::string& name, const std::string& bytes) {
        const auto file = dir_->Create(Utf16FromUtf8(name), kShared);
        Write(*file, bytes.data(), bytes.size());
    }
};

TEST_F(ArchiveVolume, IsDescribed) {
    Shell("mkdir sub");
    Save("sub/a.qxf", ShortHeader(0x44686EB4, 9, 3) + DiskFooter(3));
    Save("b.qxf", ShortHeader(0x8F5C36C6, 9, 1) + "data");
    Save("flagged.qxf", LongHeader{.flags = 1}.ToBytes() + TapeFooter({.tag = 1}));
    Shell("touch -d @1000.5 sub/a.qxf");

    ArchiveVolumeInfo info;
    ASSERT_FALSE(GetArchiveVolumeInfo(*dir_, u"sub/a.qxf", info));
    EXPECT_EQ(info.Format, 2u);
    EXPECT_EQ(info.VolumeNumber, 3u);
    EXPECT_EQ(info.ArchiveId, 9u);
    EXPECT_EQ(info.State, VolumeState::Last);
    EXPECT_EQ(info.ModificationTime, 1000'500u);

    ASSERT_FALSE(GetArchiveVolumeInfo(*dir_, u"b.qxf", info));
    EXPECT_EQ(info.Format, 1u);
    EXPECT_EQ(info.State, VolumeState::Middle);

    ASSERT_FALSE(GetArchiveVolumeInfo(*dir_, u"flagged.qxf", info));
    EXPECT_EQ(info.Format, 3u);
    EXPECT_EQ(info.ArchiveTag, 7u);
    EXPECT_EQ(info.State, VolumeState::Flagged) << "whatever its footer is";
}

TEST_F(ArchiveVolume, IsNotReadWhileItIsWritten) {
    Save("a.qxf", ShortHeader(0x44686EB4, 9, 3) + DiskFooter(3));
    ArchiveVolumeInfo info;
    const ForeignLock writer(path_ + "/a.qxf");
    EXPECT_EQ(GetArchiveVolumeInfo(*dir_, u"a.qxf", info).GetCode(), Messages::CannotLockFile.code);
    EXPECT_TRUE(
        GetArchiveVolumeInfo(*dir_, u"none.qxf", info).FindByCode(Messages::FileNotFound.code));
    EXPECT_TRUE(dir_->IsOk());
}

}  // namespace
}  // namespace backupmedia
