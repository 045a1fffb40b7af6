/*
 * Runs the compressors that CreateCompressor gives for the numbers 0 to 12 over short, repetitive,
 * textual and random data, and unpacks the results with zlib itself to prove the format. Further
 * tests check the error for too little room or an unknown number, and the filter that decides from
 * an estimate whether compressing is worth its time.
 */
#include "backup/compression/zlib_blocks.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "backup/compression/compressibility.h"
#include "support/thrown_error.h"

namespace resizer {
namespace {

std::string MakeRandom(size_t size) {
    std::string data(size, '\0');
    std::generate(data.begin(), data.end(), std::minstd_rand(1));
    return data;
}

std::string MakeText(size_t size) {
    std::string data;
    // The squares stay within int at the sizes used here: 300,000 bytes take about 21,000 lines,
    // with squares below 5 * 10^8.
    for (int i = 0; data.size() < size; ++i) data += "line " + std::to_string(i * i) + "\n";
    data.resize(size);
    return data;
}

std::string Process(Compressor& compressor, const std::string& data) {
    std::vector<uint8_t> buffer;
    // The returned size counts, not that of the buffer, which may be longer.
    const uint64_t size = compressor.CompressToBuffer(data.data(), data.size(), buffer);
    return {buffer.begin(), buffer.begin() + size};
}

std::string Inflate(const std::string& compressed, size_t size) {
    std::string data(size + 1, '\0');
    uLongf written = data.size();
    EXPECT_EQ(uncompress(reinterpret_cast<Bytef*>(data.data()), &written,
                         reinterpret_cast<const Bytef*>(compressed.data()), compressed.size()),
              Z_OK);
    data.resize(written);
    return data;
}

TEST(Compressor, WritesZlibDataWithinItsBound) {
    // 65535 is the most that a stored Deflate block can hold, so the sizes around it need one
    // block and two.
    for (const std::string& data :
         {std::string(), std::string("a"), std::string(1000, 'x'), MakeText(300'000),
          MakeRandom(65535), MakeRandom(65536), MakeRandom(300'000)}) {
        for (uint32_t algorithm = 1; algorithm <= 12; ++algorithm) {
            for (const uint32_t filter_ratio : {0, 10, 100}) {
                const auto compressor = CreateCompressor(algorithm, filter_ratio);
                for (int i = 0; i < 2; ++i)  // a compressor can be used again
                    EXPECT_TRUE(Inflate(Process(*compressor, data), data.size()) == data)
                        << algorithm << " " << data.size();
            }
        }
    }
    // Number 0 copies the data and appends its Adler-32, lowest byte first and without a zlib
    // header. For "abc" the sums are 0x127 and 0x24D, which gives 0x024D0127.
    EXPECT_EQ(Process(*CreateCompressor(0), "abc"), std::string("abc\x27\x01\x4D\x02", 7));
}

TEST(Compressor, NeedsEnoughRoom) {
    const std::string data = MakeRandom(1000);
    for (const uint32_t algorithm : {0, 1, 5, 12}) {
        const auto compressor = CreateCompressor(algorithm);
        // Random bytes can't be squeezed from 1000 into 900, so 5 must fail there. The others must
        // already fail with one byte less than their stated maximum.
        std::string result(algorithm == 5 ? 900 : compressor->GetMaxCompressedSize(1000) - 1, '\0');
        const auto error = ThrownError(
            [&] { compressor->Process(data.data(), data.size(), result.data(), result.size()); });
        EXPECT_EQ(error.GetCode(), 0x70001u) << algorithm;
    }
    EXPECT_EQ(ThrownError([] { CreateCompressor(13); }).GetMessage(),
              u"Internal error: unknown compression algorithm in CreateCompressor");
}

TEST(Compressor, StoresWhatTheFilterFindsPoor) {
    // The run of equal bytes is a sixth of the data, about 17 percent, which lies between the two
    // ratios tried. With 10 the data is compressed, with 30 it is stored and grows a little.
    const std::string poor = MakeRandom(50'000) + std::string(10'000, 'x');
    EXPECT_LT(Process(*CreateCompressor(12, 10), poor).size(), 55'000u);
    EXPECT_GT(Process(*CreateCompressor(12, 30), poor).size(), 60'000u);

    // Input this short counts as poor although its bytes are all equal.
    EXPECT_EQ(EstimateCompressibility("aaaaaaaa", 8, 100), 0u);
    const std::string zeros(65536, '\0');
    EXPECT_GT(EstimateCompressibility(zeros.data(), zeros.size(), 65000), 64900u);
    EXPECT_LT(EstimateCompressibility(poor.data(), 50'000, 50'000), 100u);
}

}  // namespace
}  // namespace resizer
