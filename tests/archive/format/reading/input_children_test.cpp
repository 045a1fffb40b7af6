/*
 * Checks how the children of an item are walked in both directions and looked up by id, in a
 * single list, in a damaged one and in several joined ones. MakeList builds the bytes of a list,
 * and each record holds its own id as text, so a test can tell whether an id leads to the right
 * record. The walking helpers start with a new cursor, which stands before the first child for
 * Next and behind the last for Prev.
 */
#include "archive/format/reading/input_children.h"

#include <gtest/gtest.h>

#include "support/packed_units.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using Ids = std::vector<uint64_t>;

// Adds the bytes of the value as they lie in memory, so the type given decides the width of the
// field.
template <class T>
void Append(std::string& bytes, T value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// A list of children whose records are their ids as text; 0 has an empty one.
std::string MakeList(const Ids& ids) {
    // The layout is the size of the id table in bytes, the ids, then for each id in the same order
    // the length of its record and the record. For {5, 3} that is 4 + 16 + 5 + 5 = 30 bytes, with
    // 16 in the first field.
    std::string list, records;
    Append<uint32_t>(list, ids.size() * 8);
    for (const uint64_t id : ids) {
        Append(list, id);
        const std::string record = id ? std::to_string(id) : "";
        Append<uint32_t>(records, record.size());
        records += record;
    }
    return list + records;
}

Ids WalkForwards(InputChildren& children) {
    Ids ids;
    for (ChildCursor cursor; children.Next(cursor);) ids.push_back(GetChildId(cursor));
    return ids;
}

Ids WalkBackwards(InputChildren& children) {
    Ids ids;
    for (ChildCursor cursor; children.Prev(cursor);) ids.push_back(GetChildId(cursor));
    return ids;
}

// A missing record gives "none", which no record made from an id can contain.
std::string ReadRecord(const std::unique_ptr<InputStream>& record) {
    if (!record) return "none";
    std::string text(record->GetSize(), '\0');
    record->Read(text.data(), text.size());
    return text;
}

TEST(InputChildren, AreFoundInTheOrderOfTheirIds) {
    // The two bytes in front make sure that positions count from the start of the list and not of
    // the unit.
    MetadataUnit unit("??" + MakeList({5, 3, 0, 9}));
    InputStream list = unit.GetStream();
    list.Skip(2);
    SingleInputChildren children(list);
    EXPECT_EQ(WalkForwards(children), (Ids{0, 3, 5, 9}));
    EXPECT_EQ(WalkBackwards(children), (Ids{9, 5, 3, 0}));
    EXPECT_EQ(ReadRecord(children.GetChildById(3)), "3");
    EXPECT_EQ(ReadRecord(children.GetChildById(9)), "9");
    // The child 0 exists, as the walks show, but its empty record comes back as null.
    EXPECT_EQ(ReadRecord(children.GetChildById(0)), "none");
    EXPECT_FALSE(children.HasChild(4));

    ChildCursor cursor;
    // A new cursor stands on no child yet, so asking for one is an error, as is an id that
    // HasChild denies.
    EXPECT_EQ(ThrownError([&] { children.GetChild(cursor); }).GetCode(),
              Messages::InvalidApiUsage.code);
    EXPECT_EQ(ThrownError([&] { children.GetChildById(4); }).GetCode(),
              Messages::InvalidApiUsage.code);
    children.Next(cursor);
    children.Next(cursor);
    EXPECT_EQ(ReadRecord(children.GetChild(cursor)), "3");

    MetadataUnit empty(MakeList({}));
    SingleInputChildren none(empty.GetStream());
    EXPECT_EQ(WalkForwards(none), Ids());
    EXPECT_EQ(WalkBackwards(none), Ids());
}

TEST(InputChildren, OfADamagedListAreNotTakenForAll) {
    const std::string whole = MakeList({5, 3, 9});
    // The whole list has 43 bytes. The sizes leave two records and no third, one record, the ids
    // alone, two of the three ids, part of the first field, and nothing.
    for (const size_t size : {4 + 24 + 10, 4 + 24 + 5, 4 + 24, 4 + 16, 3, 0}) {
        MetadataUnit unit(whole.substr(0, size));
        SingleInputChildren children(unit.GetStream());
        Ids ids;
        const auto walk = [&] {
            // Collects into a list outside, because a returned one would be lost when Next throws.
            for (ChildCursor cursor; children.Next(cursor);) ids.push_back(GetChildId(cursor));
        };
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(ThrownError(walk).GetCode(), Messages::MetadataReadError.code) << size;
        // Each walk gives the children with whole records, in the order of ids, before it throws.
        // With 38 bytes the records of 5 and 3 are there, and two walks give 3, 5, 3, 5.
        EXPECT_EQ(ids, size == 38 ? (Ids{3, 5, 3, 5}) : size == 33 ? (Ids{5, 5}) : Ids()) << size;
        EXPECT_EQ(ThrownError([&] { WalkBackwards(children); }).GetCode(),
                  Messages::MetadataReadError.code);
        // Must throw instead of answering false, since the missing part could hold the child.
        EXPECT_EQ(ThrownError([&] { children.HasChild(9); }).GetCode(),
                  Messages::MetadataReadError.code);
    }
}

TEST(InputChildren, OfSeveralSessionsAreJoined) {
    MetadataUnit first(MakeList({1, 2})), last(MakeList({2, 3})), record("added");
    const InputStream stream = record.GetStream();
    auto added = std::make_unique<ContainerInputChildren>();
    added->Add(2, &stream);
    // Adding 2 again without a record neither lists it twice nor takes away the record it has.
    added->Add(2, nullptr);
    added->Add(7, nullptr);

    MulitiInputChildren all;
    EXPECT_EQ(WalkBackwards(all), Ids());
    all.Add(std::make_unique<SingleInputChildren>(first.GetStream()));
    all.Add(std::make_unique<SingleInputChildren>(last.GetStream()));
    all.Add(std::move(added));
    // The lists follow one another in the order they were added and are not merged: 2 comes up
    // three times, once from each.
    EXPECT_EQ(WalkForwards(all), (Ids{1, 2, 2, 3, 2, 7}));
    EXPECT_EQ(WalkBackwards(all), (Ids{7, 2, 3, 2, 2, 1}));
    EXPECT_EQ(ReadRecord(all.GetChildById(1)), "1");
    // All three lists have a 2, and the one added last wins.
    EXPECT_EQ(ReadRecord(all.GetChildById(2)), "added");
    EXPECT_EQ(ReadRecord(all.GetChildById(7)), "none");
    EXPECT_FALSE(all.HasChild(4));
    EXPECT_EQ(ThrownError([&] { all.GetChildById(4); }).GetCode(), Messages::InvalidApiUsage.code);

    ChildCursor cursor;
    // Four steps lead past 1, 2 and the second 2 to the 3, so the cursor has crossed into the
    // second list.
    for (int i = 0; i < 4; ++i) all.Next(cursor);
    EXPECT_EQ(ReadRecord(all.GetChild(cursor)), "3");
}

}  // namespace
}  // namespace ArchiveApi
