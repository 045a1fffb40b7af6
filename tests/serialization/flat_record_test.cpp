#include "serialization/flat_record.h"

#include <gtest/gtest.h>

#include <list>
#include <random>
#include <set>

#include "core/file/memory_file.h"
#include "core/file/messages.h"
#include "support/hex.h"
#include "support/thrown_error.h"

using namespace Serialization;

namespace {

using Bytes = std::vector<uint8_t>;

enum class Colour : uint32_t { Red, Green };

struct Part {
    Common::String Name;
    uint8_t Kind = 0;
    bool Marked = false;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Name);
        field(2, record.Kind);
        field(3, record.Marked);
    }
    bool operator==(const Part&) const = default;
};

// Every kind of field; the last one came with the content version 5.
struct Whole {
    uint32_t Number = 0;
    uint64_t Size = 0;
    int64_t Time = 0;
    std::string Text;
    Bytes Blob;
    Common::Guid Id;
    Common::Error Failure;
    Colour Paint = Colour::Red;
    Part First;
    std::vector<Part> Parts;
    std::list<uint64_t> Sizes;
    std::set<std::string> Names;
    std::map<Common::String, Common::String> Properties;
    std::optional<uint32_t> Limit;
    std::shared_ptr<Whole> Inner;
    uint32_t Rank = 7;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Number);
        field(2, record.Size);
        field(3, record.Time);
        field(4, record.Text);
        field(5, record.Blob);
        field(6, record.Id);
        field(7, record.Paint);
        field(8, record.First);
        field(9, record.Parts);
        field(10, record.Sizes);
        field(11, record.Names);
        field(12, record.Properties);
        field(13, record.Limit);
        field(14, record.Inner);
        field(15, record.Failure);
        field(16, record.Rank, Since{5});
    }
};

Whole MakeWhole() {
    Whole whole;
    whole.Number = 0xFFFFFFFF;
    whole.Size = 1ull << 40;
    whole.Time = -5;
    whole.Text = std::string(300, 'x');
    whole.Blob = {0, 1, 2};
    whole.Id = Common::ParseGuidOrNull("12345678-9ABC-DEF0-0102-030405060708");
    whole.Failure = Common::Error(Messages::FileOperationFailed)
                        .AddReason(Common::Error(Messages::EndOfFile).With("Path", u"/a"));
    whole.Paint = Colour::Green;
    whole.First = {u"caf\u00E9 \U0001F600", 3, true};
    whole.Parts = {{u"a", 1, false}, {}};
    whole.Sizes = {9, 8};
    whole.Names = {"n", "m"};
    whole.Properties = {{u"k", u"v"}, {u"l", u""}};
    whole.Limit = 12;
    whole.Inner = std::make_shared<Whole>();
    whole.Inner->Number = 4;
    whole.Rank = 9;
    return whole;
}

template <class Record>
Bytes Store(const Record& record, uint8_t format, uint8_t content, uint32_t flags) {
    FlatSerializer writer(format, content, flags);
    WriteFields(writer, record);
    return writer.TakeResult();
}

}  // namespace

TEST(FlatSerializer, WritesEachFormat) {
    struct {
        uint8_t format, content;
        uint32_t flags;
        const char* expected;
    } cases[] = {
        {3, 2, Utf8Strings, "A5 76 FE A8 03 02 01 82 07 00 00 00 02 AA 03 61 62 63 03 C3 2C 01"},
        {2, 2, 0,
         "A5 76 FE A8 02 02 01 00 00 00 02 00 07 00 00 00 02 00 00 00 0A 00 03 00 00 00 61 62 63 "
         "03 00 00 00 03 00 2C 01 00 00 00 00 00 00"},
        {1, 1, Headerless,  // which only format 3 has
         "A5 76 FE A8 01 01 00 00 00 02 00 07 00 00 00 02 00 00 00 0A 00 03 00 00 00 61 62 63 "
         "03 00 00 00 03 00 2C 01 00 00 00 00 00 00"},
        {3, 1, Headerless | Utf8Strings, "82 07 00 00 00 AA 03 61 62 63 C3 2C 01"},
    };
    for (const auto& c : cases) {
        FlatSerializer writer(c.format, c.content, c.flags);
        writer.WriteUInt32(1, 7);
        writer.Write(2, "abc");
        writer.WriteSize(3, 300);
        EXPECT_EQ(Hex(writer.TakeResult()), c.expected);
    }
}

TEST(FlatSerializer, KeepsSizesAndBuffersShort) {
    struct {
        uint64_t size;
        uint8_t marker;
    } cases[] = {{255, 0xA3},   {256, 0xC3},        {65535, 0xC3},
                 {65536, 0xE3}, {0xFFFFFFFF, 0xE3}, {0x100000000, 0x83}};
    for (const auto& c : cases) {
        FlatSerializer writer(3, Headerless);
        writer.WriteSize(1, c.size);
        const Bytes record = writer.TakeResult();
        EXPECT_EQ(record[0], c.marker) << c.size;
        EXPECT_EQ(FlatDeserializer(record, Headerless).ReadSize(1), c.size);
    }
    for (const auto& [size, length_size] : {std::pair{0, 1}, {255, 1}, {256, 2}, {65536, 4}}) {
        FlatSerializer writer(3, Headerless);
        writer.Write(1, std::string(size, 'x'));
        const Bytes record = writer.TakeResult();
        EXPECT_EQ(record.size(), size_t(1 + length_size + size));
        EXPECT_EQ(FlatDeserializer(record, Headerless).ReadStringField(1).size(), size_t(size));
    }
}

