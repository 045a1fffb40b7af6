// The object model against jsoncpp: the same record of 50 fields, the same list of 100,000 rows.

#include <json/json.h>
#include <malloc.h>

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "por/access/path_utils.h"
#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/equal_units.h"
#include "por/traits_and_properties.h"
#include "por/unit_factory.h"
#include "side_by_side.h"

namespace {

using Bench::Compare;
using Unit = std::unique_ptr<Por::Construction::Unit>;

// glibc puts off merging small freed blocks until somebody asks for a large one. Asking before each
// measured part keeps either side from paying for what the other has freed.
template <class Function>
Bench::Seconds Time(Function function) {
    // The block is already freed when the clock starts, as the temporary ends with this statement.
    // Its 64 KiB count as large for glibc, yet stay below the default size of 128 KiB from which
    // blocks get a mapping of their own.
    Bench::Use(std::make_unique<std::array<char, 1 << 16>>());
    return Bench::Time(function);
}

Por::Construction::UnitFactory& Factory() {
    // Made on the first call and then shared by all builders, so its construction is not part of
    // each document.
    static const auto factory = Por::Construction::CreateInMemoryUnitFactory();
    return *factory;
}

const std::vector<std::string>& FieldNames() {
    static const auto names = [] {
        std::vector<std::string> made;
        // 37 and 50 have no common factor, so each number from 0 to 49 comes up once, but
        // scattered: 0, 37, 24, 11, 48. Neither side gets its names in sorted order, which would
        // favour a sorted container.
        for (int i = 0; i < 50; ++i) made.push_back("Field" + std::to_string(i * 37 % 50));
        return made;
    }();
    return names;
}

Unit BuildRecord() {
    Unit record = Factory().CreateComposite();
    uint32_t i = 0;
    // The values count in the order of adding, so Field0 holds 0, Field37 holds 1 and Field24
    // holds 2. BuildJsonRecord has to number them alike for the records to stay the same.
    for (const std::string& name : FieldNames())
        Por::Util::AddValueProperty(*record, name.c_str(), i++, Factory());
    return record;
}

Json::Value BuildJsonRecord() {
    Json::Value record(Json::objectValue);
    uint32_t i = 0;
    for (const std::string& name : FieldNames()) record[name] = i++;
    return record;
}

constexpr uint32_t kRows = 100000;

Unit BuildList() {
    Unit list = Factory().CreateArray();
    for (uint32_t i = 0; i < kRows; ++i) {
        Unit row = Factory().CreateComposite();
        Por::Util::AddStringProperty(*row, "Name", u"backup", Factory());
        Por::Util::AddValueProperty(*row, "Size", i, Factory());
        // The list takes over the row, so no row is copied; BuildJsonList moves its rows for the
        // same reason.
        Por::AddArrayElement(*list, std::move(row));
    }
    return list;
}

Json::Value BuildJsonList() {
    Json::Value list(Json::arrayValue);
    for (uint32_t i = 0; i < kRows; ++i) {
        Json::Value row(Json::objectValue);
        row["Name"] = "backup";
        row["Size"] = i;
        list.append(std::move(row));
    }
    return list;
}

// Building, copying, comparing and freeing `count` documents of one shape.
template <class Build, class BuildJson>
void CompareLives(size_t count, Build build, BuildJson build_json) {
    // The vector gets its full size at once, so that no time goes into growing it.
    const auto make = [&] {
        std::vector<Unit> made(count);
        for (Unit& unit : made) unit = build();
        return made;
    };
    const auto make_json = [&] {
        std::vector<Json::Value> made(count);
        for (Json::Value& value : made) value = build_json();
        return made;
    };
    Compare(
        "building",
        [&] {
            // Lives outside the timed function, so the documents are freed only after the clock
            // has stopped. The copies below are kept in the same way.
            std::vector<Unit> made;
            return Time([&] { made = make(); });
        },
        [&] {
            std::vector<Json::Value> made;
            return Time([&] { made = make_json(); });
        });

    const auto units = make();
    const auto values = make_json();
    Compare(
        "copying",
        [&] {
            std::vector<Unit> copies(count);
            return Time([&] {
                for (size_t i = 0; i < count; ++i)
                    copies[i] = Por::Util::CopyUnit(*units[i], Factory());
            });
        },
        [&] {
            std::vector<Json::Value> copies(count);
            return Time([&] { copies = values; });
        });

    // Built a second time with equal content: a comparison that finds no difference has to go
    // through the whole document, and the two sides share no objects that could shorten it.
    const auto other_units = make();
    const auto other_values = make_json();
    Compare(
        "comparing",
        [&] {
            return Time([&] {
                for (size_t i = 0; i < count; ++i)
                    Bench::Use(Por::Util::AreUnitsEqual(*units[i], *other_units[i]));
            });
        },
        [&] { return Time([&] { Bench::Use(values == other_values); }); });
    Compare(
        "freeing",
        [&] {
            // Built before the clock starts, so that clear() alone is measured.
            auto made = make();
            return Time([&] { made.clear(); });
        },
        [&] {
            auto made = make_json();
            return Time([&] { made.clear(); });
        });
}

void CompareLookUps() {
    const Unit record = BuildRecord();
    // Puts a second record inside the first, so that the path has two steps, each among some 50
    // names.
    Por::Util::AddProperty(*record, "Inner", BuildRecord(), Factory());
    Json::Value value = BuildJsonRecord();
    value["Inner"] = BuildJsonRecord();
    constexpr int kTimes = 10000;
    Compare(
        "looking up .Inner.Field25",
        [&] {
            const Por::View::Unit* root = record.get();
            return Time([&] {
                for (int i = 0; i < kTimes; ++i)
                    Bench::Use(Por::Util::FindUnitByPath(".Inner.Field25", root));
            });
        },
        [&] {
            return Time([&] {
                // The path is parsed anew in every round, since the other side also gets its path
                // as text each time. Taking the address avoids a copy of the value found.
                for (int i = 0; i < kTimes; ++i)
                    Bench::Use(&Json::Path(".Inner.Field25").resolve(value));
            });
        });
}

}  // namespace

int main() {
    mallopt(M_TRIM_THRESHOLD, 1 << 30);  // keep freed memory: page faults are not what is measured
    Bench::PrintHead("1,000 records of 50 fields", "jsoncpp");
    CompareLives(1000, BuildRecord, BuildJsonRecord);
    CompareLookUps();
    Bench::PrintHead("a list of 100,000 rows", "jsoncpp");
    // A single document this time: the work lies in its 100,000 rows, not in the number of
    // documents.
    CompareLives(1, BuildList, BuildJsonList);
}
