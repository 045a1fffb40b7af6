/*
 * Checks a planner that is told which ranges of a file are live and turns the rest into holes
 * where that frees enough. It reads the allocation map when it is constructed, Exclude marks live
 * ranges, GetFreeableBytes tells what could go by then, and Apply sends the holes. The first tests
 * use a fake file that serves a map and records the holes, the later ones a real file that the
 * shell checks.
 */
#include "core/file/punch_holes.h"

#include <gmock/gmock.h>

#include <functional>
#include <limits>
#include <span>

#include "core/file/posix_folder.h"

namespace Common {
namespace {

using testing::ElementsAre;

constexpr int64_t kEnd = std::numeric_limits<int64_t>::max();

// Tells the allocation of its fragments of 100 bytes, a few at a time, and takes holes.
class MappedFile : public file_object {
public:
    MappedFile(int64_t size, std::vector<uint64_t> allocated, size_t step = 10000)
        : size_(size), allocated_(std::move(allocated)), step_(step) {}

    // A request with the tag of the map is answered from the vector, and any other is taken as a
    // list of holes.
    void IOCTL(IoctlRequest& request) override {
        if (request.tag == IoctlRequest("ALCI").tag) {
            auto& map = static_cast<AlciIoctlRequest&>(request);
            const size_t first = map.position / 100;
            const size_t end = std::min(first + step_, allocated_.size());
            // The position goes in as the start and comes out as the place to ask from next. The
            // size caps it, as the last fragment may be short: 950 and not 1000.
            map.position = std::min<int64_t>(end * 100, size_);
            map.cluster_size = cluster_size;
            map.fragment_size = 100;
            map.sizes.assign(allocated_.begin() + first, allocated_.begin() + end);
        } else {
            const auto& batch = static_cast<ShlsIoctlRequest&>(request);
            batches.push_back(batch.count);
            for (const FileRange& range : std::span(batch.ranges, batch.count))
                holes.emplace_back(range.offset, range.offset + range.length);
        }
    }

