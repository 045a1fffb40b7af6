/*
 * Packs units into strings and reads them back, first by InputStreamManager, which finds, checks,
 * unpacks and keeps units, then by the streams on top of it. InputStream is a window within one
 * unit, and SequenceInputStream follows a chain of units. A Reader ties a manager to a string that
 * serves as the file. Many cases damage that string first: they cut it, flip its bits, put holes
 * into it or spoil the table that lists its units, and then check that wrong data is not passed
 * off as good.
 */
#include "archive/format/units/input_streams.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <ranges>
#include <thread>

#include "archive/format/units/metadata_primitives.h"
#include "archive/format/units/output_stream_manager.h"
#include "core/file/memory_file.h"
#include "support/packed_units.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

constexpr uint16_t kVersion = 0x205;

// Text that packs well, and that differs at every position.
std::string MakeText(size_t size, uint32_t seed = 1) {
    std::string text;
    // The standard fixes what mt19937 yields, so a seed gives the same text everywhere. Other
    // seeds give other texts, which shows when a read ends up in the wrong unit.
    for (std::mt19937 random(seed); text.size() < size;)
        text += std::to_string(random() % 1000) + ", ";
    return text.substr(0, size);
}

// Fails to answer behind its end, as copies of remote files do.
class StrictFile final : public Common::memory_reader<Common::ri_file> {
public:
    explicit StrictFile(const std::string& bytes) : bytes_(bytes) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        // Right at the end a read still goes through and finds nothing. With 100 bytes, position
        // 100 is fine and 101 is an error.
        if (position_ > bytes_.size()) return SetError(Common::Error(Messages::EndOfFile));
        memory_reader::Read(buffer, size, count);
    }

private:
    std::span<const char> GetBytes() const override { return bytes_; }

    // Only a reference, so the string must outlive the file. Changes to the string are seen by the
    // file, too.
    const std::string& bytes_;
};

struct Reader {
    explicit Reader(const std::string& bytes, bool is_metadata = false, uint64_t limit = 1 << 20)
        : file(bytes), manager(file, is_metadata, limit) {
        manager.SetVersion(kVersion);
    }

    std::string Read(uint64_t offset, uint32_t start, size_t size) {
        std::string data(size, '\0');
        // Shrinks to what was really read, so a read behind the end of a unit compares equal to
        // "".
        data.resize(manager.ReadAt({offset, start}, data.data(), size));
        return data;
    }

    // The manager is built on the file, which therefore has to be declared first.
    StrictFile file;
    InputStreamManager manager;
};

// All that a stream gives; what ends it is thrown.
std::string ReadAll(SimpleInputStream& stream, size_t step = 100) {
    std::string all, part;
    do {
        // The part is cut to what came, and an empty one ends the loop. Damage is thrown by Read
        // and leaves through here.
        part.resize(step);
        part.resize(stream.Read(part.data(), step));
        all += part;
    } while (!part.empty());
    return all;
}

