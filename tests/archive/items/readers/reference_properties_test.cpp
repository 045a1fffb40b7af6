#include "archive/items/readers/reference_properties.h"

#include <gtest/gtest.h>

#include "archive/items/copy_item_data.h"
#include "serialization/flat_record.h"
#include "support/item_tree.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(ActualUid, IsARecord) {
    const ItemUid uid{u"\u00e4", 7, -5};
    PropertyTree properties{{"ActualUid", "old"}};
    SetActualUid(uid, properties);
    EXPECT_EQ(FindActualUid(properties), uid);
    EXPECT_EQ(GetActualUid(properties), uid);

    const auto record = GetTreeProperty<Bytes>(properties, "ActualUid");
    EXPECT_EQ(record, (Bytes{0xA5, 0x76, 0xFE, 0xA8, 1,  //
                             1,    0,    0,    0,    4, 0, 0xFB, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                             0xFF, 0xFF,                                                     //
                             2,    0,    0,    0,    5, 0, 2,    0,    0,    0,    0xE4, 0,  //
                             3,    0,    0,    0,    2, 0, 7,    0,    0,    0}));
    for (size_t size = 1; size < record.size(); ++size) {
        properties["ActualUid"] = Bytes(record.begin(), record.begin() + size);
        EXPECT_TRUE(ThrownError([&] { FindActualUid(properties); })) << size;
    }
    properties["ActualUid"] = Bytes();
    EXPECT_EQ(FindActualUid(properties), std::nullopt);
    EXPECT_EQ(FindActualUid({}), std::nullopt);
    EXPECT_EQ(ThrownError([] { GetActualUid({}); }).GetCode(), 0x15E0003u);
}

TEST(GatherItemProperties, TakesThemFromTheFirstRankThatHasThem) {
    const PropertyTree first{{"Name", "1"}, {"Size", uint64_t{1}}};
    const PropertyTree second{{"Name", "2"}, {"Type", uint64_t{2}}};
    const auto tree =
        std::make_shared<ItemTree>(TreeItem{.Properties = {{1, first}, {2, second}, {3, {}}}});
    const auto item = tree->OpenRoot();
    const PropertyTree both{{"Name", "1"}, {"Size", uint64_t{1}}, {"Type", uint64_t{2}}};
    EXPECT_EQ(GatherItemProperties(*item, {}), both);
    EXPECT_EQ(GatherItemProperties(*item, {{1, 2, 9}}), both);
    EXPECT_EQ(GatherItemProperties(*item, {{2, 9}}), second);
    EXPECT_EQ(GatherItemProperties(*item, {{9}}), PropertyTree());
    EXPECT_EQ(GatherItemPropertiesByRank(*item, {{2, 9}}), (PropertySets{{2, second}}));
    EXPECT_EQ(GatherItemPropertiesByRank(*item, {}),
              (PropertySets{{1, first}, {2, second}, {3, {}}}));
}

// Keeps what is written into an item.
struct KeepingWriter final : DataWriter {
    struct Stream final : RandomAccessOutputStream {
        explicit Stream(std::string& stream_target) : target(stream_target) {}
        void Write(std::shared_ptr<Buffer> data) override {
            target += std::to_string(data->GetDataSize()) + ' ';
        }
        void Close() override { target += "closed"; }
        uint64_t GetPosition() override { return 0; }
        void SetPosition(uint64_t) override {}
        void PWrite(uint64_t, std::shared_ptr<Buffer>) override {}
        void Truncate(uint64_t) override {}
        std::string& target;
    };

    void WriteProperties(uint32_t rank, const PropertyTree& tree) override {
        properties[rank] = tree;
    }
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override {
        return std::make_shared<Stream>(blobs[{blob.Tag, blob.Rank}]);
    }

    PropertySets properties;
    std::map<std::pair<int, int>, std::string> blobs;
};

TEST(CopyItemData, CopiesWhatIsStored) {
    Serialization::FlatSerializer record(3, 0);
    Serialization::WriteField(record, 1, std::set<uint8_t>{3, 12, 99});
    const PropertyTree kept{{"BlockHashes5", "kept"}, {"Size", uint64_t{5}}};
    const PropertyTree dropped{{"BlockHashes12", "dropped"},
                               {"BlockHashes3", "dropped"},
                               {"DeduplicatedBlobs", record.TakeResult()}};
    PropertyTree deduplicated = kept;
    deduplicated.insert(dropped.begin(), dropped.end());

    const std::string large((1 << 20) + 1, 'x');
    const auto tree = std::make_shared<ItemTree>(TreeItem{
        .Properties = {{3, deduplicated},
                       {254, kept},
                       {255, deduplicated},
                       {256, kept},
                       {0x10000, kept},
                       {0x10001, deduplicated}},
        .Blobs = {{{1, 3}, ToBuffer(large.data(), large.size())}, {{2, 255}, ToBuffer("", 0)}}});
    const auto item = tree->OpenRoot();
    KeepingWriter writer;
    CopyItemProperties(*item, writer);
    EXPECT_EQ(writer.properties,
              (PropertySets{{3, deduplicated}, {254, kept}, {255, kept}, {0x10001, kept}}));
    CopyBlobs(*item, writer);
    EXPECT_EQ(writer.blobs, (std::map<std::pair<int, int>, std::string>{
                                {{1, 3}, "1048576 1 closed"}, {{2, 255}, "closed"}}));

    // Storages refuse an empty set.
    writer.properties.clear();
    CopyItemProperties(
        *std::make_shared<ItemTree>(TreeItem{.Properties = {{255, dropped}}})->OpenRoot(), writer);
    EXPECT_EQ(writer.properties, PropertySets());
}

}  // namespace
}  // namespace VizOdiziv