    int64_t cluster_size = 10;
    std::vector<uint32_t> batches;
    std::vector<std::pair<uint64_t, uint64_t>> holes;

private:
    const int64_t size_;
    const std::vector<uint64_t> allocated_;
    const size_t step_;
};

// Gives 0 when the call throws nothing.
uint32_t CodeOf(const std::function<void()>& call) {
    try {
        call();
    } catch (const Error& error) {
        return error.GetCode();
    }
    return 0;
}

TEST(SparsePlanner, FreesWhatIsWorthIt) {
    // With 10 the whole map comes at once. With 3 it takes four requests, so the planner must put
    // the pieces together.
    for (const size_t step : {10, 3}) {
        MappedFile file(950, {100, 100, 0, 100, 100, 30, 100, 100, 100, 50}, step);
        SparsePlanner planner(file, 950, 0, 50, 10);
        planner.Exclude(125, 170);  // half of the fragment is dead
        planner.Exclude(310, 390);  // only 20 bytes are
        planner.Exclude(500, 520);  // 80 are, but 70 of the fragment are a hole already
        // By fragment: 100 + 50 + 0 + 0 + 100 + 0 + 300 + 50 = 600. The second gives 20 bytes
        // before its live range and 30 after it, since 125 is rounded down to 120 by the cluster
        // size of 10.
        EXPECT_EQ(planner.GetFreeableBytes(0, 950), 600);
        // 10 bytes up to 120, 30 from 170 and 50 from 400 make 90.
        EXPECT_EQ(planner.GetFreeableBytes(110, 450), 90);
        EXPECT_EQ(planner.GetFreeableBytes(90, 50), 0);
        planner.Exclude(940, 945);
        planner.Apply();
        // The hole from 170 stops at 200 because the next fragment has nothing allocated. The last
        // ends at 940, before the cluster that is now live.
        EXPECT_THAT(file.holes, ElementsAre(std::pair(0, 120), std::pair(170, 200),
                                            std::pair(400, 500), std::pair(600, 940)));
    }
}

TEST(SparsePlanner, SendsHolesInBatches) {
    MappedFile file(205000, std::vector<uint64_t>(2050, 100));
    SparsePlanner planner(file, 205000, 0, 10, 10);
    // Each second fragment stays live, which leaves 1025 separate holes. One request carries 1024
    // of them, so a second one takes the last.
    for (int64_t start = 0; start < 205000; start += 200) planner.Exclude(start, start + 100);
    planner.Apply();
    EXPECT_THAT(file.batches, ElementsAre(1024, 1));
    EXPECT_EQ(file.holes.back(), std::pair(uint64_t{204900}, uint64_t{205000}));
}

TEST(SparsePlanner, RefusesBadArgumentsAndMaps) {
    MappedFile file(300, {100, 100, 100});
    SparsePlanner planner(file, 300, 0, 10, 10);
    const uint32_t invalid = Messages::InvalidUsage.code;
    EXPECT_EQ(CodeOf([&] { planner.Exclude(5, 4); }), invalid);
    EXPECT_EQ(CodeOf([&] { planner.Exclude(-1, 4); }), invalid);
    EXPECT_EQ(CodeOf([&] { SparsePlanner(file, -1, 0, 10, 10); }), invalid);
    // A fragment of 100 bytes can't be divided into clusters of 0, 30 or 200 bytes, so the
    // constructor refuses the map.
    for (const int64_t cluster_size : {0, 30, 200}) {
        file.cluster_size = cluster_size;
        EXPECT_EQ(CodeOf([&] { SparsePlanner(file, 300, 0, 10, 10); }),
                  Messages::CannotReadFile.code);
    }
}

class SparseFile : public PosixFolder {};

TEST_F(SparseFile, KeepsLiveDataAndItsSize) {
    Shell("head -c 1000000 /dev/urandom > file; cp file old");
    const auto file = dir_->OpenIO(u"file", kShared);
    SparsePlanner planner(*file, 1000000, 0, 10, 0x10000);
    EXPECT_TRUE(planner.Exclude(100000, 120000));
    EXPECT_TRUE(planner.Exclude(990000, kEnd));
    // An empty range is accepted and protects nothing.
    EXPECT_TRUE(planner.Exclude(7, 7));
    // Live ranges grow to whole blocks of 4096: 100000 goes down to 98304 (block 24), 120000 up to
    // 122880 (block 30) and 990000 down to 987136 (block 241).
    EXPECT_EQ(planner.GetFreeableBytes(0, kEnd), 98304 + 987136 - 122880);
    planner.Apply();

    // Builds the expected file by zeroing the same blocks, 0 to 23 and 30 to 240, in the copy.
    // notrunc keeps dd from cutting off what follows.
    Shell(
        "cp old expected; for range in '0 24' '30 211'; do set -- $range;"
        "dd if=/dev/zero of=expected bs=4096 conv=notrunc seek=$1 count=$2; done");
    EXPECT_EQ(Shell("cmp file expected"), "");
    EXPECT_LT(std::stoi(Shell("du -k file")), 60);
}

TEST_F(SparseFile, TakesSmallFiles) {
    Shell("head -c 1000 /dev/urandom > file");
    const auto file = dir_->OpenIO(u"file", kShared);
    SparsePlanner(*file, 0, 0, 10, 0).Apply();
    // The last argument is the least gain that counts: 1000 bytes are below 1001, so the data
    // stays. With 0 below they are freed, and the size remains 1000.
    SparsePlanner(*file, 1000, 0, 10, 1001).Apply();
    EXPECT_NE(Shell("tr -d '\\0' < file"), "");
    SparsePlanner(*file, 1000, 0, 10, 0).Apply();
    EXPECT_EQ(Shell("tr -d '\\0' < file; stat -c %s file"), "1000\n");

    SparsePlanner aligned(*file, 1000, 512, 10, 1);
    // 1000 is no multiple of 512. The refusal is a false result here, not an Error.
    EXPECT_FALSE(aligned.Exclude(1000, kEnd));
}

}  // namespace
}  // namespace Common
