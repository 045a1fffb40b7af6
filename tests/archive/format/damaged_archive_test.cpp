/*
 * Damages archives held in memory and checks how much can still be read and whether they can be
 * appended to. The content of an item can be computed from its name, so a reader tells sound items
 * from broken ones without a record of what was written. Archives are built once as plain bytes,
 * with the end of each backup noted, and are then copied, damaged and opened as streams. A reader
 * walks the whole tree in its constructor, gets over the archive's own errors, and is asked
 * afterwards which slices are complete. The tests compare that with the place of the damage.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "archive/format/append_archive.h"
#include "archive/format/maintenance.h"
#include "archive/format/messages.h"
#include "archive/format/read_only_archive.h"
#include "core/file/directory_tree.h"
#include "core/file/memory_file.h"
#include "core/file/messages.h"
#include "io/files/file_delegate.h"
#include "support/file_driver.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

constexpr uint32_t kName = 1, kContent = 2, kNoise = 3;
constexpr uint16_t kItemCount = 6;  // of a slice

std::shared_ptr<Stream> OpenBytes(const std::string& bytes, uint32_t compression_level = 3) {
    auto file = std::make_unique<Common::MemoryFile>();
    Common::Write(*file, bytes.data(), bytes.size());
    auto stream = OpenReadWriteStream(std::move(file));
    stream->SetCompressionLevel(compression_level);
    return stream;
}

struct Streams {
    std::shared_ptr<Stream> metadata, data;
};

// An item's name tells what it must hold.
std::string MakeContent(uint16_t name) {
    // Name 23 gives 23 * 37 = 851 bytes, and name 0 none. Each third byte depends on its position
    // as well, so the content is more than one repeated byte.
    std::string content(name * 37 % 5000, char(name));
    for (size_t i = 0; i < content.size(); i += 3) content[i] = char(i * name >> 5);
    return content;
}

void AddSlice(Archive& archive, uint16_t number, size_t noise_size = 300) {
    const auto last = archive.GetLastSubitem();
    // Each slice but the first is linked to the one before it, which gives readers links to
    // follow.
    const auto slice = last ? archive.CreateLinkedSubitem(last->GetId()) : archive.CreateSubitem();
    // A crash may leave a small gap.
    std::mt19937 random(number);
    std::string noise(noise_size, '\0');
    for (char& byte : noise) byte = char(random());
    slice->WriteAttribute(kNoise, ATTRIBUTE_RESIDENT, noise.data(), noise.size());
    // Slice 2 gets the names 12 to 17, and no two slices share a name.
    for (uint16_t name = number * kItemCount; name != (number + 1) * kItemCount; ++name) {
        const auto item = slice->CreateSubitem();
        item->WriteAttribute(kName, ATTRIBUTE_RESIDENT, &name, sizeof name);
        const std::string content = MakeContent(name);
        item->WriteAttribute(kContent, ATTRIBUTE_NONRESIDENT, content.data(), content.size());
    }
}

// Walks as far as it gets, and notes the items that hold what they must.
class Reader {
public:
    explicit Reader(const Streams& streams) {
        Try([&] {
            InputArchiveImpl archive(streams.metadata, streams.data);
            // Catches its own errors, so the slices are counted however far the walk has got.
            ReadChildren(archive);
            for (const auto slices = archive.EnumSubitems(); slices->Next();) ++slice_count_;
            is_damaged_ = archive.IsDamaged();
        });
    }

    bool IsRefused() const { return is_refused_; }
    // Slices are missing, and nobody is told.
    bool HidesSlices(uint16_t count) const { return slice_count_ < count && !is_damaged_; }
    bool HasSlice(uint16_t number) const {
        // For slice 2 this counts the sound names from 12 up to, but not including, 18. All six
        // must be there.
        const auto first = sound_items_.lower_bound(number * kItemCount);
        return std::distance(first, sound_items_.lower_bound((number + 1) * kItemCount)) ==
               kItemCount;
    }

private:
    template <class Call>
    void Try(const Call& call) {
        // Confines an error to one step, so that the caller goes on with the next. An error code
        // whose upper half is not 0x17 fails the test, and exceptions of other types pass through.
        try {
            call();
        } catch (const Common::Error& error) {
            EXPECT_EQ(error.GetCode() >> 16, 0x17u) << std::hex << error.GetCode();
            is_refused_ |= error.GetCode() == Messages::UnsupportedArchiveVersion.code;
        }
    }

    void ReadChildren(Item& item) {
        Try([&] {
            for (const auto children = item.EnumSubitems(); children->Next();) {
                // An id that is already on the way down from the root is skipped, or the recursion
                // might never end. It is erased after the visit, so an item that is reached by two
                // separate ways is read both times.
                if (!path_.insert(children->GetItemId()).second) continue;
                Try([&] { ReadItem(*children->GetItem()); });
                path_.erase(children->GetItemId());
            }
        });
    }

    void ReadItem(Item& item) {
        uint16_t name = 0;
        // An error in this loop leaves the function for the Try around its call, so the item's
        // children are not read either.
        for (const auto attributes = item.EnumAttributes(ATTRIBUTE_RESIDENT); attributes->Next();)
            if (attributes->GetId() == kName) attributes->Read(&name, sizeof name);
        Try([&] {
            const std::string expected = MakeContent(name);
            // One byte more than expected, so that stored content that is too long shows in the
            // size that was read.
            std::string content(expected.size() + 1, '\0');
            const auto attributes = item.EnumAttributes(ATTRIBUTE_NONRESIDENT);
            while (attributes->Next()) {
                content.resize(attributes->Read(content.data(), content.size()));
                attributes->SetStreamToKeyPoint(0);
                attributes->Check(0, content.data(), content.size());
                if (content == expected) sound_items_.insert(name);
            }
        });
        // The results are not used. Following a link must either work or end in an archive error,
        // and each has its own Try so that the children are read in any case.
        Try([&] { item.GetLinkedItem(); });
        Try([&] { item.GetRootLinkedItem(); });
        Try([&] {
            for (const auto items = item.EnumLinkedFromItems(ITEM_ID_MAX); items->Next();)
                items->GetItemId();
        });
        ReadChildren(item);
    }

    std::set<uint64_t> path_;  // a damaged tree may lead back to itself
    std::set<uint16_t> sound_items_;
    bool is_refused_ = false;  // as an archive of a newer format
    bool is_damaged_ = true;   // also one that can't be opened, or whose slices can't be counted
    uint16_t slice_count_ = 0;
};

// The bytes of an archive, and where each backup ended in them.
struct Bytes {
    explicit Bytes(uint32_t compression_level, size_t noise_size = 300) {
        const Streams streams{OpenBytes({}, compression_level), OpenBytes({}, compression_level)};
        for (uint16_t number = 0; number != kSliceCount; ++number) {
            AppendArchiveImpl archive(streams.metadata, streams.data, 0);
            AddSlice(archive, number, noise_size);
            archive.Save();
            // Taken after each save, so the last pass leaves the bytes of the whole archive, and
            // each end is also where the next backup starts.
            metadata = ContentsOf(*streams.metadata->GetIFile());
            data = ContentsOf(*streams.data->GetIFile());
            metadata_ends.push_back(metadata.size());
            data_ends.push_back(data.size());
        }
    }

    static constexpr uint16_t kSliceCount = 4;
    std::string metadata, data;
    std::vector<size_t> metadata_ends, data_ends;
};

// A flipped byte, a number that lies, or a cut. Gives where: behind the first word, which tells
// whether the file is encrypted.
size_t Damage(std::string& bytes, std::mt19937& random) {
    const size_t offset = 4 + random() % (bytes.size() - 4);
    const uint64_t lies[] = {0, 1, 0xFF, 0x7FFFFFFF, ~uint64_t{0}, random() % 64, random()};
    switch (random() % 8) {
        case 0:
            bytes.resize(offset);
            break;
        case 1:
        case 2:
        case 3: {
            const uint64_t lie = lies[random() % std::size(lies)];
            // Not over the border of two backups, which is a multiple of 8.
            const size_t size = std::min<size_t>(8 - offset % 8, 1 << random() % 4);
            // At offset 13 three bytes are left up to 16, so a lie of 4 or 8 bytes is shortened to
            // 3.
            std::memcpy(&bytes[offset], &lie, size);
            break;
        }
        default:
            // The mask is between 1 and 255, never 0, so the byte really changes.
            bytes[offset] ^= 1 + random() % 255;
    }
    return offset;
}

// Each run by hand makes other damage.
TEST(DamagedArchive, LosesOnlyWhatTheDamageTouches) {
    const Bytes archives[] = {Bytes(0), Bytes(2), Bytes(3)};
    const int seed = testing::UnitTest::GetInstance()->random_seed();
    SCOPED_TRACE(testing::Message() << "--gtest_random_seed=" << seed);
    std::mt19937 random(seed);
    int hidden = 0;  // a record that lies may name an item of an earlier backup, which is rare
    for (int i = 0; i != 1000 && !testing::Test::HasFailure(); ++i) {
        SCOPED_TRACE(i);
        // A new copy in each round, so that damage does not add up.
        Bytes bytes = archives[i % std::size(archives)];
        const bool is_data = i % 4 == 0;
        const size_t offset = Damage(is_data ? bytes.data : bytes.metadata, random);
        const auto& ends = is_data ? bytes.data_ends : bytes.metadata_ends;
        // The first end beyond the offset tells the backup. With ends at 100, 200 and 300, offset
        // 100 belongs to backup 1, since an end is already the first byte of the next one.
        const uint16_t damaged = std::ranges::upper_bound(ends, offset) - ends.begin();

        const Streams streams{OpenBytes(bytes.metadata), OpenBytes(bytes.data)};
        const Reader before(streams);
        if (before.IsRefused()) continue;
        const bool is_cut = (is_data ? bytes.data : bytes.metadata).size() != ends.back();
        // At the end it looks like what a crash leaves, and stored bytes have no checksum.
        if (!is_cut && damaged + 1 != Bytes::kSliceCount && i % std::size(archives) != 0) {
            EXPECT_FALSE(before.HidesSlices(Bytes::kSliceCount)) << offset;
        }
        for (uint16_t number = 0; number != Bytes::kSliceCount; ++number) {
            // The slice that was hit may be missing, and after a cut those behind it too. A loss
            // elsewhere is accepted only for damaged metadata, and counted.
            if (before.HasSlice(number) || number == damaged || (is_cut && number > damaged))
                continue;
            EXPECT_FALSE(is_data) << number << " and " << damaged;
            ++hidden;
        }

        constexpr int kAppendStep = 50;
        // One round in 50 goes on from here, 20 of the 1000.
        if (i % kAppendStep != 0) continue;
        // What can still be appended to goes on as if nothing had been.
        try {
            AppendArchiveImpl archive(streams.metadata, streams.data, kFreeUnusedData);
            AddSlice(archive, Bytes::kSliceCount);
            archive.Save();
        } catch (const Common::Error& error) {
            // The append may be refused, but only with an archive error, and then the round is
            // over.
            EXPECT_EQ(error.GetCode() >> 16, 0x17u) << std::hex << error.GetCode();
            continue;
        }
        const Reader after(streams);
        // Slices from before the damage must not suffer from the append, though one that was
        // unreadable already may stay so.
        for (uint16_t number = 0; number != damaged; ++number)
            EXPECT_TRUE(after.HasSlice(number) || !before.HasSlice(number)) << number;
        EXPECT_TRUE(after.HasSlice(Bytes::kSliceCount)) << damaged;
        // The results of both operations are dropped. They only have to come back without an
        // exception, whatever the damage was.
        CreateConsolidateOperation(streams.metadata, streams.data, OpenBytes({}))->Execute();
        CreateRepairOperation(streams.metadata, streams.data, OpenBytes({}))->Execute();
    }
    EXPECT_LT(hidden, 20);
}

class BadSectorFile final : public VizOdiziv::RioFileDelegate {
public:
    BadSectorFile(const std::string& bytes, uint64_t page_start)
        : VizOdiziv::RioFileDelegate(MakePlainFile(bytes)), page_start_(page_start) {}

    void IOCTL(Common::IoctlRequest&) override { SetNotSupported(); }
    void Read(void* buffer, size_t size, size_t& count) override {
        // Moving by 0 gives the current position.
        const uint64_t start = SeekRel(0);
        count = 0;
        // Any overlap fails the whole read. For a page at 4096, 100 bytes from 4000 fail, while 96
        // bytes end right before the page and go through.
        if (start < page_start_ + kPage && start + size > page_start_)
            return SetError(Common::Error(Messages::CannotReadFile));
        VizOdiziv::RioFileDelegate::Read(buffer, size, count);
    }

    static constexpr uint64_t kPage = 4096;  // the kernel reads whole ones

private:
    const uint64_t page_start_;
};

TEST(DamagedArchive, ABadSectorIsDamageToReadersAndStopsWriters) {
    const Bytes bytes(3, 5000);
    for (uint64_t start = 0; start < bytes.metadata.size(); start += BadSectorFile::kPage) {
        SCOPED_TRACE(start);
        // Whoever opens the file takes ownership of it, so each use needs a new one.
        const auto open = [&] { return std::make_unique<BadSectorFile>(bytes.metadata, start); };
        std::string copy = bytes.metadata;
        // The last page may be short. In a file of 10'000 bytes the one at 8192 has 1808, its
        // replacement makes the string 12'288 long, and the resize brings it back to 10'000.
        copy.replace(start, BadSectorFile::kPage, BadSectorFile::kPage, '\0')
            .resize(bytes.metadata.size());
        const Reader reader({OpenReadStream(open()), OpenBytes(bytes.data)});
        const Reader reader_of_copy({OpenBytes(copy), OpenBytes(bytes.data)});
        EXPECT_FALSE(reader.HidesSlices(Bytes::kSliceCount));
        // A page that can't be read must cost the same slices as one full of zeros.
        for (uint16_t number = 0; number != Bytes::kSliceCount; ++number)
            EXPECT_EQ(reader.HasSlice(number), reader_of_copy.HasSlice(number)) << number;

        // Opening for an append has to fail wherever the page lies, even where a reader would lose
        // no slice.
        const Common::Error error = ThrownError([&] {
            AppendArchiveImpl(OpenReadWriteStream(open()), OpenBytes(bytes.data), 0).HasLostData();
        });
        EXPECT_EQ(error.GetCode(), start == 0 ? Messages::ArchiveReadError.code
                                              : Messages::MetadataOnBadSector.code);
    }
}

// The version stands in the first unit, which has no checksum.
TEST(DamagedArchive, GoesOnWhereABitMadeItsVersionOlder) {
    constexpr size_t kVersionOffset = 52;
    // Each differs from the stored 0x205 in a single bit, 0x201 in bit 2 and 0x005 in bit 9.
    for (const uint16_t version : {0x201, 0x005}) {
        Bytes bytes(3);
        // These are the bytes of 0x205, the low one first. Should the field ever move, the test
        // stops here instead of changing something else.
        ASSERT_EQ(bytes.metadata.substr(kVersionOffset, 2), "\x05\x02");
        std::memcpy(&bytes.metadata[kVersionOffset], &version, sizeof version);
        const Streams streams{OpenBytes(bytes.metadata), OpenBytes(bytes.data)};
        constexpr uint16_t kEnd = Bytes::kSliceCount + 3;
        // Each append opens the archive anew, so it also has to get along with what the one before
        // it has written.
        for (uint16_t number = Bytes::kSliceCount; number != kEnd; ++number) {
            AppendArchiveImpl archive(streams.metadata, streams.data, 0);
            AddSlice(archive, number);
            archive.Save();
        }
        const Reader reader(streams);
        for (uint16_t number = 0; number != kEnd; ++number)
            EXPECT_TRUE(reader.HasSlice(number)) << version << ' ' << number;
    }
}

}  // namespace
}  // namespace ArchiveApi
