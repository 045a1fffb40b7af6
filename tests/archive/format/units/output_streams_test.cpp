/*
 * Writes streams through OutputStreamManager into a file kept in memory, then parses the resulting
 * bytes independently and compares them with what was written. ReadUnits walks the units one
 * behind the other and unpacks them, GetPortions splits a unit at its framing words, and GetTypes
 * turns the order of units into a short string that the tests compare. Marks taken while writing
 * are resolved after the stream has been closed and flushed, and must then lead to the same bytes.
 * The File class also plays a full disk, a failing one, and one that answers special requests and
 * adds bytes of its own.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <thread>

#include "archive/format/messages.h"
#include "archive/format/units/output_stream_manager.h"
#include "backup/ioctl_requests.h"
#include "core/file/messages.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using Common::Error;

constexpr uint16_t kVersion = 0x205;

// Gives the same bytes on each run, and a shorter result is a prefix of a longer one. Only the top
// four bits of the state are kept, so the bytes range from 0 to 15 and can be packed to a smaller
// size; the uint32_t arithmetic wraps by design.
std::string MakeData(size_t size) {
    std::string data(size, 0);
    uint32_t state = 1;
    for (char& byte : data) byte = (state = state * 1664525 + 1013904223) >> 28;
    return data;
}

// Takes a little at a time, and nothing once `room` is used up.
class File final : public Common::o_file {
public:
    void Write(const void* buffer, size_t size, size_t& count) override {
        // Short counts force the caller to go on with the rest, as at most 300,000 bytes are taken
        // per call. The subtraction needs bytes.size() to stay within room, or it would wrap
        // around.
        count = HasError() ? 0 : std::min({size, size_t{300'000}, room - bytes.size()});
        bytes.append(static_cast<const char*>(buffer), count);
        // Without an error text, a full file reports just a count of 0, so the caller has to
        // recognize the full disk by itself.
        if (count == 0 && error_without_room) SetError(Error(*error_without_room));
    }
    void Flush() override { log += "flush " + std::to_string(bytes.size()) + '\n'; }
    void IOCTL(Common::IoctlRequest& request) override {
        if (!knows_requests) return SetNotSupported();
        // The cast comes before the tag is compared, but the pointer is used only when the tag
        // matches.
        if (auto* begin = static_cast<VizOdiziv::WpadIoctlRequest*>(&request);
            request.tag == VizOdiziv::WpadIoctlRequest().tag) {
            log += "begin " + std::to_string(begin->offset) + '\n';
            begin->padding_size = 5;
            // The file puts five bytes of its own in front of what follows and reports them in
            // padding_size, so the next unit starts 5 bytes after the logged offset.
            bytes.append(5, 'P');
        } else if (request.tag == VizOdiziv::HdchIoctlRequest(0).tag) {
            log += "kind " +
                   std::to_string(static_cast<VizOdiziv::HdchIoctlRequest&>(request).parameter) +
                   '\n';
        }
    }

    std::string bytes, log;
    size_t room = ~size_t{0};
    const Common::ErrorText* error_without_room = nullptr;
    bool knows_requests = false;
};

// The expectation only records a failure and goes on; at() throws if the position itself lies
// outside.
uint32_t GetWord(const std::string& bytes, size_t position) {
    uint32_t word = 0;
    EXPECT_LE(position + 4, bytes.size());
    std::memcpy(&word, &bytes.at(position), sizeof word);
    return word;
}

struct Unit {
    uint8_t type;
    std::string data;
    CommonUnitInfo info;

    // What the words in it frame.
    std::vector<std::string> GetPortions() const {
        // Each portion is a 4-byte word, with the type in its low byte, followed by as many bytes
        // as the word tells. The portions must fill the data exactly, so a wrong size shows up as
        // a bad type or as a position past the end.
        std::vector<std::string> portions;
        for (size_t position = 0; position < data.size();) {
            const uint32_t word = GetWord(data, position);
            EXPECT_EQ(word & 0xFF, IsMetadataBlock(type) ? type : 0xB0u);
            portions.push_back(data.substr(position + 4, GetPackedSize(word)));
            position += 4 + GetPackedSize(word);
            EXPECT_LE(position, data.size());
        }
        return portions;
    }
};

// Units must follow each other without gaps from the given offset to the end of the file. The
// result is keyed by file offset, so iterating over it gives the units in file order.
std::map<uint64_t, Unit> ReadUnits(const std::string& file, uint64_t offset = 0) {
    std::map<uint64_t, Unit> units;
    // Has to exceed the largest unpacked unit; the tests go up to 0x800000 (8,388,608) bytes plus
    // the length in front.
    std::vector<uint8_t> unpacked(9'000'000);
    while (offset < file.size()) {
        const std::span bytes(reinterpret_cast<const uint8_t*>(&file[offset]),
                              file.size() - offset);
        const auto header = ParseUnitHeader(bytes);
        if (!header || header->GetUnitSize() > bytes.size()) {
            ADD_FAILURE() << "no unit at " << offset;
            break;
        }
        const uint32_t end_word = GetWord(file, offset + header->GetUnitSize() - 4);
        EXPECT_EQ(GetBlockType(end_word), BLOCK_TYPE_END);
        // The size in the end word covers the packed bytes and the end word itself, but not the
        // header.
        EXPECT_EQ(GetPackedSize(end_word), header->GetUnitSize() - header->size);

        std::string data;
        const auto packed = bytes.subspan(header->size, header->GetUnitSize() - header->size - 4);
        if (GetCompressionTypeOfWord(header->word) == COMPRESSION_STORED) {
            data.assign(packed.begin(), packed.end());
        } else {
            uLongf size = unpacked.size();
            EXPECT_EQ(uncompress(unpacked.data(), &size, packed.data(), packed.size()), Z_OK);
            data.assign(unpacked.begin(), unpacked.begin() + size);
        }
        const uint8_t type = GetBlockType(header->word);
        // Unpacked data starts with its own length, and whatever lies beyond that length is cut
        // off. A filler has no such length and is left as it is.
        if (type != BLOCK_TYPE_FILLER) data = data.substr(4, GetWord(data, 0));
        // Taken before the move, which may leave data empty by the time the info is built.
        const uint32_t size = data.size();
        units[offset] = {type, std::move(data), {offset, header->word, size}};
        offset += header->GetUnitSize();
    }
    return units;
}

std::string GetTypes(const std::map<uint64_t, Unit>& units) {
    std::string types;
    for (const auto& [offset, unit] : units) types += "0123456789ABCDEF"[unit.type >> 4];
    return types;
}

std::string ReadAt(const std::map<uint64_t, Unit>& units, Mark& mark, size_t size) {
    return units.at(mark.GetUnitOffset()).data.substr(mark.GetOffsetInUnit(), size);
}

// The three piece sizes give many small writes, writes that cross unit ends at odd places, and one
// write that spans all four units. The layout must be the same each time.
TEST(OutputStream, LiesInFullUnitsWhereMarksFindItsBytes) {
    const std::string data = MakeData(7'000'000);
    for (const uint32_t level : {0, 3}) {
        for (const size_t piece : {size_t{65536}, size_t{999'983}, data.size()}) {
            File file;
            OutputStreamManager manager(file, 0, level, kVersion, 16);
            const auto stream = manager.CreateStream(TYPE_DATA_NON_RESIDENT, true);
            const auto sub_stream = stream->CreateSubStream();
            std::map<size_t, std::shared_ptr<Mark>> marks;
            for (size_t i = 0; i < data.size(); i += piece) {
                marks[i] = sub_stream->GetMark();
                const size_t size = std::min(piece, data.size() - i);
                ASSERT_EQ(sub_stream->Write(&data[i], size), size);
            }
            // The mark at the current end can't be resolved yet, because its unit is still open.
            EXPECT_FALSE(sub_stream->GetMark()->Resolve());
            sub_stream->Close();
            ASSERT_TRUE(stream->Close());
            ASSERT_FALSE(manager.Flush(false));

            const auto units = ReadUnits(file.bytes);
            EXPECT_EQ(GetTypes(units), "ABBC");
            std::string all;
            uint64_t size = 0;
            auto infos = manager.TakeUnitInfo();
            for (const auto& [offset, unit] : units) {
                ASSERT_TRUE(infos.IsValid());
                EXPECT_EQ(infos.GetCurrent(), unit.info);
                infos.Next();
                // A full unit holds 2,080,561 bytes, of which 4 are the framing word. Three of
                // them take 6,241,671 bytes of the data, and the remaining 758,329 go to the last
                // unit.
                EXPECT_TRUE(unit.type == BLOCK_TYPE_LAST || unit.data.size() == 2'080'561);
                // One portion per unit means that consecutive writes are joined under a single
                // word, however small the pieces were.
                ASSERT_EQ(unit.GetPortions().size(), 1u);
                all += unit.GetPortions()[0];
                size += unit.data.size();
            }
            EXPECT_TRUE(all == data);
            EXPECT_FALSE(infos.IsValid());
            EXPECT_EQ(manager.GetDataSize(TYPE_DATA_NON_RESIDENT), size);
            for (const auto& [position, mark] : marks) {
                ASSERT_TRUE(mark->Resolve());
                // Each mark was taken before its piece was written, so it must point to the first
                // byte of that piece even when this byte opens a new unit.
                EXPECT_EQ(ReadAt(units, *mark, 1), data.substr(position, 1));
                EXPECT_EQ(mark->GetUnitSize(),
                          GetPackedSize(units.at(mark->GetUnitOffset()).info.word) + 4);
            }
        }
    }
}

// Places a new sub-stream at chosen distances from the end of a unit. The 16-byte record must be
// found whole behind its mark, so it can't start in a unit that has less than 4 + 16 = 20 bytes
// left.
TEST(OutputSubStream, MayBeginAnywhereInAUnitAndTakesItsLastBytesBack) {
    const std::string record = "0123456789abcdef", data = MakeData(kFullUnitSize);
    for (const uint32_t left : {0, 1, 4, 5, 19, 20, 22, 24, 25}) {
        File file;
        OutputStreamManager manager(file, 0, 0, kVersion, 16);
        const auto stream = manager.CreateStream(TYPE_DATA_NON_RESIDENT, false);
        // The sub-stream's own word takes 4 bytes, so exactly `left` bytes stay free. The
        // temporary is destroyed at the end of the statement, before the next sub-stream is
        // created.
        stream->CreateSubStream()->Write(data.data(), kFullUnitSize - 4 - left);

        const auto sub_stream = stream->CreateSubStream();
        // Nothing has been written to this sub-stream, so nothing can be removed, although the
        // unit holds bytes of the previous one.
        EXPECT_EQ(sub_stream->RemoveLast(100), 0u);
        const auto mark = sub_stream->GetMark();
        sub_stream->Write(record.data(), record.size());
        const auto next = sub_stream->GetMark();
        sub_stream->Write("lost", 4);
        // Only bytes in the unit still being filled can be taken back. With 22 left, the word and
        // record use 20, two bytes of "lost" complete the unit and two go to the next, so 2 are
        // removed. With 24 left, all four complete the unit and none can be removed. With 20 or 25
        // left, all four lie in the open unit.
        EXPECT_EQ(sub_stream->RemoveLast(4), left < 20 || left > 24 ? 4 : 24 - left) << left;
        sub_stream->Write("next", 4);
        sub_stream->Close();
        // Even an empty write is refused once the sub-stream is closed.
        EXPECT_EQ(ThrownError([&] { sub_stream->Write("", 0); }).GetCode(),
                  Messages::InvalidApiUsage.code);
        ASSERT_TRUE(stream->Close());
        ASSERT_FALSE(manager.Flush(false));
        const auto units = ReadUnits(file.bytes);
        EXPECT_EQ(ReadAt(units, *mark, 16), record) << left;
        // Called for the checks inside it: the framing must still add up after bytes have been
        // removed.
        for (const auto& [offset, unit] : units) unit.GetPortions();
    }
}

TEST(OutputStreamManager, GathersSmallStreams) {
    File file;
    OutputStreamManager manager(file, 0, 1, kVersion, 128);
    const std::string data = MakeData(100'000);
    const auto write = [&](size_t start, bool gather_small) {
        const auto stream = manager.CreateStream(TYPE_DATA_NON_RESIDENT, gather_small);
        const auto sub_stream = stream->CreateSubStream();
        const auto mark = sub_stream->GetMark();
        sub_stream->Write(&data[start], data.size() - start);
        sub_stream->Close();
        EXPECT_TRUE(stream->Close());
        return mark;
    };
    // A gathered stream without data leaves no unit behind.
    EXPECT_TRUE(manager.CreateStream(TYPE_DATA_NON_RESIDENT, true)->Close());
    EXPECT_FALSE(manager.Flush(false));
    EXPECT_EQ(file.bytes, "");

    std::map<size_t, std::shared_ptr<Mark>> marks;
    for (size_t start = 0; start < 20; ++start) marks[start] = write(start, true);
    marks[99'990] = write(99'990, false);
    // The last small stream still waits in a unit that hasn't been written, so its mark has no
    // offset yet.
    EXPECT_EQ(ThrownError([&] { marks[19]->GetUnitOffset(); }).GetCode(),
              Messages::LibraryInternalError.code);
    EXPECT_FALSE(manager.Flush(false));
    EXPECT_EQ(manager.GetUnitCount(), 3u);

    const auto units = ReadUnits(file.bytes);
    // The first unit gathers 19 streams. The stream that isn't gathered gets its own unit and
    // overtakes the twentieth, which is written only by Flush.
    EXPECT_EQ(GetTypes(units), "696");
    for (const auto& [start, mark] : marks)
        EXPECT_EQ(ReadAt(units, *mark, 10), data.substr(start, 10));
    EXPECT_EQ(units.begin()->second.GetPortions().size(), 19u);

    // Each of the 20 streams counts 100,000 bytes less its start, plus a 4-byte word; the starts 0
    // to 19 add up to 190. The separate stream adds 10 + 4.
    EXPECT_EQ(manager.GetDataSize(TYPE_DATA_NON_RESIDENT), 20u * 100'004 - 190 + 14);
}

TEST(OutputStreamManager, KeepsTheUnitsOfAStreamTogether) {
    File file;
    OutputStreamManager manager(file, 0, 0, kVersion, 128);
    const auto stream = manager.CreateStream(TYPE_DATA_NON_RESIDENT, false);
    const auto sub_stream = stream->CreateSubStream();
    // With the framing word this is 4 bytes more than a unit holds, so the stream needs a second
    // unit and stays open between the two.
    sub_stream->Write(MakeData(kFullUnitSize).data(), kFullUnitSize);
    // A unit written now would land between the first and last unit of the open stream, so the
    // manager refuses it until the stream is closed.
    EXPECT_EQ(ThrownError([&] {
                  manager.CreateRandomStream(BLOCK_TYPE_METADATA, false)->Flush();
              }).GetCode(),
              Messages::LibraryInternalError.code);
    sub_stream->Close();
    EXPECT_TRUE(stream->Close());
    manager.CreateRandomStream(BLOCK_TYPE_METADATA, false)->Flush();
    EXPECT_FALSE(manager.Flush(false));
    EXPECT_EQ(GetTypes(ReadUnits(file.bytes)), "AC8");
}

TEST(RandomOutputStream, IsOneUnitWithAWordInFront) {
    File file;
    OutputStreamManager manager(file, 0, 1, kVersion, 128);
    EXPECT_EQ(ThrownError([&] { manager.CreateRandomStream(BLOCK_TYPE_SINGLE, false); }).GetCode(),
              Messages::LibraryInternalError.code);
    const auto stream = manager.CreateRandomStream(BLOCK_TYPE_METADATA, true);
    // Positions count the word in front, so the first free byte is at 4.
    EXPECT_EQ(stream->GetPosition(), 4u);
    EXPECT_EQ(stream->Reserve(4), 4u);
    stream->Write("abcdef", 6);
    stream->WriteTo(4, "1234", 4);
    // The stream ends at 4 + 4 + 6 = 14, and four bytes from 11 would reach 15: WriteTo may
    // replace bytes but not extend the stream.
    EXPECT_EQ(ThrownError([&] { stream->WriteTo(11, "1234", 4); }).GetCode(),
              Messages::LibraryInternalError.code);
    const FlushOffsetHolder first = stream->Flush();
    // After Flush the stream can't be used any more.
    EXPECT_EQ(ThrownError([&] { stream->GetPosition(); }).GetCode(),
              Messages::LibraryInternalError.code);
    EXPECT_EQ(manager.CreateRandomStream(BLOCK_TYPE_REVERT, false)->Flush().GetOffset(), 128u);
    EXPECT_EQ(first.GetOffset(), 0u);
    EXPECT_TRUE(first.IsStreamHealthy());

    const auto large = manager.CreateRandomStream(BLOCK_TYPE_METADATA, false);
    // The limit of 0x800000 includes the 4-byte word. This stream gets one byte too many, while
    // `largest` below fits exactly.
    large->Reserve(0x800000 - 4);
    large->Write("", 1);
    const Error error = ThrownError([&] { large->Flush(); });
    EXPECT_EQ(error.GetCode(), Messages::BlockTooBig.code);
    EXPECT_EQ(error.GetNumberParameter("size"), 0x800001u);
    const auto largest = manager.CreateRandomStream(BLOCK_TYPE_METADATA, true);
    largest->Reserve(0x800000 - 4);
    largest->Flush();

    EXPECT_FALSE(manager.Flush(false));
    const auto units = ReadUnits(file.bytes);
    // The refused stream leaves no trace: the units are the first record, the revert unit and the
    // largest record.
    EXPECT_EQ(GetTypes(units), "818");
    EXPECT_EQ(units.at(0).GetPortions(), std::vector<std::string>{"1234abcdef"});
    // This stream was created with true, so its framing word can be read directly from the file,
    // without unpacking.
    EXPECT_EQ(GetWord(file.bytes, 16) & 0xFF, BLOCK_TYPE_METADATA | 0u);  // stored
}

TEST(StreamWriter, AlignsUnitsAndTellsTheFileWhatBegins) {
    // Writes one empty stream of data type 0 and two of type 1, then a revert unit. The file
    // already has `offset` bytes, as if an existing archive were being continued.
    const auto write = [](File& file, uint64_t offset) {
        file.bytes.resize(offset);
        OutputStreamManager manager(file, offset, 1, kVersion, 128);
        for (const uint32_t data_type : {0, 1, 1}) {
            const auto stream = manager.CreateStream(data_type, false);
            stream->CreateSubStream();
            EXPECT_TRUE(stream->Close());
        }
        EXPECT_FALSE(manager.Flush(true));
        // With nothing new to write, a second Flush still reaches the file, as the repeated log
        // line shows.
        EXPECT_FALSE(manager.Flush(true));
        manager.CreateRandomStream(BLOCK_TYPE_REVERT, false)->Flush();
    };
    File plain;
    write(plain, 1000);
    // The filler comes first and takes 24 bytes, since 1000 + 24 = 1024 = 8 * 128. Three units of
    // 128 bytes then end at 1408, the size at both flushes. The unsupported requests must not
    // count as errors.
    EXPECT_EQ(GetTypes(ReadUnits(plain.bytes, 1000)), "49991");
    EXPECT_EQ(plain.bytes.substr(1000, 24),
              std::string("\x48\x14\0\0\x78\1\3\0\0\0\0\1\0\0\0\0\0\0\0\0\x78\x14\0\0", 24));
    EXPECT_EQ(plain.log, "flush 1408\nflush 1408\n");

    File knowing;
    knowing.knows_requests = true;
    write(knowing, 0);
    // A change of data type makes a new beginning: the first stream ends at 256, the other two
    // share the second beginning and end at 640, and the revert unit goes back to kind 0. No kind
    // is sent for the first stream.
    EXPECT_EQ(knowing.log, "begin 0\nkind 2\nbegin 256\nflush 640\nflush 640\nkind 0\nbegin 640\n");
    // Reading starts behind the file's five bytes. A filler reaches from 5 to 128 and the stream's
    // unit from there to 256; the later beginnings at 256 and 640 are read in the same way.
    EXPECT_EQ(GetTypes(ReadUnits(knowing.bytes.substr(0, 256), 5)), "49");
    EXPECT_EQ(GetTypes(ReadUnits(knowing.bytes.substr(0, 640), 261)), "499");
    EXPECT_EQ(GetTypes(ReadUnits(knowing.bytes, 645)), "41");
}

// A unit that can't be packed or written must not leave anybody waiting.
TEST(StreamWriter, RefusesEverythingAfterAFailure) {
    const std::string data = MakeData(1'000'000);
    // Two cases fail after some units have been written, the others before the first. Level 12 is
    // beyond zlib's highest, 9, and a padding of 32 MiB makes the unit too big.
    struct {
        const char* what;
        size_t room;
        const Common::ErrorText* error;
        uint32_t level, padding, expected;
    } cases[] = {
        {"full disk", 5'000'000, nullptr, 0, 128, Messages::DiskFull.code},
        {"error", 5'000'000, &Messages::CannotWriteFile, 0, 128, Messages::CannotWriteFile.code},
        {"error at once", 0, &Messages::CannotWriteFile, 2, 128, Messages::CannotWriteFile.code},
        {"level", ~size_t{0}, nullptr, 12, 128, Messages::LibraryInternalError.code},
        {"padding", ~size_t{0}, nullptr, 0, 0x2000000, Messages::BlockTooBig.code},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        File file;
        file.room = c.room;
        file.error_without_room = c.error;
        OutputStreamManager manager(file, 0, c.level, kVersion, c.padding);
        const auto stream = manager.CreateStream(TYPE_DATA_NON_RESIDENT, true);
        const auto sub_stream = stream->CreateSubStream();
        const auto mark = sub_stream->GetMark();
        // A failure shows as a short count from some later Write. The limit on the count turns a
        // writer that never notices it into a failed test instead of an endless loop.
        int count = 0;
        while (sub_stream->Write(data.data(), data.size()) == data.size()) ASSERT_LT(++count, 100);
        // Removing and closing must still return after the failure, without throwing.
        sub_stream->RemoveLast(data.size());
        sub_stream->Close();
        EXPECT_FALSE(stream->Close());
        // Asked again, Close keeps reporting the failure.
        EXPECT_FALSE(stream->Close());
        EXPECT_EQ(manager.Flush(true).GetCode(), c.expected);
        EXPECT_EQ(manager.GetError().GetCode(), c.expected);
        // After a failure, Flush(true) returns the error and doesn't flush the file.
        EXPECT_EQ(file.log, "");
        // Room for 5,000,000 bytes takes the first stored unit, so the mark at its start resolves.
        // In the other cases no unit gets written, and Resolve has to return false rather than
        // wait.
        EXPECT_EQ(mark->Resolve(), c.room == 5'000'000);
    }

    File file;
    OutputStreamManager manager(file, 0, 1, kVersion, 128);
    file.SetError(Error(Messages::CannotWriteFile));
    // The first Flush hands back a holder although the write fails, and the failure is seen only
    // through that holder. Once it is known, the next Flush throws, with the file's error as the
    // reason.
    const FlushOffsetHolder unit = manager.CreateRandomStream(BLOCK_TYPE_REVERT, false)->Flush();
    EXPECT_EQ(unit.GetOffset(), 0u);
    EXPECT_FALSE(unit.IsStreamHealthy());
    const Error error =
        ThrownError([&] { manager.CreateRandomStream(BLOCK_TYPE_REVERT, false)->Flush(); });
    EXPECT_EQ(error.GetCode(), Messages::ArchiveWriteError.code);
    EXPECT_EQ(error.GetReason().GetCode(), Messages::CannotWriteFile.code);
}

// Each thread has its own files and managers and shares only `data`, which is never changed. The
// seed varies how many pieces a stream gets: for seed 2 and i = 5 it is 10 % 7 = 3, and for i = 0
// there are none.
TEST(StreamWriter, WritesManyFilesAtOnce) {
    const std::string data = MakeData(500'000);
    const auto write = [&](uint32_t seed) {
        File data_file, metadata_file;
        OutputStreamManager output(data_file, 0, 1, kVersion, 16);
        OutputStreamManager metadata(metadata_file, 0, 1, kVersion, 128);
        std::vector<std::pair<size_t, std::shared_ptr<Mark>>> marks;
        for (uint32_t i = 0; i < 10; ++i) {
            const auto stream = output.CreateStream(i % 2, i % 3 != 0);
            const auto sub_stream = stream->CreateSubStream();
            for (uint32_t j = 0; j < (i * seed) % 7; ++j) {
                marks.push_back({i * 100 + j, sub_stream->GetMark()});
                sub_stream->Write(&data[i * 100 + j], data.size() - i * 100 - j);
            }
            sub_stream->Close();
            EXPECT_TRUE(stream->Close());
            const auto record = metadata.CreateRandomStream(BLOCK_TYPE_METADATA, false);
            record->WriteValue(i);
            // Each small record fills one unit of 128 bytes, so the offsets follow directly from
            // i. Asking for the offset here alternates metadata writes with those to the data
            // file.
            EXPECT_EQ(record->Flush().GetOffset(), i * 128);
        }
        EXPECT_FALSE(output.Flush(true));
        const auto units = ReadUnits(data_file.bytes);
        for (const auto& [position, mark] : marks)
            EXPECT_EQ(ReadAt(units, *mark, 1), data.substr(position, 1));
    };
    std::vector<std::thread> threads;
    for (uint32_t seed = 1; seed <= 4; ++seed) threads.emplace_back(write, seed);
    for (std::thread& thread : threads) thread.join();
}

TEST(UnitInfoRecords, AreEachOnTheDiskBeforeTheNext) {
    std::vector<CommonUnitInfo> infos;
    // Each info takes 16 bytes, and there is one more than a record holds: 131,071 go to the first
    // record and 1 to the second.
    for (uint32_t i = 0; i < 131'072; ++i) infos.push_back({i * uint64_t{16}, i, ~i});
    File file;
    OutputStreamManager metadata(file, 0, 1, kVersion, 128);
    UnitInfoIterator iterator(infos);
    WriteUnitInfoRecords(metadata, 112, iterator);

    const auto units = ReadUnits(file.bytes);
    ASSERT_EQ(GetTypes(units), "88");
    // The first flush sees the file end exactly where the second record begins, which proves the
    // order: write, flush, and only then the next record.
    EXPECT_EQ(file.log, "flush " + std::to_string(units.rbegin()->first) + "\nflush " +
                            std::to_string(file.bytes.size()) + '\n');
    size_t index = 0;
    for (const size_t count : {131'071, 1}) {
        const Unit& unit = index == 0 ? units.begin()->second : units.rbegin()->second;
        const std::string record = unit.GetPortions()[0];
        // The 26 bytes in front are the type (2), a size (4), the first and last unit offset (8
        // each) and the size of the array (4). The size at position 2 counts what follows it,
        // hence 20 + count * 16.
        ASSERT_EQ(record.size(), 26 + count * 16);
        EXPECT_EQ(record.substr(0, 2), std::string("p\0", 2));
        EXPECT_EQ(GetWord(record, 2), 20 + count * 16);
        // Only the low half of each 8-byte offset is compared, which is enough as the largest is
        // 131,071 * 16 = 2,097,136.
        EXPECT_EQ(GetWord(record, 6), infos[index].unit_offset);
        EXPECT_EQ(GetWord(record, 14), infos[index + count - 1].unit_offset);
        EXPECT_EQ(GetWord(record, 22), count * 16);
        EXPECT_EQ(std::memcmp(&record[26], &infos[index], count * 16), 0);
        index += count;
    }
}

}  // namespace
}  // namespace ArchiveApi