TEST(InputStreamManager, ReadsUnitsFromAnyPosition) {
    for (const bool is_metadata : {true, false}) {
        for (const CompressionType compression : {COMPRESSION_STORED, COMPRESSION_ZLIB}) {
            UnitFile file(is_metadata ? 128 : 16);
            const BlockType type = is_metadata ? BLOCK_TYPE_METADATA : BLOCK_TYPE_SINGLE;
            // Sorted by offset, so the loop below meets the units in the order of the file.
            std::map<uint64_t, std::string> units;
            for (const size_t size : {100'000, 0, 1, 1024, 5000}) {
                const std::string text = MakeText(size);
                units[file.Add(type, text, compression)] = text;
            }
            Reader reader(file.bytes, is_metadata);
            InputStreamManager& manager = reader.manager;
            // The sizes that GetUnitState reports must add up to the offset of the next unit, with
            // no gap between them.
            uint64_t next = 0;
            for (const auto& [offset, text] : units) {
                EXPECT_EQ(offset, next);
                uint64_t size = 0;
                // The lighter check is repeated after the full one, and its answer has to stay the
                // same.
                for (const UnitCheck check : {CHECK_BEGINNING, CHECK_END, CHECK_ALL, CHECK_END})
                    EXPECT_EQ(manager.GetUnitState(offset, check, &size), UNIT_VALID) << check;
                next += size;
                EXPECT_EQ(manager.GetUnpackedSize(offset), text.size());
                EXPECT_EQ(manager.GetBlockTypeAt(offset), type);
                // Some 50 positions per text: 100,000 characters give steps of 2001. The added 1
                // keeps the step above zero for short texts.
                for (size_t start = 0; start <= text.size(); start += 1 + text.size() / 50)
                    EXPECT_EQ(reader.Read(offset, start, 3000), text.substr(start, 3000));
                EXPECT_EQ(reader.Read(offset, text.size(), 1), "");
                // The largest offset in a unit must give nothing, just as one right behind the
                // text does.
                EXPECT_EQ(reader.Read(offset, ~uint32_t{0}, 1), "");
            }
            EXPECT_EQ(manager.GetUnitState(next, CHECK_END), UNIT_CUT);
            // Offsets without a unit give empty answers, not an exception. Those near kNoOffset
            // leave hardly any room to add to them.
            for (const uint64_t offset : {next, kNoOffset - 3, kNoOffset}) {
                EXPECT_EQ(reader.Read(offset, 0, 10), "");
                EXPECT_EQ(manager.GetUnitSize(offset), 0u);
                EXPECT_FALSE(manager.VerifyUnit(offset, CHECK_BEGINNING));
            }
            // The unit with the highest offset loses its last five bytes, so the check of its end
            // must fail.
            file.bytes.resize(next - 5);
            EXPECT_FALSE(Reader(file.bytes, is_metadata)
                             .manager.VerifyUnit(units.rbegin()->first, CHECK_END));
        }
    }
}

TEST(InputStreamManager, FindsNoUnitInOtherBytes) {
    for (const char byte : {'\0', 'x', '\x77', '\x99', '\xFF'}) {
        const std::string bytes(3000, byte);
        Reader reader(bytes);
        EXPECT_EQ(reader.Read(0, 0, 10), "");
        // Bytes that are no unit differ from a file that ends too early, which was UNIT_CUT above.
        EXPECT_EQ(reader.manager.GetUnitState(0, CHECK_END), UNIT_NONE);
        EXPECT_FALSE(reader.manager.VerifyUnit(0, CHECK_BEGINNING));
    }
}

TEST(InputStreamManager, ChecksWhatTheVersionOfTheArchiveAsksFor) {
    // A 0x201 unit without its end passes when read as 0x201, but counts as damaged when read as
    // 0x202. Read as 0x204 it isn't taken for a unit at all.
    struct {
        uint16_t written, read;
        bool has_end;
        UnitState state;
    } const cases[] = {
        {0x205, 0x205, true, UNIT_VALID},    {0x205, 0x205, false, UNIT_DAMAGED},
        {0x201, 0x201, true, UNIT_VALID},    {0x201, 0x201, false, UNIT_VALID},
        {0x201, 0x202, false, UNIT_DAMAGED}, {0x201, 0x203, true, UNIT_VALID},
        {0x201, 0x204, true, UNIT_NONE},
    };
    for (const auto& c : cases) {
        UnitFile file(128);
        file.Add(BLOCK_TYPE_METADATA, "text", COMPRESSION_ZLIB, c.written);
        // Spoils the last byte of the unit, which belongs to its end and not to its text.
        if (!c.has_end) file.bytes.back() = '\xFF';
        Reader reader(file.bytes, true);
        reader.manager.SetVersion(c.read);
        EXPECT_EQ(reader.manager.GetUnitState(0, CHECK_END), c.state) << c.written << ' ' << c.read;
        // The state is only a verdict: the text can be read in all of these cases.
        EXPECT_EQ(reader.Read(0, 0, 9), "text");
    }
}

// Counts what is read of a file.
class CountingFile final : public Common::memory_reader<Common::ri_file>, Common::pread_file {
public:
    explicit CountingFile(const std::string& bytes) : bytes_(bytes) {}

    // Hands out this object as the one that reads at a given position. Only such reads are
    // counted, so the manager has to get its data this way for the test to work.
    void IOCTL(Common::IoctlRequest& request) override {
        if (request.tag == Common::PredIoctlRequest().tag)
            static_cast<Common::PredIoctlRequest&>(request).reader = this;
        else
            file_object::IOCTL(request);
    }
    Common::Error Pread(int64_t position, void* buffer, size_t size, size_t& count) override {
        // The copy is clipped at the end of the string, but a position behind the end would throw.
        count = bytes_.copy(static_cast<char*>(buffer), size, position);
        read += count;
        return {};
    }

    std::atomic<uint64_t> read = 0;

private:
    std::span<const char> GetBytes() const override { return bytes_; }

    const std::string& bytes_;
};

TEST(InputStreamManager, KeepsWhatWasUsedLastWithinItsLimit) {
    UnitFile units(0);
    std::vector<uint64_t> offsets;
    for (uint32_t i = 0; i < 6; ++i)
        offsets.push_back(units.Add(BLOCK_TYPE_SINGLE, MakeText(100'000, i)));
    CountingFile file(units.bytes);
    InputStreamManager manager(file, false, 350'000);  // three of them
    // A unit is kept if reading one byte of it leaves the counter alone. Asking also makes it the
    // one used last, so the order of these calls is part of the test.
    const auto is_kept = [&](int unit) {
        const uint64_t before = file.read;
        char byte;
        EXPECT_EQ(manager.ReadAt({offsets[unit], 0}, &byte, 1), 1u);
        return file.read == before;
    };
    for (const int unit : {0, 1, 2}) EXPECT_FALSE(is_kept(unit));
    // Unit 0 is used once more at the end, which leaves 1 as the one unused for longest.
    for (const int unit : {0, 1, 2, 0}) EXPECT_TRUE(is_kept(unit));
    // A fourth unit would make 400,000 bytes, above the limit of 350,000, so one has to go.
    EXPECT_FALSE(is_kept(3));  // in place of 1
    for (const int unit : {2, 0, 3}) EXPECT_TRUE(is_kept(unit));
    EXPECT_FALSE(is_kept(1));

    // No unit fits into 10 bytes, and still each must be read correctly, also twice in a row.
    InputStreamManager small(file, false, 10);
    std::string text(100'000, '\0');
    for (const uint32_t i : {0, 1, 1, 0}) {
        EXPECT_EQ(small.ReadAt({offsets[i], 0}, text.data(), text.size()), text.size());
        EXPECT_EQ(text, MakeText(100'000, i));
    }
}

TEST(InputStreamManager, LetsThreadsReadAtOnce) {
    UnitFile units(16);
    std::vector<std::pair<uint64_t, std::string>> all;
    for (uint32_t i = 0; i < 8; ++i) {
        const std::string text = MakeText(20'000, i);
        all.emplace_back(units.Add(BLOCK_TYPE_SINGLE, text), text);
    }
    // Three units of 20,000 fit into the limit and eight are in use, so the threads keep pushing
    // out what others have just read.
    Reader reader(units.bytes, false, 70'000);
    std::vector<std::jthread> threads;
    std::atomic<int> wrong = 0;
    for (uint32_t seed = 0; seed < 4; ++seed)
        threads.emplace_back([&, seed] {
            std::mt19937 random(seed);
            for (int i = 0; i < 500; ++i) {
                const auto& [offset, text] = all[random() % all.size()];
                const uint32_t start = random() % text.size();
                wrong += reader.Read(offset, start, 500) != text.substr(start, 500) ||
                         reader.manager.GetUnitState(offset, CHECK_ALL) != UNIT_VALID;
            }
        });
    // Destroying the threads joins them, so the counter is final when it is looked at.
    threads.clear();
    EXPECT_EQ(wrong, 0);
}

TEST(InputStreamManager, BelievesTheTableOfUnits) {
    UnitFile data(0), metadata(128);
    std::vector<CommonUnitInfo> table;
    for (uint32_t i = 0; i < 5; ++i) {
        const uint64_t offset = data.Add(BLOCK_TYPE_SINGLE, MakeText(3000, i));
        uint32_t word;
        // The table holds the first four bytes of each unit as a number. They are copied because
        // the string promises no alignment for it.
        std::memcpy(&word, &data.bytes[offset], sizeof word);
        table.push_back({offset, word, 3000});
    }
    const std::string records(reinterpret_cast<char*>(table.data()),
                              table.size() * sizeof table[0]);
    const uint64_t unit = metadata.Add(BLOCK_TYPE_METADATA, "table: " + records);
    // From here on unit 3 can't be recognised by its own bytes.
    data.bytes[table[3].unit_offset] = 0;  // the table tells what stood there
    for (const bool is_damaged : {false, true}) {
        // Changes a byte inside the packed table, so that the table no longer passes as valid.
        if (is_damaged) ++metadata.bytes[unit + 40];
        Reader metadata_reader(metadata.bytes, true), reader(data.bytes);
        // The records begin at 7 in the unit, behind "table: ".
        const RawAccessRecord source{&metadata_reader.manager, {unit, 7}, uint32_t(records.size())};
        reader.manager.AddUnitInfoSource(
            {table.front().unit_offset, table.back().unit_offset, source});

        for (uint32_t i = 0; i < 5; ++i) {
            // Without the table the manager has to go by the units themselves, and only unit 3 is
            // lost.
            const bool is_found = !is_damaged || i != 3;
            EXPECT_EQ(reader.Read(table[i].unit_offset, 0, 9999),
                      is_found ? MakeText(3000, i) : "");
            EXPECT_EQ(reader.manager.GetUnitState(table[i].unit_offset, CHECK_END),
                      !is_damaged ? UNIT_LISTED
                      : is_found  ? UNIT_VALID
                                  : UNIT_NONE);
        }
        // A full check doesn't rest on the table but looks at the unit, hence VALID and not
        // LISTED.
        EXPECT_EQ(reader.manager.GetUnitState(table[0].unit_offset, CHECK_ALL), UNIT_VALID);
        std::vector<CommonUnitInfo> listed;
        for (const auto i = reader.manager.GetUnitInfoIterator(); i->IsValid(); i->Next())
            listed.push_back(i->GetCurrent());
        // A damaged table lists nothing, rather than the records in front of the damage.
        EXPECT_EQ(listed, is_damaged ? std::vector<CommonUnitInfo>() : table);
    }
}

// What a cut has left of a unit, and no more, also once the next backup stands behind it.
TEST(InputStreamManager, TakesNoHoleForData) {
    const std::string text = MakeText(40'000);
    for (const CompressionType compression : {COMPRESSION_STORED, COMPRESSION_ZLIB}) {
        UnitFile data(0);
        const CommonUnitInfo info{0, 0, uint32_t(text.size())};
        data.Add(BLOCK_TYPE_SINGLE, text, compression);
        std::string records(reinterpret_cast<const char*>(&info), sizeof info);
        // The word of the record stands at 8, behind the offset, and takes the first four bytes of
        // the unit. With the size it makes the 16 bytes passed below.
        records.replace(8, 4, data.bytes, 0, 4);
        MetadataUnit table(records);
        const auto read = [&](const std::string& bytes) {
            Reader reader(bytes);
            reader.manager.AddUnitInfoSource({0, 0, {&table.manager, {table.offset, 0}, 16}});
            // Only a decompression error counts as failure. ThrownError gives an empty error if
            // nothing is thrown.
            const auto can_read = [&](size_t size) {
                const uint32_t error = ThrownError([&] { reader.Read(0, 0, size); }).GetCode();
                return error != Messages::DecompressionError.code;
            };
            const auto sizes = std::views::iota(size_t{1}, text.size() + 1);
            // Searches by halves for the first size that fails, which supposes that all larger
            // ones fail as well. If 300 is the first, 299 bytes are read; if none fails, the
            // search ends at text.size() + 1 and the whole text is read.
            return reader.Read(0, 0, *std::ranges::partition_point(sizes, can_read) - 1);
        };
        EXPECT_EQ(read(data.bytes), text);
        // The table still lists the unit, but its bytes are gone altogether, so not a single one
        // may be given.
        for (const char freed : {'\0', 'x'})
            EXPECT_EQ(read(std::string(data.bytes.size(), freed)), "");

        for (size_t cut = 100; cut < data.bytes.size() - 4; cut += 499) {
            if (data.bytes[cut - 1] == 0) continue;  // that would count as hole
            SCOPED_TRACE(cut);
            std::string bytes = data.bytes.substr(0, cut);
            const std::string left = read(bytes);
            // Not much may be given up before the cut: at 599, at least 100 characters must come.
            EXPECT_GT(left.size() + 500, cut);
            EXPECT_TRUE(text.starts_with(left));
            for (const size_t size : {(cut + data.bytes.size()) / 2, data.bytes.size()}) {
                // Growing the string fills it with zeros, as a hole reads. It reaches half of the
                // lost part first, then the full length.
                bytes.resize(size);  // the hole may be cut, too
                EXPECT_TRUE(read(bytes) == left);
            }

            // Where the disk lost more, zeros unpack, and so does what stands behind them.
            constexpr size_t kLost = 2000, kSector = 512;
            // Among stored bytes a lost sector looks like any other data, so only packed units are
            // tried. The sector has to lie in front of the cut.
            if (compression == COMPRESSION_STORED || cut < kLost + kSector) continue;
            bytes.replace(kLost, kSector, kSector, '\0');
            EXPECT_TRUE(text.starts_with(read(bytes)));
        }
    }

    // Before a mere cut, zeros are data. What hardly packs has them as they are.
    std::string noise(200'000, '\0');
    // The generator is seeded, so the noise is the same in every run.
    std::ranges::generate(noise, std::mt19937(1));
    noise.replace(10'000, 5000, 5000, '\0');
    UnitFile data(0);
    data.Add(BLOCK_TYPE_SINGLE, noise);
    data.bytes.resize(150'000);
    // No table is given here, and the file just ends early. The 5000 zeros lie far in front of the
    // cut and must come back as they were written.
    EXPECT_TRUE(Reader(data.bytes).Read(0, 0, 140'000) == noise.substr(0, 140'000));
}

// ---- Streams

TEST(InputStream, IsAWindowThatIsCutIntoOthers) {
    UnitFile file(128);
    // A block is its length in four bytes, followed by its data.
    const auto block = [](const std::string& data) {
        const uint32_t size = data.size();
        return std::string(reinterpret_cast<const char*>(&size), 4) + data;
    };
    // The outer length stands at 2 and its data at 6: nine bytes for "first", four for the empty
    // block, and "rest!" from 19 to the end at 24.
    const uint64_t unit =
        file.Add(BLOCK_TYPE_METADATA, "??" + block(block("first") + block("") + "rest!"));
    Reader reader(file.bytes, true);
    const auto stream = InputStream::CreateInstance(reader.manager, {unit, 2});
    EXPECT_EQ(stream->GetStartPosition(), (UnitPosition{unit, 6}));
    EXPECT_EQ(ReadAll(*stream->SliceFromCurrent()), "first");
    // An empty block gives no stream, but its length has been passed, so "rest!" comes next.
    EXPECT_FALSE(stream->SliceFromCurrent());
    // A copy has its own position. Reading it to the end leaves the original in front of "rest!".
    InputStream copy = *stream;
    EXPECT_EQ(ReadAll(copy), "rest!");
    EXPECT_EQ(copy.GetError().GetCode(), Messages::UnexpectedEndOfStream.code);
    EXPECT_FALSE(copy.SliceToEnd());
    const RawAccessRecord raw = stream->RawAccessToEnd();
    EXPECT_EQ(reader.Read(unit, raw.position.offset_in_unit, raw.size), "rest!");

    // As a length, "rest" is too much.
    const auto too_long = InputStream::CreateInstance(reader.manager, {unit, 2});
    // Goes over the blocks of nine and four bytes, so that the letters are taken for a length.
    too_long->Skip(9 + 4);
    EXPECT_EQ(ThrownError([&] { too_long->SliceFromCurrent(); }).GetCode(),
              Messages::InvalidApiUsage.code);
    // At 0 the question marks become part of a length that is too large, at 22 only two bytes are
    // left for one, and at 128 behind the unit there is nothing.
    for (const UnitPosition position : {UnitPosition{unit, 0}, {unit, 22}, {unit + 128, 0}})
        EXPECT_EQ(ThrownError([&] {
                      InputStream::CreateInstance(reader.manager, position);
                  }).GetNumberParameter("Offset"),
                  position.offset_in_unit);
}

// A stream over three units, between others.
struct Chain {
    // The 600 characters are cut into 200, 150 and 250, so the joints lie at 200 and 350. The
    // units around them would show up in the text if a reader went too far.
    explicit Chain(CompressionType compression) : file(16) {
        const auto add = [&](BlockType type, const std::string& data) {
            return file.Add(type, MakePiece(data), compression);
        };
        add(BLOCK_TYPE_SINGLE, "before");
        start = add(BLOCK_TYPE_FIRST, text.substr(0, 200));
        add(BLOCK_TYPE_MIDDLE, text.substr(200, 150));
        last = add(BLOCK_TYPE_LAST, text.substr(350));
        end = add(BLOCK_TYPE_SINGLE, "behind");
    }

    const std::string text = MakeText(600);
    UnitFile file;
    uint64_t start, last, end;
};

TEST(SequenceInputStream, GoesThroughTheUnitsOfAStream) {
    const Chain chain(COMPRESSION_ZLIB);
    Reader reader(chain.file.bytes);
    InputStreamManager& manager = reader.manager;
    SequenceInputStream whole(manager, MakeDefaultPositionProducer(manager, {chain.start, 0}));
    // The data of a piece begins at 4, and a producer that starts at 0 moves there.
    EXPECT_EQ(whole.GetPosition(), (UnitPosition{chain.start, 4}));
    EXPECT_EQ(ReadAll(whole), chain.text);
    EXPECT_EQ(whole.GetError().GetCode(), Messages::UnexpectedEndOfStream.code);

    // These starts and sizes meet the joints from both sides: 160 characters from 199 touch all
    // three units, and 400 from 200 end exactly with the stream.
    for (const uint32_t from : {0, 1, 199, 200}) {
        for (const uint32_t size : {0, 1, 160, 400}) {
            SequenceInputStream part(
                manager, MakeDefaultPositionProducer(manager, {chain.start, 4 + from}), size);
            EXPECT_EQ(ReadAll(part, 99), chain.text.substr(from, size)) << from << ' ' << size;
        }
    }

    SequenceInputStream skipped(manager, MakeDefaultPositionProducer(manager, {chain.start, 0}));
    EXPECT_EQ(skipped.Skip(350), 350u);
    // A skip that ends on a joint stands at the beginning of the next unit, not at the end of the
    // previous one.
    EXPECT_EQ(skipped.GetPosition(), (UnitPosition{chain.last, 4}));
    EXPECT_EQ(ReadAll(*skipped.SliceFromCurrent(100)), chain.text.substr(350, 100));
    // The last piece had 250 characters and the slice took 100 of them, so 151 is one too many.
    // The refusal leaves the position alone, and 150 can still be skipped.
    EXPECT_EQ(ThrownError([&] { skipped.SliceFromCurrent(151); }).GetCode(),
              Messages::InvalidApiUsage.code);
    EXPECT_EQ(skipped.Skip(10'000), 150u);

    // A limit is a promise: if the chain ends one character before it, that is an error and no
    // ordinary end.
    SequenceInputStream longer(manager, MakeDefaultPositionProducer(manager, {chain.start, 4}),
                               601);
    EXPECT_EQ(ThrownError([&] { ReadAll(longer); }).GetCode(), Messages::StreamTooShort.code);
}

TEST(SequenceInputStream, ReadsWhatWasWrittenFromEveryMark) {
    const std::string text = MakeText(5'000'000);
    for (const uint32_t level : {0, 1}) {
        Common::MemoryFile file;
        OutputStreamManager output(file, 0, level, kVersion, 4096);
        const auto stream = output.CreateStream(TYPE_DATA_NON_RESIDENT, true);
        const auto sub_stream = stream->CreateSubStream();
        std::vector<std::shared_ptr<Mark>> marks;
        constexpr size_t kStep = 500'000;
        for (size_t start = 0; start < text.size(); start += kStep) {
            // Marks are taken before each step, while the place in the file may still be open.
            marks.push_back(sub_stream->GetMark());
            EXPECT_EQ(sub_stream->Write(text.data() + start, kStep), kStep);
        }
        // The inner stream is closed before the outer one, and the flush comes last. The marks are
        // resolved only after that.
        sub_stream->Close();
        EXPECT_TRUE(stream->Close());
        EXPECT_FALSE(output.Flush(false));

        InputStreamManager input(file, false, 8 << 20);
        input.SetVersion(kVersion);
        for (size_t i = 0; i < marks.size(); ++i) {
            ASSERT_TRUE(marks[i]->Resolve());
            const UnitPosition start{marks[i]->GetUnitOffset(), marks[i]->GetOffsetInUnit()};
            EXPECT_EQ(input.GetUnitSize(start.unit_offset), marks[i]->GetUnitSize());
            // Five steps cross several units, but the last marks have less behind them: at 8 it is
            // 1,000,000 and not 2,500,000.
            const size_t size = std::min(text.size() - i * kStep, 5 * kStep);
            SequenceInputStream part(input, MakeDefaultPositionProducer(input, start), size);
            EXPECT_TRUE(ReadAll(part, 1 << 20) == text.substr(i * kStep, size)) << i;
        }
        SequenceInputStream whole(input, MakeDefaultPositionProducer(input, {0, 0}));
        EXPECT_TRUE(ReadAll(whole, 1 << 20) == text);
    }
}

// Whatever is flipped or cut, a stream is whole, or it is an error; and what lies elsewhere still
// reads. Only stored bytes can change unnoticed: their digests are kept elsewhere.
TEST(SequenceInputStream, NeverTakesDamageForTheEnd) {
    for (const CompressionType compression : {COMPRESSION_STORED, COMPRESSION_ZLIB}) {
        const Chain chain(compression);
        // The damage is the changed byte or the length left by a cut. If it lies outside the
        // chain, the text must be whole and without an error.
        const auto check = [&](const std::string& bytes, size_t damage, bool is_touched) {
            Reader reader(bytes);
            InputStreamManager& manager = reader.manager;
            // Without a limit the last unit has to end the stream. With one, the count of
            // characters tells whether something is missing.
            for (const bool is_limited : {false, true}) {
                SequenceInputStream stream(
                    manager,
                    MakeDefaultPositionProducer(manager, {chain.start, is_limited ? 4u : 0}),
                    is_limited ? chain.text.size() : kNoLimit);
                std::string text;
                const Common::Error error = ThrownError([&] { text = ReadAll(stream); });
                EXPECT_TRUE(is_touched || text == chain.text) << damage;
                if (error || text == chain.text) continue;
                // A text that is wrong without an error may have another length only if the damage
                // lies in the last unit or behind it.
                EXPECT_TRUE(text.size() == chain.text.size() || damage > chain.last) << damage;
                bool is_noticed = compression == COMPRESSION_STORED;
                for (uint64_t unit = chain.start; unit < chain.end;
                     unit += manager.GetUnitSize(unit))
                    is_noticed |= !manager.VerifyUnit(unit, CHECK_ALL);
                EXPECT_TRUE(is_noticed) << damage;
            }
        };
        std::string bytes = chain.file.bytes;
        for (size_t i = 0; i < bytes.size(); ++i) {
            for (const uint8_t flip : {0x01, 0x10, 0xFF}) {
                // The same flip is applied again after the check, which restores the byte for the
                // next round.
                bytes[i] ^= flip;
                check(bytes, i, i >= chain.start && i < chain.end);
                bytes[i] ^= flip;
            }
        }
        // Starts at one byte less than the whole and goes down to the empty file. Cuts that hit
        // only the unit behind the chain must do no harm.
        for (size_t size = bytes.size(); size-- > 0;)
            check(bytes.substr(0, size), size, size < chain.end);
    }
}

}  // namespace
}  // namespace ArchiveApi