TEST(FlatSerializer, RefusesWhatTheFormatCannotHold) {
    EXPECT_EQ(ThrownError([] { FlatSerializer(4, 0); }).GetCode(), 0x15D0836u);
    EXPECT_EQ(ThrownError([] { FlatSerializer(0, 0); }).GetCode(), 0x15D0836u);
    EXPECT_EQ(ThrownError([] { FlatSerializer(1, 2, 0); }).GetCode(), 0x15D001Fu);

    FlatSerializer writer(3, Headerless);
    EXPECT_EQ(ThrownError([&] { writer.TakeResult(); }).GetCode(), 0x15D0839u);
    EXPECT_EQ(ThrownError([&] { writer.WriteBlobField(1, nullptr, 1ull << 32); }).GetCode(),
              0x15D0034u);
    for (const uint32_t flags : {0, 1}) {
        FlatSerializer other(3, flags);
        EXPECT_EQ(ThrownError([&] { other.WriteBuffer(1, FlatType(32), nullptr, 0); }).GetCode(),
                  0x15D083Bu);
    }
}

TEST(FlatRecord, ComesBackFromEachFormat) {
    const Whole whole = MakeWhole();
    for (const uint8_t format : {1, 2, 3}) {
        for (const uint32_t flags :
             {uint32_t{0}, uint32_t{Utf8Strings}, Headerless | Utf8Strings}) {
            const Bytes record = Store(whole, format, 1, flags);
            Common::buf_ifile stream(record.data(), record.size());
            FlatDeserializer readers[] = {{record, flags}, {stream, flags}};
            for (FlatDeserializer& reader : readers) {
                Whole read;
                ReadFields(reader, read);
                EXPECT_EQ(Store(read, format, 1, flags), record) << int(format) << " " << flags;
                EXPECT_EQ(read.First, whole.First);
            }
            EXPECT_EQ(stream.SeekRel(0), record.size());
        }
    }
}

TEST(FlatRecord, KeepsTheDefaultOfWhatAnOlderRecordLacks) {
    for (const uint8_t version : {4, 5}) {
        const Bytes record = Store(MakeWhole(), 3, version, 0);
        FlatDeserializer reader(record, 0);
        Whole read;
        ReadFields(reader, read);
        EXPECT_EQ(read.Rank, version < 5 ? 7u : 9u);
    }
}

TEST(FlatDeserializer, FindsAHeaderThatMayBeMissing) {
    for (const uint32_t written_flags : {0, 1}) {
        FlatSerializer writer(3, written_flags);
        writer.WriteTag(4);
        writer.WriteUInt32(1, 7);
        writer.WriteUInt8(2, 8);
        const Bytes record = writer.TakeResult();
        FlatDeserializer reader(record, Headerless);
        reader.ReadAndVerifyTag(4);
        EXPECT_EQ(reader.ReadUInt32(1), 7u);
        EXPECT_EQ(reader.GetContentVersion(), written_flags ? 0 : 1);
        EXPECT_EQ(reader.ReadUInt8(2), 8u);

        // The signature looks like the marker of a text, which may be shorter than a header.
        for (const char16_t* text : {u"", u"a", u"longer than a header"}) {
            writer.Reset();
            writer.Write(1, text);
            const Bytes with_text = writer.TakeResult();
            Common::buf_ifile stream(with_text.data(), with_text.size());
            EXPECT_EQ(FlatDeserializer(stream, Headerless).ReadWideStringField(1), text);
        }
    }
    // The tags that were asked for are checked once it is there, and what follows the first value
    // is no header any more.
    FlatSerializer writer(3, 0);
    writer.WriteTag(5);
    writer.WriteUInt32(1, 7);
    const Bytes record = writer.TakeResult();
    FlatDeserializer reader(record, Headerless);
    reader.ReadAndVerifyTag(4);
    EXPECT_EQ(ThrownError([&] { reader.ReadUInt32(1); }).GetCode(), 0x15D0837u);

    const Bytes number_and_header{0x81, 7, 0xA5, 0x76, 0xFE, 0xA8, 3, 1, 2, 0x81, 9};
    FlatDeserializer late(number_and_header, Headerless);
    EXPECT_EQ(late.ReadUInt8(1), 7);
    EXPECT_EQ(ThrownError([&] { late.ReadUInt8(2); }).GetCode(), 0x15D0838u);
}

