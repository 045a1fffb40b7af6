// Flat records against msgpack-cxx: writing and reading a record of 50 mixed fields.

#include <array>
#include <msgpack.hpp>

#include "serialization/flat_record.h"
#include "side_by_side.h"

namespace {

constexpr int kRecords = 100'000;

// Each kind of field ten times, in turn.
struct Fields {
    std::array<uint32_t, 10> numbers;
    std::array<uint64_t, 10> sizes;
    std::array<bool, 10> flags;
    std::array<std::string, 10> texts;
    std::array<std::vector<uint8_t>, 10> blobs;

    // The one list of fields for both formats. The numbers run without gaps: 1 to 5 for i = 0, up
    // to 46 to 50 for i = 9. `auto&` also takes a const record, so writing and reading follow the
    // same order.
    static void VisitFields(auto& record, auto&& field) {
        for (uint8_t i = 0; i < 10; ++i) {
            field(5 * i + 1, record.numbers[i]);
            field(5 * i + 2, record.sizes[i]);
            field(5 * i + 3, record.flags[i]);
            field(5 * i + 4, record.texts[i]);
            field(5 * i + 5, record.blobs[i]);
        }
    }
};

Fields MakeFields() {
    Fields fields;
    for (uint32_t i = 0; i < 10; ++i) {
        // The shift is by 3 * i, so the numbers go from 1 to 2^27, and the sizes below from 1 to
        // 2^54. Formats that store small numbers in fewer bytes thus meet short and long ones.
        fields.numbers[i] = 1u << 3 * i;
        fields.sizes[i] = uint64_t{1} << 6 * i;
        fields.flags[i] = i % 3;
        fields.texts[i] = "backup of the mailbox " + std::to_string(i);
        fields.blobs[i].assign(16, i);
    }
    return fields;
}

std::vector<uint8_t> Write(const Fields& fields) {
    Serialization::FlatSerializer writer(3, Serialization::Utf8Strings);
    WriteFields(writer, fields);
    return writer.TakeResult();
}

void Read(const std::vector<uint8_t>& record, Fields& fields) {
    Serialization::FlatDeserializer reader(record, Serialization::Utf8Strings);
    ReadFields(reader, fields);
}

msgpack::sbuffer WriteTheirs(const Fields& fields) {
    msgpack::sbuffer buffer;
    msgpack::packer writer(buffer);
    // Has to equal the number of fields that VisitFields passes, 10 times 5, as msgpack writes the
    // count ahead of the elements.
    writer.pack_array(50);
    Fields::VisitFields(fields, [&](int, const auto& field) { writer.pack(field); });
    return buffer;
}

void ReadTheirs(const msgpack::sbuffer& record, Fields& fields) {
    const msgpack::object_handle reader = msgpack::unpack(record.data(), record.size());
    // Elements are taken by position and the field numbers ignored, so the order must be that of
    // WriteTheirs. `reader` owns the unpacked objects and has to live until the last convert.
    const msgpack::object* next = reader.get().via.array.ptr;
    Fields::VisitFields(fields, [&](int, auto& field) { next++->convert(field); });
}

template <class Function>
auto Repeat(Function function) {
    // Captures by value, because the returned function outlives this call.
    return [=] {
        return Bench::Time([&] {
            for (int i = 0; i < kRecords; ++i) function();
        });
    };
}

}  // namespace

int main() {
    const Fields fields = MakeFields();
    const auto record = Write(fields);
    const auto their_record = WriteTheirs(fields);

    Bench::PrintHead("100,000 records of 50 fields", "msgpack");
    Bench::Compare("writing", Repeat([&] { Bench::Use(Write(fields).data()); }),
                   Repeat([&] { Bench::Use(WriteTheirs(fields).data()); }));
    Bench::Compare("reading", Repeat([&] {
                       // A new object for each round, so that strings and blobs cannot reuse the
                       // memory of the round before.
                       Fields read;
                       Read(record, read);
                       Bench::Use(read.numbers[0]);
                   }),
                   Repeat([&] {
                       Fields read;
                       ReadTheirs(their_record, read);
                       Bench::Use(read.numbers[0]);
                   }));
}