TEST(FlatDeserializer, SaysWhatIsWrong) {
    struct {
        Bytes fields;  // of a record in format 3
        void (*read)(FlatDeserializer& reader);
        uint32_t code;
        const char16_t* message;
    } cases[] = {
        {{2, 0x81, 0},
         [](auto& r) { r.ReadUInt8(1); },
         0x15D0837,
         u"Cannot parse data due to incorrect tag '2' instead of '1'."},
        {{0, 0x81, 5},
         [](auto& r) { r.ReadAndVerifyTag(4); },
         0x15D0837,
         u"Cannot parse data due to incorrect tag '5' instead of '4'."},
        {{1, 0xA3, 9},
         [](auto& r) { r.ReadUInt64(1); },
         0x15D0838,
         u"Cannot parse data due to incorrect type marker '35' instead of '3'."},
        {{1, 0xA5, 0},
         [](auto& r) { r.ReadStringField(1); },
         0x15D0838,
         u"Cannot parse data due to incorrect type marker '5' instead of '10'."},
        {{1, 0xA8, 0},
         [](auto& r) { r.ReadError(1); },
         0x15D0838,
         u"Cannot parse data due to incorrect type marker '8' instead of '6'."},
        {{1, 0xA5, 3, 1, 2, 3},
         [](auto& r) { r.ReadWideStringField(1); },
         0x15D083A,
         u"Failed to deserialize because of size inconsistency of the string buffer."},
        {{1, 0xE7, 3},
         [](auto& r) { r.ReadBlobField(1); },
         0x15D083B,
         u"An unsupported type '96' of the value."},
        {{1, 0x87, 0xFF, 0xFF, 0xFF, 0xFF},
         [](auto& r) { r.ReadBlobField(1); },
         0x15D0012,
         u"Failed to perform the file operation."},
        {{1, 0xA7, 1, 5},
         [](auto& r) { r.ReadGuid(1); },
         0x15D001F,
         u"Internal error: An expression test has failed."},
    };
    for (const auto& c : cases) {
        Bytes record{0xA5, 0x76, 0xFE, 0xA8, 3, 1};
        record.insert(record.end(), c.fields.begin(), c.fields.end());
        Common::buf_ifile stream(record.data(), record.size());
        FlatDeserializer readers[] = {{record, 0}, {stream, 0}};
        for (FlatDeserializer& reader : readers) {
            const Common::Error error = ThrownError([&] { c.read(reader); });
            EXPECT_EQ(error.GetCode(), c.code) << Hex(c.fields);
            EXPECT_EQ(error.GetMessage(), c.message);
        }
    }
    const auto open = [](const Bytes& record) {
        return ThrownError([&] { FlatDeserializer(record, 0); }).GetCode();
    };
    EXPECT_EQ(open({1, 2, 3, 4, 3, 1}), 0x15D0835u);
    EXPECT_EQ(open({0xA5, 0x76, 0xFE, 0xA8, 4, 1}), 0x15D0836u);
    EXPECT_EQ(open({0xA5, 0x76, 0xFE, 0xA8, 0, 1}), 0x15D0836u);
    EXPECT_EQ(open({0xA5, 0x76}), 0x15D0012u);
}

TEST(FlatDeserializer, ReadsBlobsUnderTheirOldMarkerAndStringsOfTheOtherWidth) {
    const Bytes blob{0xA8, 2, 5, 6};
    EXPECT_EQ(FlatDeserializer(blob, Headerless).ReadBlobField(1), (Bytes{5, 6}));
    const Bytes wide{0xA5, 2, 0xE9, 0};
    EXPECT_EQ(FlatDeserializer(wide, Headerless | Utf8Strings).ReadStringField(1), "\u00E9");
    const Bytes bad{0xAA, 1, 0xE9};
    FlatDeserializer reader(bad, Headerless | Utf8Strings);
    EXPECT_EQ(ThrownError([&] { reader.ReadWideStringField(1); }).GetCode(), 0x15D0010u);
}

// Whatever bytes come: an error or a record, and memory in proportion. A record nested in itself
// without end would overrun the stack.
TEST(FlatDeserializer, SurvivesDamage) {
    const auto read = [](const Bytes& record, uint32_t flags) {
        return ThrownError([&] {
            FlatDeserializer reader(record, flags);
            Whole whole;
            ReadFields(reader, whole);
        });
    };
    std::minstd_rand random(7);
    for (const uint32_t flags : {uint32_t{0}, Headerless | Utf8Strings}) {
        const Bytes good = Store(MakeWhole(), 3, 1, flags);
        for (size_t size = 0; size < good.size(); ++size)
            EXPECT_TRUE(read({good.begin(), good.begin() + size}, flags)) << size;
        for (int i = 0; i < 20000; ++i) {
            Bytes bad = good;
            for (int flips = 1 + random() % 3; flips > 0; --flips)
                bad[random() % bad.size()] = random();
            read(bad, flags);
        }
    }

    Whole nested;
    for (int i = 0; i < 2000; ++i) {
        Whole outer;
        outer.Inner = std::make_shared<Whole>(std::move(nested));
        nested = std::move(outer);
    }
    EXPECT_EQ(read(Store(nested, 3, 1, 0), 0).GetCode(), 0x15D001Fu);
}
